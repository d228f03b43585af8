import { randomUUID } from 'node:crypto'
import { event, type StreamFormat, USAGE } from './formats.ts'

/** "Responses", which providers of chat completions have for their newer models. */
export function responses(): StreamFormat {
  const output: object[] = []
  let model = ''
  let tokens = USAGE.input

  /** Begins empty, and comes whole at its end. */
  function item(type: string, whole: object, begun: object, ...deltas: [type: string, delta: string][]): string {
    const output_index = output.length
    const id = `${type}_${randomUUID()}`
    const done = { type, id, ...whole }
    output.push(done)
    return [
      { type: 'response.output_item.added', output_index, item: { ...done, ...begun } },
      ...deltas.map(([kind, delta]) => ({ type: `response.${kind}.delta`, output_index, delta })),
      { type: 'response.output_item.done', output_index, item: done },
    ]
      .map(event)
      .join('')
  }

  return {
    path: '/responses',
    begin(name, input = USAGE.input) {
      model = name
      tokens = input
      return event({ type: 'response.created', response: { model, status: 'in_progress', output: [] } })
    },
    text: (text) =>
      item('message', { role: 'assistant', content: [{ type: 'output_text', text }] }, { content: [] }, [
        'output_text',
        text,
      ]),
    think: (text, signature = randomUUID()) =>
      item('reasoning', { summary: [], encrypted_content: signature }, {}, ['reasoning_summary_text', text]),
    call: (call_id, name, args) =>
      item('function_call', { call_id, name, arguments: args }, { arguments: '' }, ['function_call_arguments', args]),
    end(reason) {
      const isCut = reason === 'length'
      const usage = {
        input_tokens: tokens,
        output_tokens: USAGE.output,
        input_tokens_details: { cached_tokens: USAGE.cached },
      }
      const response = {
        model,
        status: isCut ? 'incomplete' : 'completed',
        incomplete_details: isCut ? { reason: 'max_output_tokens' } : null,
        output,
        usage,
      }
      return event({ type: `response.${response.status}`, response })
    },
    refusal: (message) => ({ error: { message, type: 'invalid_request_error', param: null, code: null } }),
  }
}
