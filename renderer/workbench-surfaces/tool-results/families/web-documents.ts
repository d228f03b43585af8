/*
 * Turns an answer that holds the text of a page or document into one document block, with title,
 * address and a few rows where they are known. Without a text the answer is null.
 */
import { isJsonObject } from '@quillstead/types/json-object'
import { toolWireName } from '../presentations.ts'
import type { Family } from '../types/blocks.ts'
import { parseRecordText } from '../values/json.ts'
import { amountIn, rawTextIn, wordsIn } from '../values/members.ts'
import { dataRecord, recordOrEmpty } from '../values/readers.ts'
import { commonRow, rowsOf } from '../values/tones-and-rows.ts'
import { namedRow } from '../values/words.ts'

/** A page or document that was read. */
export const webDocumentBlocks: Family = (call, value) => {
  const record = dataRecord(parseRecordText(value))
  const content = record && rawTextIn(record, 'content', 'text', 'markdown', 'article')
  if (!content) return null
  const metadata = recordOrEmpty(record.metadata)
  const url = wordsIn(record, 'url', 'link', 'href')
  // A text alone proves little, as many tools answer with one. One more sign is needed: a reading
  // word in the tool's name, an address, or a `metadata` object.
  const isReader = /web|read|parser|extract|document/.test(toolWireName(call).toLowerCase())
  if (!isReader && !url && !isJsonObject(record.metadata)) return null

  const title = wordsIn(record, 'title') || wordsIn(metadata, 'title')
  const rows = rowsOf(
    commonRow('url', 'url', url),
    namedRow('word_count', amountIn(record, 'word_count') || amountIn(metadata, 'word_count') || undefined, 'muted'),
    namedRow('content_type', wordsIn(record, 'content_type', 'extract_mode'), 'muted'),
  )
  return [{ kind: 'document', content, ...(title && { title }), ...(url && { url }), ...(rows.length > 0 && { rows }) }]
}
