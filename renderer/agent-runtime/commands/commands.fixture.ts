/*
 * Gives tests predictable commands and a clock that they move by hand, so that neither ids nor
 * timeouts depend on chance or real time.
 */
import { ConversationCommandFactory, type TurnCommandInput } from './command-factory.ts'
import type { CommandScheduler } from './conversation-command.ts'

/** Makes commands with the ids "id-1", "id-2" and so on, all at the time 1000. */
export function aFactory(): ConversationCommandFactory {
  let last = 0
  return new ConversationCommandFactory({ createId: () => `id-${++last}`, now: () => 1000 })
}

export const target = { conversationId: 'conversation' }

/**
 * The given fields are spread last and so win over the defaults.
 */
export function aTurn(fields: Partial<TurnCommandInput> = {}): TurnCommandInput {
  return { ...target, participantId: 'agent', executionScopeKey: 'scope', text: 'Hello', ...fields }
}

/** Time passes when a test says so. */
export class ScriptedScheduler implements CommandScheduler {
  #now = 0
  readonly #timers = new Set<{ at: number; callback: () => void }>()

  now(): number {
    return this.#now
  }

  get pending(): number {
    return this.#timers.size
  }

  schedule(delayMs: number, callback: () => void): { cancel(): void } {
    const timer = { at: this.#now + delayMs, callback }
    this.#timers.add(timer)
    // Cancelling a timer that has already run, or twice, does nothing.
    return { cancel: () => void this.#timers.delete(timer) }
  }

  pass(ms: number): void {
    // The clock jumps to the end first, so each callback reads the final time and not the one it
    // was due at.
    this.#now += ms
    // Works on a copy: a timer that a callback adds waits for the next call of pass, even if it is
    // due at once.
    const due = [...this.#timers].filter(({ at }) => at <= this.#now)
    for (const timer of due.sort((left, right) => left.at - right.at)) {
      // False from delete means that an earlier callback has cancelled this one, which then must
      // not run.
      if (this.#timers.delete(timer)) timer.callback()
    }
  }
}
