import { translate, translateValue } from '../../../shell/text/translate.ts'
import { runReasonText } from '../run-reasons.ts'
import type {
  EntryListBlock,
  KeyValueRow,
  KeyValuesBlock,
  TextBlock,
  ToolResultEntryItem,
  ToolResultTextKey,
  ToolResultTone,
} from '../types/blocks.ts'
import { scalarText } from './readers.ts'

/** How a status word is meant. Each family of tools has words of its own. */
export function statusTone(status: string): ToolResultTone {
  return toneOf(status, STATUS_SUCCESS, STATUS_ERROR) ?? 'muted'
}

export function lifecycleTone(status: string): ToolResultTone | undefined {
  return toneOf(status, LIFECYCLE_SUCCESS, LIFECYCLE_ERROR)
}

export function checkTone(status: string): ToolResultTone | undefined {
  return toneOf(status, CHECK_SUCCESS, CHECK_ERROR)
}

export function progressTone(status: string): ToolResultTone | undefined {
  return toneOf(status, PROGRESS_SUCCESS, STATUS_ERROR)
}

export function dispatchTone(status: string): ToolResultTone {
  return toneOf(status, DISPATCH_SUCCESS, STATUS_ERROR) ?? 'muted'
}

export function booleanTone(value: unknown): ToolResultTone | undefined {
  if (typeof value !== 'boolean') return undefined
  return value ? 'success' : 'error'
}

/** In the user's words; an unknown status as it is. What has no status is done. */
export function toolResultStatusLabel(status: string): string {
  const word = status.trim().toLowerCase()
  return word
    ? translateValue('desktop.toolResults.status', word, undefined, status)
    : translate('desktop.toolResults.status.completed')
}

/** A status with its tone. No row without one. */
export function statusRow(key: string, label: string, value: unknown): KeyValueRow | undefined {
  const status = scalarText(value)
  return status ? { key, label, value: toolResultStatusLabel(status), tone: statusTone(status) } : undefined
}

/** No row when the value says nothing. */
export function keyValueRow(
  key: string,
  label: string,
  value: unknown,
  labelKey?: ToolResultTextKey,
  tone?: ToolResultTone,
): KeyValueRow | undefined {
  const text = scalarText(value)
  return text ? { key, label, ...(labelKey && { labelKey }), value: text, ...(tone && { tone }) } : undefined
}

/** The same, with one of the labels that results have in common. */
export function commonRow(
  key: string,
  labelKey: ToolResultTextKey,
  value: unknown,
  tone?: ToolResultTone,
): KeyValueRow | undefined {
  return keyValueRow(key, translate(`desktop.chat.timeline.toolResult.${labelKey}`), value, labelKey, tone)
}

/** Without the rows that there are not. */
export function rowsOf(...rows: ReadonlyArray<KeyValueRow | undefined>): KeyValueRow[] {
  return rows.filter((row) => row !== undefined)
}

/** One block of these rows, or none without any. */
export function rowBlocks(...rows: ReadonlyArray<KeyValueRow | undefined>): KeyValuesBlock[] {
  const present = rowsOf(...rows)
  return present.length > 0 ? [{ kind: 'keyValues', rows: present }] : []
}

/** A list under its title, or none without items. */
export function entryBlocks(
  title: string,
  items: readonly ToolResultEntryItem[],
  count: number = items.length,
): EntryListBlock[] {
  return items.length > 0 ? [{ kind: 'entryList', title, count, items }] : []
}

/** A text, unless it is empty. What the agent says of failures in sentences of its own is in the user's language. */
export function textBlocks(said: string, tone?: ToolResultTone): TextBlock[] {
  const text = tone === 'error' ? runReasonText(said) : said
  return text ? [{ kind: 'text', text, ...(tone && { tone }) }] : []
}

/** A quiet remark below a result. */
export function note(text: string): TextBlock {
  return { kind: 'text', text, tone: 'muted' }
}

const STATUS_SUCCESS = new Set(['ready', 'completed', 'complete', 'success', 'done', 'true'])
const STATUS_ERROR = new Set(['failed', 'error', 'cancelled', 'canceled'])
const PROGRESS_SUCCESS = new Set(['complete', 'completed', 'done', 'success', 'ready', 'active'])
const LIFECYCLE_SUCCESS = new Set([...PROGRESS_SUCCESS, 'accepted', 'enabled', 'published', 'updated'])
const LIFECYCLE_ERROR = new Set([...STATUS_ERROR, 'blocked', 'disabled', 'discarded', 'removed'])
const CHECK_SUCCESS = new Set(['ok', 'passed', 'success'])
const CHECK_ERROR = new Set(['failed', 'error'])
const DISPATCH_SUCCESS = new Set(['complete', 'completed', 'success'])

/** Nothing without a word. */
function toneOf(status: string, success: Set<string>, error: Set<string>): ToolResultTone | undefined {
  const word = status.trim().toLowerCase()
  if (success.has(word)) return 'success'
  if (error.has(word)) return 'error'
  return word ? 'muted' : undefined
}
