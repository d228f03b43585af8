import type { IncomingHttpHeaders } from 'node:http'

/** What the model does in answer to one request, step by step. A text alone is a step that says it. */
export type Turn = readonly (string | Step)[]

export type Step =
  | { do: 'think'; text: string; signature?: string }
  | { do: 'call'; tool: string; arguments: object | string; id?: string; signature?: string }
  | { do: 'pause'; ms: number }
  /** Waits until `release` is called. */
  | { do: 'hold' }
  /** Goes out as it is, whatever the format would say. */
  | { do: 'send'; bytes: string }
  /** Must be the first step. */
  | { do: 'refuse'; status: number; message: string; headers?: Record<string, string> }
  /** All that comes, in one piece: as JSON, or byte for byte. Must be the first step. */
  | { do: 'reply'; status: number; body: object | string; headers?: Record<string, string> }
  /** Closes the connection in the middle of the answer. */
  | { do: 'break' }
  /** Says that the answer is over before the model had finished. */
  | { do: 'run out' }

export interface ReceivedRequest {
  path: string
  headers: IncomingHttpHeaders
  body: RequestBody
}

/** As far as tests look into it. */
export interface RequestBody {
  model: string
  messages: { role: string; content: unknown; [field: string]: unknown }[]
  tools?: object[]
  [field: string]: unknown
}

export const think = (text: string, signature?: string): Step => ({ do: 'think', text, signature })
export const call = (tool: string, args: object | string = {}, id?: string, signature?: string): Step => ({
  do: 'call',
  tool,
  arguments: args,
  id,
  signature,
})
export const pause = (ms: number): Step => ({ do: 'pause', ms })
export const hold = (): Step => ({ do: 'hold' })
export const send = (...events: object[]): Step => ({
  do: 'send',
  bytes: events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(''),
})
export const refuse = (status: number, message = 'No', headers?: Record<string, string>): Step => ({
  do: 'refuse',
  status,
  message,
  headers,
})
export const reply = (body: object | string, status = 200, headers?: Record<string, string>): Step => ({
  do: 'reply',
  status,
  body,
  headers,
})
export const breakOff = (): Step => ({ do: 'break' })
export const runOut = (): Step => ({ do: 'run out' })
