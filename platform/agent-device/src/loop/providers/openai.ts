import { type Static, Type } from '@sinclair/typebox'
import {
  type ArgumentsPart,
  brokenOff,
  callName,
  createCallIds,
  type Exchange,
  givenUp,
  maybe,
  type MessagePart,
  type ModelFormat,
  parseArguments,
  parseEvent,
  type ReplyPart,
  type ReplyReader,
  type Round,
} from './model-format.ts'

/** "Chat completions", which most providers and local servers offer. */
export const openAiFormat: ModelFormat = {
  url: (baseUrl) => `${baseUrl}/chat/completions`,
  headers: (key): Record<string, string> => (key === null ? {} : { authorization: `Bearer ${key}` }),

  body: (model, { instructions, exchanges, tools, reasoningEffort }, isPlain) => ({
    model,
    stream: true,
    messages: [
      { role: 'system', content: instructions },
      ...joined(exchanges).flatMap((exchange, index, all) =>
        messagesOf(exchange, !isPlain && index === all.length - 1),
      ),
    ],
    // Some refuse an empty list.
    ...(tools.length > 0 && {
      tools: tools.map(({ name, description, parameters }) => ({
        type: 'function',
        function: { name, description, parameters },
      })),
    }),
    ...(!isPlain && {
      stream_options: { include_usage: true },
      ...(/^(|enabled)$/.test(reasoningEffort) ? {} : { reasoning_effort: reasoningEffort }),
    }),
  }),

  createReader,
}

/** Strict servers refuse two messages of the user in a row, as an answer leaves them that failed before its text. */
function joined(exchanges: readonly Exchange[]): Exchange[] {
  const told: Exchange[] = []
  for (const exchange of exchanges) {
    const unanswered = told.at(-1)?.rounds.length === 0 ? told.pop()!.message : []
    told.push({ ...exchange, message: [...unanswered, ...exchange.message] })
  }
  return told
}

/** Providers want to see again what the model thought, but only until it has answered the user. */
function messagesOf({ message, rounds }: Exchange, withReasoning: boolean): object[] {
  return [
    { role: 'user', content: userContent(message) },
    ...rounds.flatMap((round) => [
      assistantMessage(round, withReasoning),
      ...round.calls.map(({ callId, result }) => ({ role: 'tool', tool_call_id: callId, content: result })),
      ...picturesOf(round),
    ]),
  ]
}

/** Results are texts here, and all of them must come before anything else. */
function picturesOf({ calls }: Round): object[] {
  const pictures = calls.flatMap((call) => call.pictures ?? [])
  if (pictures.length === 0) return []
  return [{ role: 'user', content: userContent([{ text: 'These pictures came with the results.' }, ...pictures]) }]
}

function userContent(parts: readonly MessagePart[]): string | object[] {
  const texts = parts.flatMap((part) => ('text' in part ? part.text : []))
  if (texts.length === parts.length) return texts.join('\n\n')
  return parts.map((part) => {
    if ('text' in part) return { type: 'text', text: part.text }
    const url = `data:${part.mediaType};base64,${Buffer.from(part.image).toString('base64')}`
    return { type: 'image_url', image_url: { url } }
  })
}

function assistantMessage({ text, calls, original }: Round, withReasoning: boolean): object {
  if (original) return withReasoning ? original : { ...original, reasoning_content: undefined }
  const tool_calls = calls.map(({ callId, name, arguments: args }) => ({
    id: callId,
    type: 'function',
    function: { name, arguments: JSON.stringify(args) },
  }))
  return { role: 'assistant', content: text, ...(tool_calls.length > 0 && { tool_calls }) }
}

const ToolCallPart = Type.Object({
  index: maybe(Type.Integer()),
  id: maybe(Type.String()),
  function: maybe(Type.Object({ name: maybe(Type.String()), arguments: maybe(Type.String()) })),
})

const Chunk = Type.Object({
  model: maybe(Type.String()),
  error: maybe(Type.Unknown()),
  choices: maybe(
    Type.Array(
      Type.Object({
        finish_reason: maybe(Type.String()),
        delta: maybe(
          Type.Object({
            content: maybe(Type.String()),
            reasoning_content: maybe(Type.String()),
            reasoning: maybe(Type.String()),
            tool_calls: maybe(Type.Array(ToolCallPart)),
          }),
        ),
      }),
    ),
  ),
  usage: maybe(
    Type.Object({
      prompt_tokens: maybe(Type.Number()),
      completion_tokens: maybe(Type.Number()),
      prompt_tokens_details: maybe(Type.Object({ cached_tokens: maybe(Type.Number()) })),
      completion_tokens_details: maybe(Type.Object({ reasoning_tokens: maybe(Type.Number()) })),
    }),
  ),
})

interface ToolCallDraft {
  index: number | null
  id: string
  name: string
  arguments: string
  /** Some providers sign their calls in fields of their own. */
  others: object
}

function createReader(usedCallIds: ReadonlySet<string>): ReplyReader {
  const drafts: ToolCallDraft[] = []
  let text = ''
  let reasoning = ''
  let model = ''
  let finishReason = ''
  let usage: Static<typeof Chunk>['usage']

  function takeToolCall(part: Static<typeof ToolCallPart>): ArgumentsPart {
    const { index = null, id, function: called, ...others } = part
    let draft = drafts.findLast((one) => index === null || one.index === index)
    // Some providers leave the index out, or give all calls the same one.
    const isNext = id && draft?.id && id !== draft.id
    if (!draft || isNext) drafts.push((draft = { index, id: '', name: '', arguments: '', others: {} }))
    draft.id ||= id ?? ''
    draft.name ||= called?.name ?? ''
    draft.arguments += called?.arguments ?? ''
    Object.assign(draft.others, others)
    return { kind: 'arguments', call: drafts.indexOf(draft), tool: draft.name, text: called?.arguments ?? '' }
  }

  return {
    take(data) {
      if (data === '[DONE]') {
        finishReason ||= 'stop'
        return []
      }
      const chunk = parseEvent(Chunk, data)
      if (chunk.error) throw givenUp()
      model ||= chunk.model ?? ''
      usage = chunk.usage ?? usage
      const parts: ReplyPart[] = []
      for (const { delta, finish_reason } of chunk.choices ?? []) {
        finishReason = finish_reason ?? finishReason
        const thought = delta?.reasoning_content ?? delta?.reasoning
        if (thought) parts.push({ kind: 'reasoning', text: thought })
        if (delta?.content) parts.push({ kind: 'text', text: delta.content })
        reasoning += thought ?? ''
        text += delta?.content ?? ''
        parts.push(...(delta?.tool_calls ?? []).map(takeToolCall))
      }
      return parts
    },

    finish() {
      if (finishReason === '') throw brokenOff()
      const idOf = createCallIds(usedCallIds)
      const calls = drafts.map(({ id, name, arguments: written }) => ({
        callId: idOf(id),
        name: callName(name),
        arguments: parseArguments(written),
      }))
      return {
        text,
        calls,
        original: {
          role: 'assistant',
          content: text,
          ...(reasoning !== '' && { reasoning_content: reasoning }),
          ...(calls.length > 0 && {
            tool_calls: calls.map(({ callId, name, arguments: args }, index) => ({
              type: 'function',
              ...drafts[index]!.others,
              id: callId,
              function: { name, arguments: JSON.stringify(args) },
            })),
          }),
        },
        isCutOff: finishReason === 'length',
        model,
        usage: {
          input: usage?.prompt_tokens ?? 0,
          output: usage?.completion_tokens ?? 0,
          reasoning: usage?.completion_tokens_details?.reasoning_tokens ?? 0,
          cacheRead: usage?.prompt_tokens_details?.cached_tokens ?? 0,
          cacheWrite: 0,
        },
      }
    },
  }
}
