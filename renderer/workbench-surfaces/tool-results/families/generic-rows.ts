/*
 * Gives general forms for answers that have no better one: rows of usual facts, list items and
 * printed text. The action family uses them for a fixed set of tools, and recordSummaryBlocks also
 * lets a caller put its own blocks between the facts and the message.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { trimmedText } from '@quillstead/types/untested-values'
import { toolKey } from '../presentations.ts'
import type {
  CodeBlock,
  Family,
  KeyValueRow,
  TextBlock,
  ToolResultBlock,
  ToolResultEntryItem,
} from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { entryItem } from '../values/entry-items.ts'
import { looksStructured, parseRecordText } from '../values/json.ts'
import { amountIn, rawTextIn, wordsIn } from '../values/members.ts'
import { dataRecord } from '../values/readers.ts'
import { booleanTone, commonRow, rowBlocks, rowsOf } from '../values/tones-and-rows.ts'
import { namedRow } from '../values/words.ts'

/**
 * Compared with the whole tool key. Tools that start with 'browser_' are let in by isActionTool,
 * but plain 'browser' lacks the underscore and must be listed.
 */
const ACTION_TOOLS = ['browser', 'computer_use', 'write_file', 'write', 'process', 'skill_manage']

/** What tools that act on something have done, when nothing better can be told. */
export const genericActionBlocks: Family = (call, value) => {
  const record = dataRecord(value)
  return record && isActionTool(call) ? recordSummaryBlocks(record) : null
}

/** The usual facts of an answer, what is special in it, and its message unless a block says the same. */
export function recordSummaryBlocks(record: JsonObject, blocks: readonly ToolResultBlock[] = []): ToolResultBlock[] {
  // The first of these fields with text is the message; it is kept raw, so the comparison below is
  // exact to the last space.
  const message = rawTextIn(record, 'message', 'summary', 'output', 'observation', 'result_text')
  // Only code and document blocks count as saying it. A text block with the same words doesn't
  // hold the message back.
  const isSaid = blocks.some((block) => textOf(block) === message)
  return [...rowBlocks(...genericToolRows(record)), ...blocks, ...(isSaid ? [] : printedBlocks(message))]
}

export function genericToolRows(record: JsonObject): KeyValueRow[] {
  const { status, state, success } = record
  // The value is the first of status, state and success that isn't null or undefined, but the tone
  // follows success alone.
  return rowsOf(
    commonRow('status', 'status', status ?? state ?? success, booleanTone(success)),
    commonRow('path', 'path', wordsIn(record, 'path', 'file_path', 'filename')),
    commonRow('url', 'url', wordsIn(record, 'url', 'href', 'current_url')),
    namedRow('title', record.title),
    commonRow('action', 'action', wordsIn(record, 'action', 'operation')),
    commonRow('target', 'target', wordsIn(record, 'target', 'selector', 'ref', 'element')),
    commonRow('app', 'app', record.app),
    commonRow('count', 'total', amountIn(record, 'count', 'total', 'length')),
  )
}

/** A member of a list as far as it can be told. */
export function genericEntryItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const record = parseRecordText(element)
  if (!record) {
    // Plain text has no id, so its place makes the key: the third element gets 'entry-2'. Blank
    // text is dropped.
    const text = trimmedText(element)
    return text ? { key: `entry-${index}`, title: text } : undefined
  }
  const title = wordsIn(record, 'title', 'name', 'label', 'id', 'path', 'url', 'href')
  const body = wordsIn(record, 'description', 'summary', 'snippet', 'content', 'text', 'message')
  if (!title && !body) return undefined
  // Without a title the body moves up and isn't repeated below: { text: 'a' } at place 0 becomes
  // the title 'a' with an empty body and the key 'entry-0'.
  return entryItem({
    key: wordsIn(record, 'id', 'key', 'path', 'url', 'href') || title || `entry-${index}`,
    title: title || body,
    subtitle: wordsIn(record, 'category', 'type', 'status'),
    body: title && body !== title ? body : '',
    url: wordsIn(record, 'url', 'href'),
  })
}

/** A text in the form that it seems to have. */
export function printedBlocks(text: string): Array<TextBlock | CodeBlock> {
  return text ? [{ kind: looksStructured(text) ? 'code' : 'text', text }] : []
}

function textOf(block: ToolResultBlock): string | undefined {
  // Blocks of other kinds give undefined, which never equals a message.
  if (block.kind === 'document') return block.content
  return block.kind === 'code' ? block.text : undefined
}

function isActionTool(call: ToolCallView): boolean {
  const tool = toolKey(call)
  return tool.startsWith('browser_') || ACTION_TOOLS.includes(tool)
}
