import { randomUUID } from 'node:crypto'
import { DeviceFailure } from '../failure.ts'
import { openTerminal, type Terminal, type TerminalOrder } from './terminal.ts'

/** All terminals there are: those of the user, and those of the agent, which the user sees too. */
export interface TerminalSessions {
  open(conversation: TerminalPlace, order: TerminalOrder): Promise<TerminalSession>
  /** Of one conversation, oldest first. What has ended stays until it is closed. */
  list(conversationId: string): readonly TerminalSession[]
  /** Refuses those of other conversations. */
  find(conversationId: string, sessionId: string): TerminalSession
  /** Each conversation shows one of them: the latest that the user has opened or chosen. */
  select(session: TerminalSession): void
  isSelected(session: TerminalSession): boolean
  /** Resolves when it is gone. */
  close(session: TerminalSession): Promise<void>
  /** Whether a program goes on in one of them. */
  isBusy(): boolean
  closeAll(): Promise<void>
}

export interface TerminalPlace {
  conversationId: string
  workspaceId: string
  openedBy: 'user' | 'agent'
}

export interface TerminalSession extends TerminalPlace {
  /** Never used again. */
  id: string
  terminal: Terminal
}

/** How long programs may take to tidy up. */
const PATIENCE_MS = 1000
/** When the device ends, which must not keep the next one waiting. */
const LAST_PATIENCE_MS = 400

export function createTerminalSessions(): TerminalSessions {
  const sessions = new Map<string, TerminalSession>()
  /** By conversation. */
  const selected = new Map<string, TerminalSession>()
  const closing = new Map<TerminalSession, Promise<void>>()

  const owner: TerminalSessions = {
    async open(place, order) {
      const session = { ...place, id: randomUUID(), terminal: await openTerminal(order) }
      sessions.set(session.id, session)
      // Whoever types must not find themselves in another terminal all at once.
      if (place.openedBy === 'user' || !selected.has(place.conversationId)) owner.select(session)
      return session
    },

    list: (conversationId) => [...sessions.values()].filter((session) => session.conversationId === conversationId),

    find(conversationId, sessionId) {
      const session = sessions.get(sessionId)
      if (session?.conversationId === conversationId) return session
      throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This terminal does not exist any more')
    },

    select: (session) => void selected.set(session.conversationId, session),
    isSelected: (session) => selected.get(session.conversationId) === session,
    close: (session) => end(session, PATIENCE_MS),
    isBusy: () => sessions.values().some(({ terminal }) => terminal.state === 'running'),
    async closeAll() {
      await Promise.all(sessions.values().map((session) => end(session, LAST_PATIENCE_MS)))
    },
  }

  function end(session: TerminalSession, patienceMs: number): Promise<void> {
    const ended = closing.get(session) ?? session.terminal.close(patienceMs).then(() => forget(session))
    closing.set(session, ended)
    return ended
  }

  function forget(session: TerminalSession): void {
    const { id, conversationId } = session
    sessions.delete(id)
    closing.delete(session)
    if (!owner.isSelected(session)) return
    const latest = owner.list(conversationId).at(-1)
    if (latest) owner.select(latest)
    else selected.delete(conversationId)
  }
  return owner
}
