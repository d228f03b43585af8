/*
 * Names the parsers that formats.worker.ts runs, so that a message can ask for one by its key
 * instead of a function.
 */
import { checkVisualEditingSafety } from './markdown-document.ts'
import { parsePptxPreview } from './slides.ts'
import { parseTablePreview } from './table-preview.ts'
import { parseDocxPreview } from './word-document.ts'

/** What is too much work for the page. */
export const FORMAT_JOBS = {
  table: parseTablePreview,
  document: parseDocxPreview,
  slides: parsePptxPreview,
  visualSafety: checkVisualEditingSafety,
}

export type FormatJobs = typeof FORMAT_JOBS
