/*
 * Turns the contents of a conversation's last messages into texts for the screen, within limits
 * for each text and for all together. What is too large, not textual or not valid UTF-8 gets a
 * translated phrase instead, while a failing `readContent` rejects the whole read.
 */
import type { ContentRef } from '@quillstead/types/product-record'
import { translate } from '../../../shell/text/translate.ts'
import type { SharedConversationRead } from '../hosted/files/shared-project-history.ts'

/** No more messages are shown, nor read. */
export const MAX_SHOWN_MESSAGES = 100
const MAX_TEXT_BYTES = 65_536
const MAX_ALL_BYTES = 2 * 1024 * 1024

/** What stands for contents on the screen, by `contentKey`. */
export type MessageTexts = ReadonlyMap<string, string>

export function contentKey({ content_id, sha256 }: ContentRef): string {
  return `${content_id}:${sha256}`
}

/**
 * Reads the texts of a conversation's last messages, but none that is known already. Null when nobody wants them any
 * more.
 */
export async function readMessageTexts(
  read: SharedConversationRead,
  known: MessageTexts,
  readContent: (content: ContentRef) => Promise<Uint8Array>,
  isWanted: () => boolean,
): Promise<MessageTexts | null> {
  let total = 0
  const texts = new Map<string, string | Promise<string>>()
  for (const { content_ref: content } of read.snapshot.messages.slice(-MAX_SHOWN_MESSAGES)) {
    const key = contentKey(content)
    const size = Number(content.byte_length)
    // The size is judged as declared, before anything is fetched. Texts known already count too:
    // 32 texts of 65,536 bytes fill the 2 MiB exactly, and one more byte is too much.
    if (!Number.isSafeInteger(size) || size > MAX_TEXT_BYTES || total + size > MAX_ALL_BYTES) {
      texts.set(key, translate('sharedProject.longContent'))
      continue
    }
    total += size
    // Two messages with the same content share one pending read, as the promise is stored under
    // the key at once.
    texts.set(key, known.get(key) ?? texts.get(key) ?? readText(content, readContent))
  }
  const entries = await Promise.all(Array.from(texts, async ([key, text]) => [key, await text] as const))
  return isWanted() ? new Map(entries) : null
}

async function readText(
  content: ContentRef,
  readContent: (content: ContentRef) => Promise<Uint8Array>,
): Promise<string> {
  const { media_type: type } = content
  if (!type.startsWith('text/') && !type.includes('json')) return translate('sharedProject.fileContent')
  const bytes = await readContent(content)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return translate('sharedProject.binary')
  } finally {
    // Runs after decoding, whether it worked or not, so `readContent` must hand over bytes that
    // nobody else still needs.
    bytes.fill(0)
  }
}
