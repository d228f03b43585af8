import { randomUUID } from 'node:crypto'

/** How one family of providers writes an answer as a stream of events. */
export interface StreamFormat {
  path: string
  /** Of so many tokens that were asked. */
  begin(model: string, input?: number): string
  text(text: string): string
  /** Some sign what their models think, and know it again by that. */
  think(text: string, signature?: string): string
  call(id: string, tool: string, args: string, signature?: string): string
  end(reason: 'done' | 'calls' | 'length'): string
  refusal(message: string): object
}

export type ApiFormat = 'openai' | 'anthropic'

/** Made anew for each answer. */
export const FORMATS: Record<ApiFormat, () => StreamFormat> = { openai, anthropic }

export const USAGE = { input: 20, output: 10, cached: 5 }

function openai(): StreamFormat {
  let model = ''
  let tokens = USAGE.input
  let calls = 0
  const chunk = (delta: object, more: object = {}): string =>
    event({ id: 'answer', model, choices: [{ index: 0, delta, finish_reason: null, ...more }] })

  return {
    path: '/chat/completions',
    begin(name, input = USAGE.input) {
      model = name
      tokens = input
      return chunk({ role: 'assistant', content: '' })
    },
    text: (text) => chunk({ content: text }),
    think: (text) => chunk({ reasoning_content: text }),
    call(id, name, args, thought_signature) {
      const index = calls++
      const half = Math.ceil(args.length / 2)
      const signed = thought_signature && { extra_content: { google: { thought_signature } } }
      return [
        { index, id, type: 'function', function: { name, arguments: '' }, ...signed },
        { index, function: { arguments: args.slice(0, half) } },
        { index, function: { arguments: args.slice(half) } },
      ]
        .map((part) => chunk({ tool_calls: [part] }))
        .join('')
    },
    end(reason) {
      const finish_reason = { done: 'stop', calls: 'tool_calls', length: 'length' }[reason]
      const usage = {
        prompt_tokens: tokens,
        completion_tokens: USAGE.output,
        prompt_tokens_details: { cached_tokens: USAGE.cached },
      }
      return chunk({}, { finish_reason }) + event({ model, choices: [], usage }) + 'data: [DONE]\n\n'
    },
    refusal: (message) => ({ error: { message } }),
  }
}

function anthropic(): StreamFormat {
  let blocks = 0
  const named = (type: string, fields: object): string => `event: ${type}\n${event({ type, ...fields })}`
  const block = (content_block: object, ...deltas: object[]): string => {
    const index = blocks++
    return [
      named('content_block_start', { index, content_block }),
      ...deltas.map((delta) => named('content_block_delta', { index, delta })),
      named('content_block_stop', { index }),
    ].join('')
  }

  return {
    path: '/v1/messages',
    begin: (model, input = USAGE.input) =>
      named('message_start', {
        message: {
          model,
          usage: { input_tokens: input - USAGE.cached, cache_read_input_tokens: USAGE.cached, output_tokens: 1 },
        },
      }) + named('ping', {}),
    text: (text) => block({ type: 'text', text: '' }, { type: 'text_delta', text }),
    think: (text, signature = `signed:${randomUUID()}`) =>
      block(
        { type: 'thinking', thinking: '', signature: '' },
        { type: 'thinking_delta', thinking: text },
        { type: 'signature_delta', signature },
      ),
    call(id, name, args) {
      const half = Math.ceil(args.length / 2)
      return block(
        { type: 'tool_use', id, name, input: {} },
        { type: 'input_json_delta', partial_json: args.slice(0, half) },
        { type: 'input_json_delta', partial_json: args.slice(half) },
      )
    },
    end(reason) {
      const stop_reason = { done: 'end_turn', calls: 'tool_use', length: 'max_tokens' }[reason]
      const usage = { output_tokens: USAGE.output }
      return named('message_delta', { delta: { stop_reason }, usage }) + named('message_stop', {})
    },
    refusal: (message) => ({ type: 'error', error: { type: 'invalid_request_error', message } }),
  }
}

export function event(data: object): string {
  return `data: ${JSON.stringify(data)}\n\n`
}
