/*
 * Turns the records of presentation tools into lists of display blocks: a checked build, a whole
 * generation run, or one remade slide. The three builders are independent and share no changing
 * state. Each puts key-value rows first, then adds entries for troubled slides, a closing message,
 * or both. The small helpers at the end fix the translation prefix, so the builders name labels by
 * their last part only. Many fields are read under a snake_case and a camelCase name, with the
 * snake_case one tried first.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty } from '@quillstead/types/untested-values'
import { translate, translateValue, type MessageKey } from '../../../shell/text/translate.ts'
import type { KeyValueRow, ToolResultBlock, ToolResultTone } from '../types/blocks.ts'
import { firstNumeric } from '../values/numbers.ts'
import { firstRawText, firstScalarText, recordOrEmpty } from '../values/readers.ts'
import { commonRow, entryBlocks, keyValueRow, lifecycleTone, rowBlocks, textBlocks } from '../values/tones-and-rows.ts'

// Presentations that are made slide by slide tell how far they are, and which slides need attention.

export function buildPresentationBuildBlocks(record: JsonObject): ToolResultBlock[] {
  const diagnostics = listOrEmpty(record.diagnostics).map(recordOrEmpty)
  // A diagnostic covers one page and may hold several issues. They are flattened into one list,
  // and each issue keeps its page and its position there, because the entry key needs both. Two
  // issues on page 3 get the keys presentation-diagnostic-3-1 and presentation-diagnostic-3-2.
  const issues = diagnostics.flatMap(({ issues: list, page_number, pageNumber }, index) => {
    // With ||, a page number of 0 is replaced by the place in the list, just like a missing one.
    const page = firstNumeric(page_number, pageNumber) || index + 1
    return listOrEmpty(list).map((issue, position) => ({ issue: recordOrEmpty(issue), page, position }))
  })
  // A stated count wins over the number of listed issues, even when it is 0. The row below gets
  // undefined instead of 0.
  const issueCount = firstNumeric(record.issue_count) ?? issues.length
  const preview = firstScalarText(recordOrEmpty(record.preview).status)
  const group = 'desktop.toolResults.presentationBuilds.qualities'
  return [
    ...rowBlocks(
      statusRow(record.status),
      row('title', 'presentation', firstScalarText(record.title)),
      row('page_count', 'slides', firstNumeric(record.page_count, record.pageCount)),
      row('qa_status', 'quality', translateValue(group, firstScalarText(record.qa_status), undefined, '')),
      row('diagnostic_count', 'issues', issueCount > 0 ? issueCount : undefined),
      row('preview_status', 'preview', preview, lifecycleTone(preview)),
    ),
    ...entryBlocks(
      text('layoutCheck'),
      issues.map(({ issue: { kind, detail }, page, position }) => {
        const body = firstRawText(detail)
        return {
          key: `presentation-diagnostic-${page}-${position + 1}`,
          title: firstScalarText(kind) || text('issue'),
          subtitle: slide(page),
          ...(body && { body }),
        }
      }),
    ),
  ]
}

/**
 * The event name decides only the tone of the closing message. The rows and failed slides come
 * from the record alone.
 */
export function buildPresentationGenerationBlocks(eventName: string, record: JsonObject): ToolResultBlock[] {
  const { failed_pages, failedPages, message, error } = record
  // An empty failed_pages list still wins here, since ?? moves on only from null or undefined.
  const failed = listOrEmpty(failed_pages ?? failedPages).map((failure, index) => {
    // The inner message and error are renamed so that they don't hide those of the whole run,
    // which are needed for the closing text.
    const { page_number, pageNumber, title, message: said, error: reason } = recordOrEmpty(failure)
    // A reported 0 survives in number but not in page. A first failure with page_number 0 is keyed
    // and titled as slide 1 but gets no subtitle. A third failure without a number counts as slide
    // 3 and gets one.
    const number = firstNumeric(page_number, pageNumber) ?? index + 1
    const page = number || index + 1
    const body = firstRawText(reason, said)
    return {
      key: `presentation-page-${page}`,
      title: firstScalarText(title) || slide(page),
      ...(number !== 0 && { subtitle: slide(page) }),
      ...(body && { body }),
    }
  })
  return [
    ...rowBlocks(
      statusRow(record.status),
      row('title', 'presentation', firstScalarText(record.title)),
      row('total_pages', 'slides', firstNumeric(record.total_pages, record.totalPages)),
      row('success_count', 'succeeded', firstNumeric(record.success_count, record.successCount)),
      row('failed_count', 'failed', firstNumeric(record.failed_count, record.failedCount)),
      row('cancelled_count', 'cancelled', firstNumeric(record.cancelled_count, record.cancelledCount)),
      row('aspect_ratio', 'aspectRatio', firstScalarText(record.aspect_ratio, record.aspectRatio)),
      row('output_path', 'file', firstScalarText(record.output_path, record.outputPath)),
      row('manifest_path', 'checkpoint', firstScalarText(record.manifest_path, record.manifestPath)),
    ),
    ...entryBlocks(text('failedSlides'), failed),
    ...textBlocks(firstRawText(message, error), EVENT_TONES.get(eventName) ?? 'muted'),
  ]
}

export function buildSlideRegenerationBlocks(record: JsonObject): ToolResultBlock[] {
  return [
    ...rowBlocks(
      statusRow(record.status),
      row('title', 'presentation', firstScalarText(record.title)),
      row('page_number', 'remadeSlide', firstNumeric(record.page_number, record.pageNumber)),
      row('slide_title', 'slideTitle', firstScalarText(record.slide_title, record.slideTitle)),
      row('revision', 'revision', firstNumeric(record.revision)),
      row('output_path', 'file', firstScalarText(record.output_path, record.outputPath)),
      row('prompt', 'prompt', firstRawText(record.prompt)),
    ),
    ...textBlocks(firstRawText(record.message), 'success'),
  ]
}

/**
 * Read only when a builder runs, so it may stand below them. Events that are not listed get the
 * muted tone.
 */
const EVENT_TONES: ReadonlyMap<string, ToolResultTone> = new Map([
  ['presentation_generation_completed', 'success'],
  ['presentation_generation_failed', 'error'],
])

type TextName = TextNameOf<MessageKey>
/**
 * Key is a bare type parameter, so the condition is applied to each message key in turn. Keys
 * outside this prefix become never, which makes a misspelt label fail at compile time.
 */
type TextNameOf<Key> = Key extends `desktop.toolResults.presentationBuilds.${infer Name}` ? Name : never

function text(name: TextName): string {
  return translate(`desktop.toolResults.presentationBuilds.${name}`)
}

function slide(number: number): string {
  return translate('desktop.toolResults.presentationBuilds.slide', { number })
}

function row(key: string, label: TextName, value: unknown, tone?: ToolResultTone): KeyValueRow | undefined {
  return keyValueRow(key, text(label), value, undefined, tone)
}

/**
 * The tone comes from the raw status, not from the translated label, so it doesn't change with the
 * language. The raw status is also handed over as the fallback label.
 */
function statusRow(value: unknown): KeyValueRow | undefined {
  const status = firstScalarText(value)
  const label = translateValue('desktop.toolResults.presentationBuilds.status', status, undefined, status)
  return commonRow('status', 'status', label, lifecycleTone(status))
}
