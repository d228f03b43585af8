import type { Exchange, ModelRequest, Round } from './model-format.ts'

/** What the providers of some models refuse, and how they can be told the same without it. */
export const SIMPLER_REQUESTS = {
  severalCalls: withSingleCalls,
  instructions: withInstructionsInMessage,
} as const satisfies Record<string, (request: ModelRequest) => ModelRequest>

export type Refused = keyof typeof SIMPLER_REQUESTS

/** The model may have called several tools at once: it hears of that as if it had called one after the other. */
function withSingleCalls({ exchanges, ...rest }: ModelRequest): ModelRequest {
  const oneByOne = (round: Round): readonly Round[] =>
    round.calls.length < 2
      ? [round]
      : round.calls.map((call, place) => ({ text: place === 0 ? round.text : '', calls: [call] }))
  return {
    ...rest,
    exchanges: exchanges.map(({ message, rounds }): Exchange => ({ message, rounds: rounds.flatMap(oneByOne) })),
  }
}

function withInstructionsInMessage({ instructions, exchanges, ...rest }: ModelRequest): ModelRequest {
  const [first, ...others] = exchanges
  const told = { ...first!, message: [{ text: instructions }, ...first!.message] }
  return { ...rest, instructions: '', exchanges: [told, ...others] }
}
