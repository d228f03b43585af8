/*
 * Shows file reads and writes for four tool names and answers null for other tools. Each path
 * starts with the most telling form, a report or file lines for a read and a table of facts for a
 * write, and falls back to the generic action blocks when that form has nothing to show.
 */
import { toolKey } from '../presentations.ts'
import type { Family, ToolResultBlock } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { amountIn, presentIn, rawTextIn, wordsIn } from '../values/members.ts'
import { dataRecord, firstRawText, recordOrEmpty } from '../values/readers.ts'
import { booleanTone, checkTone, commonRow, rowBlocks } from '../values/tones-and-rows.ts'
import { genericActionBlocks } from './generic-rows.ts'
import { readResultReportBlocks } from './structured.ts'
import { numberedLines } from './workspace-files.ts'

/** A file that was read or written, by a tool that doesn't answer as ours do. */
export const fileToolBlocks: Family = (call, value) => {
  switch (toolKey(call)) {
    case 'read_file':
    case 'read':
      return readBlocks(call, value)
    case 'write_file':
    case 'write': {
      const blocks = writeBlocks(call, value)
      // An answer that isn't a record, or has none of the known facts, gives no rows, and only
      // then do the generic blocks take over.
      return blocks.length > 0 ? blocks : genericActionBlocks(call, value)
    }
    default:
      return null
  }
}

function readBlocks(call: ToolCallView, value: unknown): ToolResultBlock[] | null {
  const report = readResultReportBlocks(call, value)
  if (report.length > 0) return report
  const record = dataRecord(value)
  // Without a record the value may itself be the text, so it is read directly.
  const text = record ? rawTextIn(record, 'content', 'text', 'file_content', 'output') : firstRawText(value)
  if (!text) return genericActionBlocks(call, value)
  // Both amounts may be undefined; numberedLines then goes by the numbers that stand in the text,
  // or counts by itself.
  const lines = numberedLines(text, amountIn(record ?? {}, 'line_start'), amountIn(record ?? {}, 'total_lines'))
  const path = pathOf(call, record)
  return [{ kind: 'fileContent', titleKey: 'fileContent', ...(path && { path }), lines }]
}

function writeBlocks(call: ToolCallView, value: unknown): ToolResultBlock[] {
  const record = dataRecord(value)
  if (!record) return []
  const { status, success } = record
  const lint = recordOrEmpty(record.lint)
  return rowBlocks(
    commonRow('path', 'path', pathOf(call, record)),
    commonRow('bytes_written', 'bytesWritten', amountIn(record, 'bytes_written', 'bytes')),
    commonRow('dirs_created', 'dirsCreated', presentIn(record, 'dirs_created')),
    commonRow('lint_status', 'lint', lint.status, checkTone(wordsIn(lint, 'status'))),
    commonRow('lint_message', 'message', lint.message),
    commonRow('status', 'status', status ?? success, booleanTone(success)),
  )
}

/**
 * A path in the answer wins over the one asked for, and 'filename' is accepted from the answer
 * only.
 */
function pathOf({ arguments: args = {} }: ToolCallView, record = {}): string {
  return wordsIn(record, 'path', 'file_path', 'filename') || wordsIn(args, 'path', 'file_path')
}
