import type { ChatMessage, StreamItem } from '../messages/chat-message.ts'

const MAX_STREAM_ITEMS = 200
const KEPT_RECENT_ITEMS = 100
const KEPT_OLDER_ITEMS = 20
/** What an answer has done, as opposed to what it has said. */
const STRUCTURAL_TYPES: readonly string[] = ['tool_call', 'note', 'compression', 'retry']

/**
 * The parts of a long answer without what nobody looks back at: older texts become one, and of older steps only the last
 * few stay. The same list when that makes it no shorter.
 */
export function compactStreamItems(items: StreamItem[]): StreamItem[] {
  if (items.length <= MAX_STREAM_ITEMS) return items
  const older = items.slice(0, -KEPT_RECENT_ITEMS)
  const texts = older.filter(({ type, content }) => type === 'text' && content)
  const steps = older.filter(({ type }) => STRUCTURAL_TYPES.includes(type)).slice(-KEPT_OLDER_ITEMS)
  const content = texts.map((item) => item.content).join('')
  const timestamp = older[0]?.timestamp || new Date().toISOString()
  const compact = [...(content ? [{ type: 'text', content, timestamp, order: 0 }] : []), ...steps]
  const recent = items.slice(-KEPT_RECENT_ITEMS).map((item, index) => ({ ...item, order: compact.length + index }))
  return compact.length + recent.length < items.length ? [...compact, ...recent] : items
}

/** Ends an answer that nobody goes on writing: whatever isn't complete was interrupted. */
export function interruptMessage(message: ChatMessage, reason?: string): void {
  message.streaming = false
  message.updatedAt = Date.now()
  message.streamItems = message.streamItems?.map((item) => interruptItem(item, reason))
  message.tool_calls = message.tool_calls?.map(interrupt)
}

function interruptItem(item: StreamItem, reason: string | undefined): StreamItem {
  const { type, tool_call, noteData, compressionData, canvasDocumentData } = item
  if (type === 'reasoning') return { ...item, finished: true }
  if (type === 'tool_call' && tool_call) return { ...item, tool_call: interrupt(tool_call) }
  if (type === 'compression' && compressionData) return { ...item, compressionData: interrupt(compressionData) }
  if (type === 'canvas_document' && canvasDocumentData) {
    return { ...item, canvasDocumentData: interrupt(canvasDocumentData) }
  }
  if (type !== 'note' || !noteData || noteData.status === 'completed') return item
  return { ...item, noteData: { ...interrupt(noteData), ...(reason && { interrupt_reason: reason }) } }
}

function interrupt<Step extends { status?: string }>(step: Step): Step {
  return step.status === 'completed' ? step : { ...step, status: 'interrupted' }
}
