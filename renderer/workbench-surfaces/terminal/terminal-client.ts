/*
 * Turns calls about a conversation's terminals into device commands and decodes what comes back. A
 * method checks its ids and builds the request first, then hands it to `ask`, which waits for the
 * runtime if it is not ready and only then invokes the command. Bad ids therefore reject before
 * the device hears anything, and malformed answers reject in the decoders. The client keeps no
 * state of its own: cursors, the order of writes and repeated attempts are up to the caller.
 */
import type { InvokeCommand } from '../../agent-runtime/port/device-commands.ts'
import type { DesktopSessionRuntime } from '../../agent-runtime/readiness/session-runtime.ts'
import {
  decodeTerminalCommandResult,
  decodeTerminalReadResult,
  decodeTerminalSession,
  requireTerminalText,
  type TerminalCommandResult,
  type TerminalReadResult,
  type TerminalSession,
  terminalSize,
} from './terminal-values.ts'

/** Where a terminal lives. */
export interface TerminalSessionTarget {
  readonly conversationId: string
  /** The workspace as the device calls it. */
  readonly runtimeWorkspaceId: string
  /**
   * A new terminal starts here when no `cwd` is given or it is empty. Without either the folder is
   * `.`.
   */
  readonly workspacePath?: string
}

export interface TerminalOpenOptions {
  /** Else the workspace's folder. */
  readonly cwd?: string
  /** Else the user's own shell. */
  readonly program?: string
  readonly arguments?: readonly string[]
  readonly environment?: Readonly<Record<string, string>>
  /**
   * Rows and columns are put right rather than refused: 2.5 rows become 24.
   */
  readonly rows?: number
  readonly cols?: number
}

/** Which panel asks, and how often it has. The shell writes it down. */
export interface TerminalReadDiagnostic {
  readonly surfaceId: string
  /**
   * `attachTerminal` counts reads and writes separately, both from 1, so a read and a write of the
   * same panel can carry the same number.
   */
  readonly sequence: number
}

/** The terminals of a conversation. They run on the device, with or without a panel. */
export interface TerminalClient {
  listTerminalSessions(target: TerminalSessionTarget): Promise<TerminalSession[]>
  openTerminalSession(target: TerminalSessionTarget, options?: TerminalOpenOptions): Promise<TerminalSession>
  readTerminalOutput(
    target: TerminalSessionTarget,
    sessionId: string,
    afterCursor: bigint,
    maxBytes?: number,
    diagnostic?: TerminalReadDiagnostic,
  ): Promise<TerminalReadResult>
  selectTerminalSession(target: TerminalSessionTarget, sessionId: string): Promise<TerminalCommandResult>
  writeTerminalInput(
    target: TerminalSessionTarget,
    sessionId: string,
    data: string | Uint8Array,
    diagnostic?: TerminalReadDiagnostic,
  ): Promise<TerminalCommandResult>
  resizeTerminalSession(
    target: TerminalSessionTarget,
    sessionId: string,
    size: { readonly rows: number; readonly cols: number },
  ): Promise<TerminalCommandResult>
  closeTerminalSession(target: TerminalSessionTarget, sessionId: string): Promise<TerminalCommandResult>
}

export interface TerminalClientDependencies {
  invoke: InvokeCommand
  runtime: Pick<DesktopSessionRuntime, 'getSnapshot' | 'ensureControlPlaneReadyForRead'>
}

/**
 * `attachTerminal` also measures answers against this. With 16 KiB set aside for one more chunk,
 * an answer above 262144 - 16384 = 245760 bytes means there is more to fetch, so a change here
 * moves that limit too.
 */
export const DEFAULT_READ_BYTES = 256 * 1024
const MIN_READ_BYTES = 16 * 1024
const MAX_READ_BYTES = 8 * 1024 * 1024

export function createTerminalClient({ invoke, runtime }: TerminalClientDependencies): TerminalClient {
  // Readiness is looked up anew for each command. A missing `status` does not hold a command back,
  // but `ready: false` does, even when the state says `ready`. If the wait rejects, the command is
  // not sent.
  const ask: InvokeCommand = async (command, ...payload) => {
    const { state, status } = runtime.getSnapshot()
    if (state !== 'ready' || status?.ready === false) {
      await runtime.ensureControlPlaneReadyForRead(
        `terminal_surface:${command.replace('agent_runtime_terminal_session_', '')}`,
      )
    }
    return invoke(command, ...payload)
  }

  return {
    async listTerminalSessions(target) {
      const { sessions } = await ask('agent_runtime_terminal_session_list', { request: conversationOf(target) })
      // One session that cannot be decoded fails the whole list.
      return sessions.map(decodeTerminalSession)
    },

    // Empty strings count as not given: an empty `cwd` falls back to the workspace's folder, and
    // an empty `program` is left out of the request altogether. Arguments and environment are
    // copied, so changes the caller makes during the wait for readiness do not slip in.
    async openTerminalSession(target, options = {}) {
      const request = {
        ...conversationOf(target),
        workspaceId: requireTerminalText(target.runtimeWorkspaceId, 'runtimeWorkspaceId'),
        cwd: options.cwd || target.workspacePath || '.',
        ...(options.program && { program: options.program }),
        arguments: [...(options.arguments ?? [])],
        environment: { ...options.environment },
        ...terminalSize(options),
      }
      return decodeTerminalSession((await ask('agent_runtime_terminal_session_open', { request })).session)
    },

    async readTerminalOutput(target, sessionId, afterCursor, maxBytes = DEFAULT_READ_BYTES, diagnostic) {
      // Rounding comes first because `BigInt` throws on fractions. The result is then held between
      // 16 KiB and 8 MiB: 1 becomes 16384, and 9 MiB become 8388608.
      const bytes = Math.min(MAX_READ_BYTES, Math.max(MIN_READ_BYTES, Math.round(maxBytes)))
      const request = { ...sessionOf(target, sessionId), afterCursor, maxBytes: BigInt(bytes) }
      return decodeTerminalReadResult(
        await ask('agent_runtime_terminal_session_read', { request, ...(diagnostic && { diagnostic }) }),
      )
    },

    async selectTerminalSession(target, sessionId) {
      const request = sessionOf(target, sessionId)
      return decodeTerminalCommandResult(await ask('agent_runtime_terminal_session_select', { request }))
    },

    async writeTerminalInput(target, sessionId, input, diagnostic) {
      // Text goes out as UTF-8, so `é` is two bytes. Bytes are copied, as `ask` may wait before
      // sending and the caller could reuse its array meanwhile.
      const data = typeof input === 'string' ? new TextEncoder().encode(input) : Uint8Array.from(input)
      // The diagnostic travels beside the request, not inside it, and its key is absent when none
      // was given.
      const payload = { request: { ...sessionOf(target, sessionId), data }, ...(diagnostic && { diagnostic }) }
      return decodeTerminalCommandResult(await ask('agent_runtime_terminal_session_write', payload))
    },

    async resizeTerminalSession(target, sessionId, size) {
      const request = { ...sessionOf(target, sessionId), ...terminalSize(size) }
      return decodeTerminalCommandResult(await ask('agent_runtime_terminal_session_resize', { request }))
    },

    async closeTerminalSession(target, sessionId) {
      const request = sessionOf(target, sessionId)
      return decodeTerminalCommandResult(await ask('agent_runtime_terminal_session_close', { request }))
    },
  }
}

function conversationOf({ conversationId }: TerminalSessionTarget): { conversationId: string } {
  return { conversationId: requireTerminalText(conversationId, 'conversationId') }
}

/**
 * The conversation is checked before the session, so when both are blank the error is about
 * `conversationId`.
 */
function sessionOf(target: TerminalSessionTarget, sessionId: string): { conversationId: string; sessionId: string } {
  return { ...conversationOf(target), sessionId: requireTerminalText(sessionId, 'sessionId') }
}
