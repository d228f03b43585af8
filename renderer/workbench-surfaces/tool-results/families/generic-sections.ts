/*
 * Shows answers of cataloged tools that have no presentation of their own. A list becomes one
 * section of entries; a record becomes rows of short facts, then a section for each list in it,
 * then its longer texts. Limits on rows, depth and items keep large answers readable, and a plain
 * remark that the work is done stands in when nothing else could be built.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { hasCatalogedTool } from '../../../features/device-tools/index.ts'
import { translate, translateValue } from '../../../shell/text/translate.ts'
import { hasToolPresentation } from '../presentations.ts'
import type {
  Family,
  KeyValueRow,
  TextBlock,
  ToolResultBlock,
  ToolResultEntryItem,
  ToolResultTone,
} from '../types/blocks.ts'
import { entryItem, itemsOf } from '../values/entry-items.ts'
import { labelled } from '../values/formats.ts'
import { parseRecordText } from '../values/json.ts'
import { humanizeKey, snakeKey } from '../values/names.ts'
import { dataRecord, firstScalarText, listOrNothing, scalarText } from '../values/readers.ts'
import { booleanTone, entryBlocks, progressTone, rowBlocks, textBlocks } from '../values/tones-and-rows.ts'
import { documentBlocks } from '../values/words.ts'

const MAX_ITEMS = 40
const MAX_ROWS = 16
const MAX_ROW_TEXT = 240
/**
 * The record itself is depth 0, so a field such as 'a.b.c' is still reached, but an object at that
 * place isn't opened.
 */
const MAX_ROW_DEPTH = 2
const MAX_NOTES = 3

/** These are texts to read, not facts for a table. */
const LONG_TEXTS = new Set([
  'content',
  'description',
  'error',
  'message',
  'output',
  'prompt',
  'prompt_summary',
  'response',
  'result_json',
  'result_summary',
  'summary',
  'text',
])

/** Whatever a tool has answered that we know by name only: its facts, its lists, its texts. */
export const buildGenericResultSections: Family = (call, value) => {
  // Null leaves the call to others, both when the tool has its own presentation and when the
  // catalog doesn't know it.
  if (hasToolPresentation(call.name, call.presentationAlias) || !hasCatalogedTool(call.name)) return null
  const list = listOrNothing(value)
  const record = dataRecord(value)
  if (!list && !record) return null
  // A list goes first, so the record is read only when there is none; the check above makes sure
  // that it then exists.
  const blocks = list
    ? listBlocks(translate('desktop.toolResults.sections.results'), list)
    : [
        ...rowBlocks(...genericResultRows(record!)),
        ...Object.entries(record!).flatMap(([name, member]) =>
          listBlocks(collectionTitle(name), listOrNothing(member) ?? []),
        ),
        ...genericResultTextSections(record!),
      ]
  return blocks.length > 0 ? blocks : [doneTextBlock()]
}

export function doneTextBlock(): TextBlock {
  return { kind: 'text', text: translate('desktop.toolResults.sections.done'), tone: 'success' }
}

/** Short facts, also of objects within the object. */
export function genericResultRows(record: JsonObject): KeyValueRow[] {
  const rows: KeyValueRow[] = []

  // Adds to the one list of rows at every depth, so the limit of 16 holds for the whole tree. Once
  // it is reached, each level stops at its next field.
  function walk(branch: JsonObject, parent: string, depth: number): void {
    for (const [name, value] of Object.entries(branch)) {
      if (rows.length >= MAX_ROWS) return
      const key = snakeKey(name)
      // Lists and long texts never become rows. The sections for them read the top level of the
      // record only.
      if (LONG_TEXTS.has(key) || Array.isArray(value)) continue
      const path = parent + name
      if (isJsonObject(value) && depth < MAX_ROW_DEPTH) {
        walk(value, `${path}.`, depth + 1)
        continue
      }
      const text = scalarText(value)
      // A text over 240 characters is left out, not cut, so no row shows half a fact.
      if (!text || text.length > MAX_ROW_TEXT) continue
      const shown = key === 'found' ? foundText(value) : text
      const tone = genericRowTone(key, value)
      // The key is the whole path, which keeps 'a.id' and 'b.id' apart.
      rows.push({ key: path, label: genericRowLabel(path), value: shown, ...(tone && { tone }) })
    }
  }

  walk(record, '', 0)
  return rows
}

/** The usual name of a field, or its own in words. */
export function genericRowLabel(path: string): string {
  // Only the last part is looked up, but the fallback uses the whole path: 'job.size' is looked up
  // as 'size' and otherwise put into words from 'job.size'.
  const name = snakeKey(path.split('.').at(-1) ?? '')
  return translateValue('desktop.toolResults.fields', name, undefined, humanizeKey(path))
}

export function genericRowTone(key: string, value: unknown): ToolResultTone | undefined {
  if (key === 'success' || key === 'found') return booleanTone(value)
  // A status or state without a known tone is muted; other fields get no tone at all.
  return key === 'status' || key === 'state' ? (progressTone(scalarText(value)) ?? 'muted') : undefined
}

/** Each text once, however many names it has. */
export function genericResultTextSections(record: JsonObject): ToolResultBlock[] {
  // Remembers texts exactly as they are. The order of the sections below decides who keeps a
  // shared text: if message and summary are equal, it stands under message only.
  const shown = new Set<string>()

  function textUnder(key: string): string {
    // Comparing by snakeKey also finds other spellings. Only the first matching field is looked
    // at, even if it is blank.
    const field = Object.keys(record).find((name) => snakeKey(name) === key)
    const text = field === undefined ? '' : textOrEmpty(record[field])
    if (!text.trim() || shown.has(text)) return ''
    shown.add(text)
    return text
  }

  const section = (name: TextSection): ToolResultBlock[] =>
    documentBlocks(translate(`desktop.toolResults.sections.${name}`), textUnder(name))
  return [
    ...textBlocks(textUnder('error'), 'error'),
    ...(['message', 'summary', 'result_summary', 'response'] as const).flatMap(section),
    ...textBlocks(textUnder('description'), 'muted'),
    ...(['content', 'text', 'output'] as const).flatMap(section),
  ]
}

export function genericResultItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const record = parseRecordText(element)
  if (!record) {
    const title = scalarText(element)
    return title ? { key: `result-${index}`, title } : undefined
  }
  // All members with a scalar text, in the record's own order; the first one can serve as the
  // title and the rest as notes.
  const facts = Object.entries(record).flatMap(([name, value]) => {
    const text = scalarText(value)
    return text ? [{ name, text }] : []
  })
  const title =
    firstScalarText(record.title, record.name, record.label, record.display_name, record.displayName) ||
    firstScalarText(record.id, record.url, facts[0]?.text) ||
    translate('desktop.toolResults.items.result', { number: index + 1 })
  const subtitle = firstScalarText(record.status, record.state, record.type, record.category)
  const { description, summary, snippet, message, content, text } = record
  const body = firstScalarText(description, summary, snippet, message, content, text)
  // Facts are compared by text, not by name, before three are kept: { name: 'a', status: 'ok',
  // size: 5 } leaves just the size as a note.
  const notes = facts.filter((fact) => fact.text !== title && fact.text !== subtitle).slice(0, MAX_NOTES)
  return entryItem({
    key: firstScalarText(record.id, record.key, record.path, record.url, title),
    title,
    subtitle,
    body: body === title ? '' : body,
    url: firstScalarText(record.url, record.href),
    meta: notes.map((fact) => labelled(genericRowLabel(fact.name), fact.text)),
  })
}

type TextSection = 'message' | 'summary' | 'result_summary' | 'response' | 'content' | 'text' | 'output'

function listBlocks(title: string, list: readonly unknown[]): ToolResultBlock[] {
  // At most 40 elements are turned into items, but the length of the whole list is passed on, so
  // the count isn't lowered by the cut.
  return entryBlocks(title, itemsOf(list.slice(0, MAX_ITEMS), genericResultItem), list.length)
}

function collectionTitle(name: string): string {
  return translateValue('desktop.toolResults.collections', snakeKey(name), undefined, humanizeKey(name))
}

function foundText(value: unknown): string {
  // Only the boolean true counts as found; 1 or the text 'true' gives the other wording.
  return translate(`desktop.toolResults.items.${value === true ? 'found' : 'notFound'}`)
}
