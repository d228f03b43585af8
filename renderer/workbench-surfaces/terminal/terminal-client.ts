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
  readonly workspacePath?: string
}

export interface TerminalOpenOptions {
  /** Else the workspace's folder. */
  readonly cwd?: string
  /** Else the user's own shell. */
  readonly program?: string
  readonly arguments?: readonly string[]
  readonly environment?: Readonly<Record<string, string>>
  readonly rows?: number
  readonly cols?: number
}

/** Which panel asks, and how often it has. The shell writes it down. */
export interface TerminalReadDiagnostic {
  readonly surfaceId: string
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

export const DEFAULT_READ_BYTES = 256 * 1024
const MIN_READ_BYTES = 16 * 1024
const MAX_READ_BYTES = 8 * 1024 * 1024

export function createTerminalClient({ invoke, runtime }: TerminalClientDependencies): TerminalClient {
  async function ask(operation: string, request: object, diagnostic?: TerminalReadDiagnostic): Promise<unknown> {
    const { state, status } = runtime.getSnapshot()
    if (state !== 'ready' || status?.ready === false) {
      await runtime.ensureControlPlaneReadyForRead(`terminal_surface:${operation}`)
    }
    return invoke(`agent_runtime_terminal_session_${operation}`, { request, ...(diagnostic && { diagnostic }) })
  }

  async function command(
    operation: 'select' | 'write' | 'resize' | 'close',
    target: TerminalSessionTarget,
    sessionId: string,
    more?: object,
    diagnostic?: TerminalReadDiagnostic,
  ): Promise<TerminalCommandResult> {
    return decodeTerminalCommandResult(await ask(operation, { ...sessionOf(target, sessionId), ...more }, diagnostic))
  }

  return {
    async listTerminalSessions(target) {
      const { sessions = [] } = (await ask('list', conversationOf(target))) as { sessions?: readonly unknown[] }
      return sessions.map(decodeTerminalSession)
    },

    async openTerminalSession(target, options = {}) {
      const answer = await ask('open', {
        ...conversationOf(target),
        workspaceId: requireTerminalText(target.runtimeWorkspaceId, 'runtimeWorkspaceId'),
        cwd: options.cwd || target.workspacePath || '.',
        ...(options.program && { program: options.program }),
        arguments: [...(options.arguments ?? [])],
        environment: { ...options.environment },
        ...terminalSize(options),
      })
      return decodeTerminalSession((answer as { session?: unknown }).session)
    },

    async readTerminalOutput(target, sessionId, afterCursor, maxBytes = DEFAULT_READ_BYTES, diagnostic) {
      const bytes = Math.min(MAX_READ_BYTES, Math.max(MIN_READ_BYTES, Math.round(maxBytes)))
      const request = { ...sessionOf(target, sessionId), afterCursor, maxBytes: BigInt(bytes) }
      return decodeTerminalReadResult(await ask('read', request, diagnostic))
    },

    selectTerminalSession: (target, sessionId) => command('select', target, sessionId),

    writeTerminalInput(target, sessionId, input, diagnostic) {
      const data = typeof input === 'string' ? new TextEncoder().encode(input) : input
      return command('write', target, sessionId, { data }, diagnostic)
    },

    resizeTerminalSession: (target, sessionId, size) => command('resize', target, sessionId, terminalSize(size)),
    closeTerminalSession: (target, sessionId) => command('close', target, sessionId),
  }
}

function conversationOf({ conversationId }: TerminalSessionTarget): { conversationId: string } {
  return { conversationId: requireTerminalText(conversationId, 'conversationId') }
}

function sessionOf(target: TerminalSessionTarget, sessionId: string): { conversationId: string; sessionId: string } {
  return { ...conversationOf(target), sessionId: requireTerminalText(sessionId, 'sessionId') }
}
