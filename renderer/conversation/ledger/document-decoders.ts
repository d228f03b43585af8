/*
 * Turns two kinds of loosely typed wire data into the values that the ledger's messages use.
 * Compaction outcomes go through two tables: the ending of the wire's name gives an outcome, and
 * that outcome gives the status to display. The header decoder takes the streamed output of a tool
 * apart into checked metadata and the text behind it. The two treat strange input differently: an
 * unknown outcome throws, while an output without a valid header gives undefined.
 */
import { isJsonObject } from '@quillstead/types/json-object'
import type { ContextCompactionStatus } from '@quillstead/types/projection'
import { parseJson, textOrEmpty } from '@quillstead/types/untested-values'
import type { ContextCompactionData } from './ledger-message.ts'
import { enumWordOf } from './wire-readers.ts'

/** How the attempt to sum up older context has ended. */
export function decodeCompactionOutcome(outcome: unknown): CompactionOutcome {
  const name = enumWordOf(outcome)
  // Endings must stay distinct from each other: "_STOPPED" alone would fit both a failed and an
  // indeterminate outcome.
  const known = COMPACTION_OUTCOMES.find(([ending]) => name.endsWith(ending))
  if (!known) throw new Error('ContextCompactionResolved has an unknown outcome')
  return known[1]
}

export type CompactionOutcome = Exclude<ContextCompactionStatus, 'running' | 'interrupted'>

export function compactionItemStatus(outcome: ContextCompactionStatus): ContextCompactionData['status'] {
  return COMPACTION_STATES[outcome]
}

const COMPACTION_OUTCOMES: readonly [string, CompactionOutcome][] = [
  ['_RETRY_SCHEDULED', 'retry_scheduled'],
  ['_SUCCEEDED', 'succeeded'],
  ['_FAILED_CONTINUED_UNCOMPRESSED', 'failed_continued'],
  ['_FAILED_STOPPED', 'failed_stopped'],
  ['_INDETERMINATE_STOPPED', 'indeterminate'],
]

/**
 * Several outcomes share one display status, so the outcome can't be recovered from it.
 */
const COMPACTION_STATES = {
  running: 'streaming',
  succeeded: 'completed',
  failed_continued: 'skipped',
  retry_scheduled: 'interrupted',
  interrupted: 'interrupted',
  failed_stopped: 'error',
  indeterminate: 'error',
} as const

export interface NotePreviewHeader {
  artifactId: string
  toolInvocationId: string
  modelInvocationId: string
  operation: NoteOperation
  title?: string
}

export type NoteOperation = 'create' | 'append' | 'replace' | 'patch'

/** A note that a tool streams: one line of JSON says which, the text follows. Other outputs of tools give nothing. */
export function decodeNotePreviewHeader(
  outputId: string,
  text: string,
): { metadata: NotePreviewHeader; content: string } | undefined {
  // Without a line break the header may still be incomplete, so nothing is decoded yet.
  const end = text.indexOf('\n')
  const header = end === -1 ? undefined : parseJson(text.slice(0, end))
  if (!isJsonObject(header)) return undefined
  const operations = NOTE_OPERATIONS.get(textOrEmpty(header.schema))
  // The schema limits the operations: "patch" under "tavel.note-preview.v1" finds nothing, and the
  // whole header is refused.
  const operation = operations?.find((known) => known === header.operation)
  const artifactId = textOrEmpty(header.artifact_id)
  const toolInvocationId = textOrEmpty(header.tool_invocation_id)
  const modelInvocationId = textOrEmpty(header.model_invocation_id)
  if (!operation || !artifactId || !modelInvocationId || !toolInvocationId || toolInvocationId !== outputId) {
    return undefined
  }
  // A blank title becomes an empty string, and spreading that leaves the key out.
  const title = textOrEmpty(header.title).trim()
  return {
    metadata: { artifactId, toolInvocationId, modelInvocationId, operation, ...(title && { title }) },
    content: text.slice(end + 1),
  }
}

const WITHOUT_PATCH: readonly NoteOperation[] = ['create', 'append', 'replace']
const NOTE_OPERATIONS = new Map<string, readonly NoteOperation[]>([
  ['quillstead.note-preview.v3', [...WITHOUT_PATCH, 'patch']],
  ['tavel.note-preview.v2', [...WITHOUT_PATCH, 'patch']],
  ['tavel.note-preview.v1', WITHOUT_PATCH],
])
