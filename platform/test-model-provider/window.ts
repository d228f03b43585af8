import type { ApiFormat } from './formats.ts'
import type { RequestBody } from './turns.ts'

/** What a model takes in at once. */
export interface TestWindow {
  tokens: number
  /** Whether it doesn't refuse longer requests but forgets their beginning, as some servers do without a word. */
  isSilent?: boolean
}

export function countTokens({ messages, system, tools }: RequestBody): number {
  return Math.ceil(JSON.stringify([messages, system, tools]).length / 4)
}

/** What the model gets to see of a request. Instructions stay. */
export function seenThrough({ tokens }: TestWindow, body: RequestBody): RequestBody {
  const messages = [...body.messages]
  const first = Number(messages[0]?.role === 'system')
  const seen = { ...body, messages }
  while (messages.length > first + 1 && countTokens(seen) > tokens) messages.splice(first, 1)
  return seen
}

export function windowRefusal(format: ApiFormat, tokens: number, window: TestWindow): string {
  return format === 'openai'
    ? `This model's maximum context length is ${window.tokens} tokens. However, your messages have ${tokens} tokens.`
    : `prompt is too long: ${tokens} tokens > ${window.tokens} maximum`
}
