import type { ModelRequest, Round } from './model-format.ts'

const INSTRUCTION =
  'You have no tools here, whatever you were told before: you can only talk. If the user wants work done, say that this ' +
  'model can’t do it, and never claim to have done it.'

/** For models whose providers know no tools. What they can't be told as calls and results, they hear in words. */
export function withoutTools({ instructions, exchanges, reasoningEffort }: ModelRequest): ModelRequest {
  return {
    instructions: `${instructions}\n\n${INSTRUCTION}`,
    exchanges: exchanges.map(({ message, rounds }) => {
      const text = rounds.flatMap(wordsOf).join('\n\n')
      return { message, rounds: text === '' ? [] : [{ text, calls: [] }] }
    }),
    tools: [],
    reasoningEffort,
  }
}

function wordsOf({ text, calls }: Round): string[] {
  const work = calls.map(({ name, arguments: args, result }) => `[${name} ${JSON.stringify(args)} gave:\n${result}]`)
  return [text, ...work].filter((words) => words.trim() !== '')
}
