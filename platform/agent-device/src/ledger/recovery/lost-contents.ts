import type { ContentRef } from '@quillstead/agent-protocol/common'
import type { LedgerRecord } from '@quillstead/agent-protocol/records'
import type { Store } from '../../storage/store.ts'

/**
 * Gives contents that are lost a row without bytes, so that whoever meets them finds a gap, and not something that no
 * record could name. Answers the conversations that they are missing in.
 */
export function noteLostContents(store: Store, events: Iterable<LedgerRecord>): Set<string> {
  const known = new Set(store.all<{ id: string }>('SELECT id FROM content').map(({ id }) => id))
  const lost = new Map<string, ContentRef>()
  const conversations = new Set<string>()
  for (const { conversationId, payload } of events) {
    for (const reference of referencesIn(payload.value)) {
      const id = reference.contentId?.value ?? ''
      if (known.has(id) || !reference.sha256) continue
      lost.set(id, reference)
      conversations.add(conversationId!.value)
    }
  }
  for (const [id, { sha256, mediaType, byteLength }] of lost) {
    store.run(
      'INSERT OR IGNORE INTO content (id, sha256, media_type, byte_length, bytes) VALUES (?, ?, ?, ?, NULL)',
      id,
      sha256!.value,
      mediaType,
      byteLength,
    )
  }
  return conversations
}

const CONTENT_REF: ContentRef['$typeName'] = 'quillstead.agent.v1.ContentRef'

/** Wherever they stand in the message. */
function* referencesIn(value: unknown): Generator<ContentRef> {
  if (typeof value !== 'object' || value === null || value instanceof Uint8Array) return
  if ('$typeName' in value && value.$typeName === CONTENT_REF) yield value as ContentRef
  else for (const member of Object.values(value)) yield* referencesIn(member)
}
