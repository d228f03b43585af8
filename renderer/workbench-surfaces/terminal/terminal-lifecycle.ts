import { terminalSessionKey } from './terminal-output-store.ts'
import type { TerminalSession } from './terminal-values.ts'

/** Which terminals the user closes, or has closed. They vanish at once, whatever the device still lists. */
export class TerminalSessionLifecycle {
  readonly #closing = new Set<string>()

  /** False when somebody else is closing it already. */
  beginClose(conversationId: string, sessionId: string): boolean {
    const key = terminalSessionKey(conversationId, sessionId)
    if (this.#closing.has(key)) return false
    this.#closing.add(key)
    return true
  }

  /** It shows again. */
  closeFailed(conversationId: string, sessionId: string): void {
    this.#closing.delete(terminalSessionKey(conversationId, sessionId))
  }

  /** Whoever has closed a terminal doesn't want another one to open by itself. */
  hasDismissed(conversationId: string): boolean {
    const beginning = terminalSessionKey(conversationId, '')
    return [...this.#closing].some((key) => key.startsWith(beginning))
  }

  visible(conversationId: string, sessions: readonly TerminalSession[]): TerminalSession[] {
    return sessions.filter(({ sessionId }) => !this.#closing.has(terminalSessionKey(conversationId, sessionId)))
  }

  clear(): void {
    this.#closing.clear()
  }
}
