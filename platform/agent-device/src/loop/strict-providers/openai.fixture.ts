import { randomUUID } from 'node:crypto'
import type { RequestBody, Step } from '@quillstead/test-model-provider/turns'
import { refusal, type StrictProvider, usually } from './strict-provider.fixture.ts'

/** Its newer models have tools without thinking only in chats, and both in "Responses", where thoughts come sealed. */
export function openai(): StrictProvider {
  const sealed = new Set<string>()
  return {
    objection: ({ path, body }) => (path === '/responses' ? responsesObjection(body, sealed) : chatObjection(body)),
    write(deed) {
      const seal = randomUUID()
      sealed.add(seal)
      return usually(deed, seal)
    },
  }
}

function chatObjection({ model, reasoning_effort: effort, tools }: RequestBody): Step | null {
  if (effort === 'none' && !/luna|5\.1/.test(model)) {
    return refusal(
      `Unsupported value: 'none' is not supported with the '${model}' model. Supported values are: 'low', 'medium', and 'high'.`,
      { param: 'reasoning_effort', code: 'unsupported_value' },
    )
  }
  if (!tools || effort === 'none') return null
  return refusal(
    `Function tools with reasoning_effort are not supported for ${model} in /v1/chat/completions. To use function tools, use /v1/responses or set reasoning_effort to 'none'.`,
    { param: 'reasoning_effort' },
  )
}

const KNOWN_FIELDS = [
  'model',
  'stream',
  'store',
  'include',
  'instructions',
  'input',
  'tools',
  'reasoning',
  'max_output_tokens',
]

interface Item {
  type?: string
  id?: string
  call_id?: string
  encrypted_content?: string
}

function responsesObjection(body: RequestBody, sealed: ReadonlySet<string>): Step | null {
  const unknown = Object.keys(body).find((field) => !KNOWN_FIELDS.includes(field))
  if (unknown) return refusal(`Unknown parameter: '${unknown}'.`, { param: unknown, code: 'unknown_parameter' })
  const { effort = 'low' } = (body.reasoning ?? {}) as { effort?: string }
  if (!['none', 'low', 'medium', 'high', 'xhigh'].includes(effort)) {
    return refusal(`Unsupported value: '${effort}' is not supported with this model.`, { param: 'reasoning.effort' })
  }
  if (!(body.tools as { name?: string }[]).every(({ name }) => name)) {
    return refusal("Missing required parameter: 'tools[0].name'.")
  }
  const items = body.input as Item[]
  for (const [index, { type, id, encrypted_content = '' }] of items.entries()) {
    if (type !== 'reasoning') continue
    if (!sealed.has(encrypted_content)) {
      return refusal(`Item with id '${id}' not found. Items are not persisted when \`store\` is set to false.`, {}, 404)
    }
    if (!/^(?:function_call|message)$/.test(items[index + 1]?.type ?? '')) {
      return refusal(`Item '${id}' of type 'reasoning' was provided without its required following item.`)
    }
  }
  const idsOf = (wanted: string) => items.flatMap(({ type, call_id }) => (type === wanted ? call_id! : []))
  const [calls, results] = [idsOf('function_call'), idsOf('function_call_output')]
  const open = calls.find((call) => !results.includes(call))
  if (open) return refusal(`No tool output found for function call ${open}.`)
  const lost = results.find((result) => !calls.includes(result))
  return lost ? refusal(`No tool call found for function call output with call_id ${lost}.`) : null
}
