import type { Exchange, Round } from './model-format.ts'

/** Where the model has to have its turn. */
export const NOTHING_SAID: Round = { text: '…', calls: [] }

/**
 * User and model by turns. Strict providers refuse two messages of the user in a row, one right behind what tools have
 * brought, and empty answers: all that is left by work that was stopped, or failed before its first word.
 */
export function takingTurns(exchanges: readonly Exchange[]): Exchange[] {
  const told: Exchange[] = []
  for (const { message, rounds } of exchanges) {
    const unanswered = told.at(-1)?.rounds.length === 0 ? told.pop()!.message : []
    const before = told.at(-1)
    if (before?.rounds.at(-1)!.calls.length) told[told.length - 1] = closed(before)
    told.push({ message: [...unanswered, ...message], rounds: rounds.filter(saysSomething) })
  }
  return told
}

function closed({ message, rounds }: Exchange): Exchange {
  return { message, rounds: [...rounds, NOTHING_SAID] }
}

function saysSomething({ text, calls }: Round): boolean {
  return calls.length > 0 || text.trim() !== ''
}
