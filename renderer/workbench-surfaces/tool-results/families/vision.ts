/*
 * Shows the text that an image analysis tool has answered as a clipped document, together with a
 * summary of the rest of the record. Other tools, and answers without a record or such a text,
 * give null.
 */
import { toolKey } from '../presentations.ts'
import type { Family } from '../types/blocks.ts'
import { clipWithMoreLong } from '../values/clipping.ts'
import { rawTextIn } from '../values/members.ts'
import { dataRecord } from '../values/readers.ts'
import { recordSummaryBlocks } from './generic-rows.ts'

/** What an image shows. */
export const visionResultBlocks: Family = (call, value) => {
  const record = dataRecord(value)
  if (!record || !['vision_analyze', 'image_analyze'].includes(toolKey(call))) return null
  const analysis = rawTextIn(record, 'analysis', 'description', 'text', 'output', 'result', 'caption')
  if (!analysis) return null
  return recordSummaryBlocks(record, [{ kind: 'document', titleKey: 'analysis', content: clipWithMoreLong(analysis) }])
}
