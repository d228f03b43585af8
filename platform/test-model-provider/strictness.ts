import type { RequestBody } from './turns.ts'

/** What strict services refuse, in words like theirs; null when they would take the messages. */
export function objectionTo({ messages }: RequestBody): string | null {
  const said = messages.filter(({ role }) => role !== 'system')
  for (const [index, message] of said.entries()) {
    const { role } = message
    if (isEmpty(message)) return `messages.${index}: a message of “${role}” can’t be empty`
    const before = said[index - 1]?.role
    if (role === before ? role !== 'tool' : role === 'user' && before === 'tool') {
      return `messages.${index}: unexpected role “${role}” after role “${before}”`
    }
  }
  return said.at(-1)?.role === 'assistant' ? 'the last message can’t be one of the assistant' : null
}

function isEmpty({ content, tool_calls }: RequestBody['messages'][number]): boolean {
  if (tool_calls !== undefined) return false
  const parts = Array.isArray(content)
    ? (content as { type: string; text?: string }[])
    : [{ type: 'text', text: content }]
  return parts.length === 0 || parts.some(({ type, text }) => type === 'text' && String(text ?? '').trim() === '')
}
