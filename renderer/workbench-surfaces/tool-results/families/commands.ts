/*
 * Shows what a command-like tool has answered as rows and code blocks. The answer is parsed,
 * unwrapped by one level and read for printed text, complaints and an exit code. Printed text that
 * is itself a structured report takes the place of the prompt view; otherwise the command line
 * stands above its output. An answer with none of the three gives null, unless the tool's name
 * looks like that of a command.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { toolWireName } from '../presentations.ts'
import type { CodeBlock, Family } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { parseRecordText } from '../values/json.ts'
import { firstNumber } from '../values/numbers.ts'
import { printedText } from '../values/printed-text.ts'
import { firstRawText, firstTrimmedText, looseScalarText } from '../values/readers.ts'
import { commonRow, rowBlocks } from '../values/tones-and-rows.ts'
import { structuredReportBlocks } from './structured.ts'

/** What a command has printed, and how it has ended. */
export const commandOutputBlocks: Family = (call, value) => {
  const isCommand = isCommandTool(call)
  const { output, stdout, text, ...answer } = innerRecord(parseRecordText(value) ?? {})
  const printed = firstRawText(output, stdout, text)
  const complained = firstRawText(answer.stderr, answer.error_output)
  const exitCode = firstNumber(answer.exit_code, answer.returncode, answer.status_code)
  if (!printed && !complained && exitCode === undefined) {
    if (!isCommand) return null
    if (!isJsonObject(value)) return codeBlocks(looseScalarText(value))
  }

  // Zero is falsy, so a successful exit gets no row and any other code gets an error row. The row
  // is built first because the report below takes it in too.
  const exitRow = exitCode ? commonRow('exit_code', 'exitCode', exitCode, 'error') : undefined
  const report = structuredReportBlocks(printed, exitRow)
  if (report.length > 0) return [...report, ...codeBlocks(complained)]
  const command = firstTrimmedText(call.arguments?.command, call.arguments?.cmd)
  const purpose = command && firstTrimmedText(call.arguments?.description)
  const purposeRow = purpose ? commonRow('description', 'purpose', purpose) : undefined
  return [...rowBlocks(purposeRow, exitRow), ...promptBlocks(command, printed), ...codeBlocks(complained)]
}

/** Tools for texts and dates count too: "update" holds "date". */
function isCommandTool(call: ToolCallView): boolean {
  return /terminal|command|shell|exec|date/.test(toolWireName(call).toLowerCase())
}

function innerRecord(record: JsonObject): JsonObject {
  // `result` goes before `data`, and a member that isn't an object is passed over. Just one level
  // is opened.
  return [record.result, record.data].find(isJsonObject) ?? record
}

/** A command as if it had been typed, with what it has printed below. */
function promptBlocks(command: string, printed: string): CodeBlock[] {
  if (!command) return codeBlocks(printed)
  const prompt = printedText(`$ ${command}`)
  // The length is taken after `printedText`, so it fits the text in the block: "ls" becomes "$
  // ls", and 4 marks where the output's line break begins.
  return codeBlocks(prompt, printed).map((block) => ({ ...block, commandLength: prompt.length }))
}

/** Without colours and the like, which only terminals understand. */
function codeBlocks(...parts: string[]): CodeBlock[] {
  const text = printedText(parts.filter(Boolean).join('\n')).trimEnd()
  return text ? [{ kind: 'code', text }] : []
}
