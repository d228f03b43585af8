/*
 * Reads one answer of a computer-use tool in several ways and keeps the most telling one. The
 * answer and whatever it wraps are gathered as candidates, each is turned into blocks, and the
 * blocks are scored by kind. If the best score is too low, the raw text or JSON is shown instead.
 * A record becomes rows, then a screenshot, analysis, output text, elements and apps, while a
 * candidate that isn't a record is treated as plain output. What the record says goes before the
 * call's arguments, which fill the gaps.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty, textOrEmpty } from '@quillstead/types/untested-values'
import { translate } from '../../../shell/text/translate.ts'
import { toolKey } from '../presentations.ts'
import type { DocumentBlock, Family, KeyValueRow, ToolResultBlock, ToolResultEntryItem } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { clipWithMoreLong } from '../values/clipping.ts'
import { entryItem, itemsOf } from '../values/entry-items.ts'
import { MAX_DEPTH, parseJsonLoose, parseRecordText, prettyJson } from '../values/json.ts'
import { amountIn, presentIn, rawTextIn, wordsIn } from '../values/members.ts'
import { dataRecord, firstRawText, firstTrimmedText, scalarText } from '../values/readers.ts'
import {
  booleanTone,
  commonRow,
  entryBlocks,
  progressTone,
  rowBlocks,
  rowsOf,
  textBlocks,
} from '../values/tones-and-rows.ts'
import { documentBlocks, namedRow, titleOf } from '../values/words.ts'
import { genericEntryItem, printedBlocks, recordSummaryBlocks } from './generic-rows.ts'

// Tools that use the computer tell what they saw in many shapes, often wrapped in one another.

const MAX_ELEMENTS = 30
const COMPUTER_TOOLS = ['computer', 'computer_use', 'computer_use_tool']

/** How much a block tells, when readings of one answer are compared. */
const SCORES: Partial<Record<ToolResultBlock['kind'], number>> = {
  image: 40,
  document: 24,
  entryList: 18,
  text: 12,
  code: 12,
  keyValues: 2,
}

/** The reading of the answer that tells the most. */
export const computerUseResultBlocks: Family = (call, value) => {
  const tool = toolKey(call)
  // The key must be one of the listed names or contain one of the patterns anywhere; null is given
  // for other tools.
  if (!COMPUTER_TOOLS.includes(tool) && !/computer_use|desktop_control|cua/.test(tool)) return null
  let best: ToolResultBlock[] = []
  let bestScore = 0
  for (const candidate of computerResultCandidates(call, value)) {
    const blocks = buildComputerResultBlocks(call, candidate)
    // Rows with a screenshot make 2 + 40 = 42 and rows with a document 2 + 24 = 26, so the
    // screenshot wins. Kinds missing from the table count 1.
    const score = blocks.reduce((sum, { kind }) => sum + (SCORES[kind] ?? 1), 0)
    // A tie leaves the earlier reading in place, so the order of the candidates matters.
    if (score > bestScore) [best, bestScore] = [blocks, score]
  }
  // A lone block of rows scores exactly 2, which is enough only if the answer itself holds a
  // telling field. Without this check, bare rows could hide an answer that is better shown raw.
  if (bestScore > 2 || (bestScore > 0 && hasComputerResultFields(value))) return best
  const raw = documentBlocks(titleOf('computerResult'), clipWithMoreLong(firstRawText(value) || prettyJson(value)))
  return raw.length > 0 ? raw : best
}

/** The answer and all that it wraps, each once. */
export function computerResultCandidates({ resultText }: ToolCallView, value: unknown): unknown[] {
  // A set keeps the order of insertion, which is the order in which readings are tried. It
  // compares objects by identity and texts by value.
  const candidates = new Set<unknown>()

  function add(candidate: unknown, depth: number): void {
    const found = parseJsonLoose(typeof candidate === 'string' ? candidate.trim() : candidate)
    // The check for known candidates also ends the walk when objects refer to each other in a
    // circle; the depth limit bounds long chains.
    if (found === undefined || found === null || found === '' || candidates.has(found) || depth > MAX_DEPTH) return
    candidates.add(found)
    if (!isJsonObject(found)) return
    const { result_text, resultText: text, text_summary, textSummary } = found
    // Texts are followed before the general wrappers, so they come earlier among the candidates.
    // Each may hold JSON, which the next call parses.
    for (const said of [result_text, text, text_summary, textSummary]) add(textOrEmpty(said), depth + 1)
    for (const name of WRAPPERS) add(found[name], depth + 1)
  }

  add(value, 0)
  // The call's own text comes last, so at equal scores the given value is preferred.
  add(resultText, 0)
  return [...candidates]
}

const WRAPPERS = ['data', 'payload', 'result', 'output', 'response', 'message', 'body', 'value']

/** Whether the answer itself tells something, and isn't only a wrapping. */
export function hasComputerResultFields(value: unknown): boolean {
  const record = dataRecord(value)
  if (!record) return firstRawText(value) !== ''
  // Only undefined and the empty string are ruled out here, so a plain `false`, as in a failed
  // `ok`, still counts as information.
  return INFORMATIVE.some((name) => ![undefined, ''].includes(presentIn(record, name) as string))
}

const INFORMATIVE = [
  'ok',
  'success',
  'status',
  'state',
  'action',
  'operation',
  'mode',
  'app',
  'window_title',
  'width',
  'height',
  'elements',
  'total_elements',
  'truncated_elements',
  'target',
  'selector',
  'ref',
  'element',
  'screenshot',
  'screenshot_url',
  'image_url',
  'vision_analysis',
  'summary',
  'output',
  'observation',
  'result_text',
  'text',
  'message',
  'error',
  'hint',
  'apps',
  'content',
  'text_summary',
]

/**
 * Turns one candidate into blocks, whose order here is the order on screen. The caller compares
 * the results, so nothing is chosen between candidates at this point.
 */
export function buildComputerResultBlocks(call: ToolCallView, candidate: unknown): ToolResultBlock[] {
  const record = parseRecordText(candidate)
  if (!record) return textResultBlocks(call, firstRawText(candidate))
  const rows = computerResultRows(call, record)
  const error = rawTextIn(record, 'error', 'hint')
  // Text under `error` or `hint` ends the reading: rows and that text are given, without
  // screenshot, elements or apps.
  if (error) return [...rowBlocks(...rows), ...textBlocks(error, 'error')]

  const source = screenshotSource(record)
  const analysis = rawTextIn(record, 'vision_analysis')
  const { text, omitted } = splitVerboseTail(computerResultText(record))
  // Elements are listed only when there is no output text, and at most 30 of them are turned into
  // items.
  const elements = text ? [] : itemsOf(listOrEmpty(record.elements).slice(0, MAX_ELEMENTS), computerElementItem)
  const apps = itemsOf(record.apps, genericEntryItem)
  const blocks: ToolResultBlock[] = [
    ...rowBlocks(...rows),
    ...rowBlocks(namedRow('omitted', omitted)),
    ...(source
      ? [{ kind: 'image', source, title: titleOf('screenshot'), alt: titleOf('screenshotAlt') } as const]
      : []),
    ...documentBlocks(titleOf('visualAnalysis'), clipWithMoreLong(analysis)),
    ...outputBlocks(call, text, record),
    ...entryBlocks(titleOf('interactiveElements'), elements, amountIn(record, 'total_elements') ?? elements.length),
    ...entryBlocks(titleOf('apps'), apps, amountIn(record, 'count') ?? apps.length),
    ...(text || analysis ? [] : printedBlocks(rawTextIn(record, 'message'))),
  ]
  // A record in which no known field was found is still summed up by the generic rows.
  return blocks.length > 0 ? blocks : recordSummaryBlocks(record)
}

export function computerResultRows({ arguments: args = {}, detail }: ToolCallView, record: JsonObject): KeyValueRow[] {
  const { status, state, ok, success } = record
  const word = scalarText(status ?? state)
  const width = amountIn(record, 'width')
  const height = amountIn(record, 'height')
  const truncated = amountIn(record, 'truncated_elements')
  return rowsOf(
    commonRow('status', 'status', status ?? state ?? ok ?? success, booleanTone(ok ?? success) ?? progressTone(word)),
    commonRow('action', 'action', wordsIn(record, 'action', 'operation') || firstTrimmedText(args.action, detail)),
    namedRow('mode', firstTrimmedText(record.mode, args.mode)),
    commonRow('app', 'app', firstTrimmedText(record.app, args.app)),
    namedRow('window_title', wordsIn(record, 'window_title', 'title')),
    namedRow('viewport', width && height ? `${width} x ${height}` : ''),
    namedRow('elements', elementCountText(record)),
    namedRow('omitted', truncated ? translate('desktop.toolResults.items.elements', { count: truncated }) : ''),
    commonRow(
      'target',
      'target',
      wordsIn(record, 'target', 'selector', 'ref', 'element') || firstTrimmedText(args.element),
    ),
  )
}

export function computerElementItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const control = parseRecordText(element)
  if (!control) return genericEntryItem(element, index)
  const number = scalarText(control.index)
  const name = [wordsIn(control, 'role', 'type'), wordsIn(control, 'label', 'title', 'name', 'value')]
  // An element with index 4, role "button" and label "OK" is titled "#4 button OK". Without an
  // index its place in the list is used, counted from 1.
  const title = [`#${number || index + 1}`, ...name.filter(Boolean)].join(' ')
  const bounds = listOrEmpty(control.bounds).map(scalarText).join(', ')
  return entryItem({
    key: wordsIn(control, 'id') || number || title,
    title,
    meta: [bounds && `bounds ${bounds}`, wordsIn(control, 'app')],
  })
}

function textResultBlocks(call: ToolCallView, output: string): ToolResultBlock[] {
  const { text, omitted } = splitVerboseTail(output)
  if (!text) return []
  return [
    ...rowBlocks(
      commonRow('action', 'action', firstTrimmedText(call.arguments?.action, call.detail)),
      namedRow('omitted', omitted),
    ),
    ...outputBlocks(call, text),
  ]
}

function outputBlocks(call: ToolCallView, text: string, record: JsonObject = {}): DocumentBlock[] {
  // The record's action outranks the one asked for. A plain text answer has no record, so the
  // call's argument or detail decides.
  const action = wordsIn(record, 'action', 'operation') || firstTrimmedText(call.arguments?.action, call.detail)
  // An unknown action is treated like "capture", so its text is titled as a view of the computer.
  const isView = !action || action === 'capture'
  const title = action === 'list_apps' ? 'computerState' : isView ? 'computerView' : 'computerResult'
  return documentBlocks(titleOf(title), clipWithMoreLong(text))
}

/** A long output begins with how much of it was left out: "[showing verbose tail; omitted 12 lines / 340 chars]". */
function splitVerboseTail(output: string): { text: string; omitted: string } {
  // The marker is looked for at the very start, so leading blanks have to go first.
  const text = output.trim()
  const marker = /^\[\s*showing verbose tail\s*;\s*omitted\s+(?:(\d+)\s*lines\s*\/\s*)?(\d+)\s*chars\s*\]/i.exec(text)
  if (!marker) return { text, omitted: '' }
  const [whole, lines, chars] = marker
  // The part about lines is optional. When it is missing `Number` gives NaN, which is falsy like
  // 0, and the wording with characters alone is used.
  const omitted = Number(lines)
    ? translate('desktop.toolResults.items.omittedLines', { lines, chars })
    : translate('desktop.toolResults.items.omittedChars', { chars })
  return { text: text.slice(whole.length).trim(), omitted }
}

function screenshotSource(record: JsonObject): string {
  const parts = listOrEmpty(record.content).filter(isJsonObject)
  const pictures = parts.filter(({ type }) => type === 'image_url').map(({ image_url }) => image_url)
  // A picture part may hold its address directly or in an object under `url`; both forms are
  // brought to one list.
  const addresses = pictures.map((picture) => (isJsonObject(picture) ? picture.url : picture))
  return wordsIn(record, 'screenshot', 'screenshot_url', 'image_url') || firstTrimmedText(...addresses)
}

function computerResultText(record: JsonObject): string {
  const parts = listOrEmpty(record.content).filter(isJsonObject)
  const texts = parts.filter(({ type }) => type === 'text').map(({ text }) => firstRawText(text))
  // A summary made for reading comes first, then the text parts with a blank line between them,
  // then the single fields.
  return (
    rawTextIn(record, 'text_summary') ||
    texts.filter(Boolean).join('\n\n') ||
    rawTextIn(record, 'summary', 'output', 'observation', 'result_text', 'text')
  )
}

function elementCountText(record: JsonObject): string {
  const shown = Array.isArray(record.elements) ? record.elements.length : undefined
  const total = amountIn(record, 'total_elements')
  // 30 listed elements out of 120 give "30/120". If the two counts agree or one is missing, a
  // single number is shown.
  return shown !== undefined && total !== undefined && shown !== total
    ? `${shown}/${total}`
    : scalarText(total ?? shown)
}
