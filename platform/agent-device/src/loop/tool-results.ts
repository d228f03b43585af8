import { ApprovalDecision } from '@quillstead/agent-protocol/tool_records'
import { FOR_MODEL } from '@quillstead/types/run-reasons'
import type { RunJournal, ToolCallSheet } from '../ledger/run-journal.ts'
import type { ToolWords } from '../tool-contract/tool.ts'
import { QUESTION_KEY } from './questions.ts'

const MAX_BYTES = 96_000

/** Pages and models get no more than so much. Whatever is longest is cut, and the result says so. */
export function fitted(result: object): object {
  let fields = Object.entries(result)
  const sizeOf = (value: unknown): number => Buffer.byteLength(JSON.stringify(value) ?? '')
  const isTooLong = (): boolean => sizeOf(Object.fromEntries(fields)) > MAX_BYTES
  if (!isTooLong()) return result
  while (isTooLong()) {
    const longest = fields.reduce((one, other) => (sizeOf(other[1]) > sizeOf(one[1]) ? other : one))
    fields = fields.map((field) => (field === longest ? [field[0], halfOf(field[1])] : field))
  }
  return { ...Object.fromEntries(fields), result_truncated: true }
}

function halfOf(value: unknown): unknown {
  if (Array.isArray(value)) return value.slice(0, value.length / 2)
  return typeof value === 'string' ? value.slice(0, value.length / 2).toWellFormed() : undefined
}

/** What a call came to, in words for the model. */
export function tellResult(journal: RunJournal, tool: ToolWords | undefined, call: ToolCallSheet | undefined): string {
  const result = call?.result && parseObject(journal.load(call.result))
  switch (call?.status) {
    case 'completed':
      return (result && (tool?.tell(result) ?? JSON.stringify(result))) || 'Done.'
    case 'failed':
      return `Failed: ${failureIn(result)}`
    default:
      if (call?.toolKey === QUESTION_KEY)
        return 'The user has left this question unanswered. Ask it again only if you have to.'
      if (call?.hasBegun) return 'This was cut off, and nobody knows how far it came. Look before you repeat it.'
      return call?.answer === ApprovalDecision.DENY
        ? 'The user refuses this. Don’t try to reach the same in another way: ask how to go on.'
        : 'This was called off before it began.'
  }
}

function failureIn(result: { error?: unknown; [FOR_MODEL]?: unknown } | undefined): string {
  return String(result?.[FOR_MODEL] ?? result?.error ?? 'for an unknown reason')
}

export function parseObject(document: Uint8Array): object {
  return JSON.parse(Buffer.from(document).toString()) as object
}
