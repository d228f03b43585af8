import type { Exchange, Round } from './model-format.ts'

/** Where the model has to have its turn. */
export const NOTHING_SAID: Round = { text: '…', calls: [] }

const GO_ON = '[Your answer was cut off here. Go on exactly where it ends, without a word about that.]'

/**
 * User and model by turns. Strict providers refuse two messages of the user in a row, one right behind what tools have
 * brought, and empty answers: all that is left by work that was stopped, or failed before its first word. Nor do they go
 * on with an answer unless the user asks for it.
 */
export function takingTurns(exchanges: readonly Exchange[]): Exchange[] {
  const told: Exchange[] = []
  const turns = exchanges.flatMap((exchange, index) => withPauses(exchange, index === exchanges.length - 1))
  for (const { message, rounds } of turns) {
    const unanswered = told.at(-1)?.rounds.length === 0 ? told.pop()!.message : []
    const before = told.at(-1)
    if (before?.rounds.at(-1)!.calls.length) told[told.length - 1] = closed(before)
    told.push({ message: [...unanswered, ...message], rounds })
  }
  return told
}

/** An answer that calls no tool is the end, or was cut off. */
function withPauses({ message, rounds }: Exchange, isOpen: boolean): Exchange[] {
  const parts: { message: Exchange['message']; rounds: Round[] }[] = [{ message, rounds: [] }]
  const telling = rounds.filter(saysSomething)
  for (const [index, round] of telling.entries()) {
    parts.at(-1)!.rounds.push(round)
    const goesOn = round.calls.length === 0 && (isOpen || index < telling.length - 1)
    if (goesOn) parts.push({ message: [{ text: GO_ON }], rounds: [] })
  }
  return parts
}

function closed({ message, rounds }: Exchange): Exchange {
  return { message, rounds: [...rounds, NOTHING_SAID] }
}

function saysSomething({ text, calls }: Round): boolean {
  return calls.length > 0 || text.trim() !== ''
}
