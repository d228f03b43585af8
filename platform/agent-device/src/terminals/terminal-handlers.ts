import { stat } from 'node:fs/promises'
import path from 'node:path'
import { type TerminalSessionSchema, TerminalSessionState } from '@quillstead/agent-protocol/local_runtime'
import type { MessageInitShape } from '@bufbuild/protobuf'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { Workplaces } from '../tool-contract/workplaces.ts'
import { MAX_CHUNK } from './terminal-output.ts'
import type { TerminalSession, TerminalSessions } from './terminal-sessions.ts'
import type { TerminalSize, TerminalState } from './terminal.ts'

/** The terminals of a conversation, as its panel shows them. */
export function terminalHandlers(sessions: TerminalSessions, workplaces: Workplaces): DeviceHandlers {
  async function folderOf(workspaceId: string, cwd: string): Promise<{ folder: string; commandPath: string }> {
    const { folder: workspace, commandPath } = await workplaces.find(workspaceId)
    if (workspace === null) throw new DeviceFailure('WORKSPACE_UNAVAILABLE', 'The folder of this conversation is gone')
    const folder = path.resolve(workspace, cwd)
    const isFolder = await stat(folder).then(
      (found) => found.isDirectory(),
      () => false,
    )
    if (!isFolder) throw new DeviceFailure('WORKSPACE_UNAVAILABLE', `There is no folder ${folder}`)
    return { folder, commandPath }
  }

  function described(session: TerminalSession): MessageInitShape<typeof TerminalSessionSchema> {
    const { id: sessionId, workspaceId, terminal } = session
    const { folder: cwd, program, processId, size, state, exitCode, hasUnsubmittedInput } = terminal
    return {
      sessionId,
      workspaceId,
      cwd,
      program,
      processId,
      ...size,
      state: STATES[state],
      exitCode,
      hasUnsubmittedInput,
      selected: sessions.isSelected(session),
    }
  }

  const stateOf = ({ id: sessionId, terminal }: TerminalSession) => ({ sessionId, state: STATES[terminal.state] })

  return {
    async terminalOpen({ conversationId, workspaceId, cwd, program, arguments: args, environment, rows, cols }) {
      if (conversationId === '') throw new DeviceFailure('INVALID_REQUEST', 'A terminal needs its conversation')
      const session = await sessions.open(
        { conversationId, workspaceId, openedBy: 'user' },
        { ...(await folderOf(workspaceId, cwd)), program, arguments: args, environment, size: sizeOf(rows, cols) },
      )
      return { session: described(session) }
    },

    terminalList: ({ conversationId }) => ({ sessions: sessions.list(conversationId).map(described) }),

    terminalSelect({ conversationId, sessionId }) {
      const session = sessions.find(conversationId, sessionId)
      sessions.select(session)
      return stateOf(session)
    },

    terminalRead({ conversationId, sessionId, afterCursor, maxBytes }) {
      const session = sessions.find(conversationId, sessionId)
      const { output, exitCode } = session.terminal
      const part = output.toDraw(Number(afterCursor), Math.max(Number(maxBytes), MAX_CHUNK))
      return {
        ...stateOf(session),
        chunks: part.chunks.map(({ cursor, data }) => ({ cursor: BigInt(cursor), data })),
        nextCursor: BigInt(part.nextCursor),
        truncatedBeforeCursor: part.isBeginningGone,
        exitCode,
      }
    },

    terminalWrite({ conversationId, sessionId, data }) {
      const session = sessions.find(conversationId, sessionId)
      session.terminal.write(data)
      return stateOf(session)
    },

    terminalResize({ conversationId, sessionId, rows, cols }) {
      const session = sessions.find(conversationId, sessionId)
      session.terminal.resize(sizeOf(rows, cols))
      return stateOf(session)
    },

    async terminalClose({ conversationId, sessionId }) {
      const session = sessions.find(conversationId, sessionId)
      await sessions.close(session)
      return stateOf(session)
    },
  }
}

const STATES: Record<TerminalState, TerminalSessionState> = {
  running: TerminalSessionState.RUNNING,
  exited: TerminalSessionState.EXITED,
  closing: TerminalSessionState.CLOSING,
  closed: TerminalSessionState.CLOSED,
}

const MAX_SIDE = 1000

/** A panel that isn't laid out yet has none. */
function sizeOf(rows: number, cols: number): TerminalSize {
  return { rows: Math.min(rows || 24, MAX_SIDE), cols: Math.min(cols || 80, MAX_SIDE) }
}
