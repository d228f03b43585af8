import {
  call,
  type ReceivedRequest,
  reply,
  type RequestBody,
  send,
  type Step,
  think,
  type Turn,
} from '@quillstead/test-model-provider/turns'

/** A provider as strict as its documents say. */
export interface StrictProvider {
  /** What it answers to a request that isn't to its taste. */
  objection(request: ReceivedRequest): Step | null
  /** How its models write down what they do. */
  write(deed: Deed, request: ReceivedRequest): Turn
}

/** One answer of a model. */
export interface Deed {
  thought: string
  /** Words, or the call of a tool. */
  does: string | readonly [tool: string, args: object]
}

export function usually({ thought, does }: Deed, signature?: string): Turn {
  return [think(thought, signature), doing(does)]
}

export function doing(does: Deed['does'], signature?: string): Turn[number] {
  return typeof does === 'string' ? does : call(...does, undefined, signature)
}

export const delta = (part: object): Step => send({ choices: [{ delta: part }] })

export function refusal(message: string, more: object = {}, status = 400): Step {
  return reply({ error: { message, type: 'invalid_request_error', param: null, code: null, ...more } }, status)
}

type Message = RequestBody['messages'][number]

export function callsIn({ messages }: RequestBody): { message: Message; index: number }[] {
  return messages.flatMap((message, index) => (message.tool_calls ? [{ message, index }] : []))
}

/** What all of them want: right behind its calls, each has a result. */
export function unansweredCall(body: RequestBody): string | null {
  const isAnswered = ({ message, index }: { message: Message; index: number }): boolean => {
    const ids = (message.tool_calls as { id: string }[]).map(({ id }) => id)
    const results = body.messages.slice(index + 1, index + 1 + ids.length)
    return ids.every((id) => results.some(({ role, tool_call_id }) => role === 'tool' && tool_call_id === id))
  }
  return callsIn(body).every(isAnswered)
    ? null
    : "An assistant message with 'tool_calls' must be followed by tool messages responding to each 'tool_call_id'."
}
