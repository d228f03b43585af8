import type { ArtifactOutput, ChatStreamItem, LedgerMessage, NoteArtifactPresentation } from './ledger-message.ts'
import type { LedgerProjectionChange } from './projection-types.ts'

/** The projection's own lists contradict each other. Only a new one helps. */
export class ProjectionIndexError extends Error {
  override readonly name = 'ProjectionIndexError'
  readonly retryable = false

  constructor() {
    super('Runtime projection index no longer addresses a value')
  }
}

export function messageAt(messages: readonly LedgerMessage[], index: number): LedgerMessage {
  const message = Number.isSafeInteger(index) && index >= 0 ? messages[index] : undefined
  if (!message) throw new ProjectionIndexError()
  return message
}

/** Tells that this message has changed, or nothing when there is none. */
export function changeAt(
  messageIndex: number | undefined,
  artifactPresentation?: NoteArtifactPresentation,
): LedgerProjectionChange {
  return { ...(messageIndex !== undefined && { messageIndex }), ...(artifactPresentation && { artifactPresentation }) }
}

/** An output that becomes a part of a message, and where that part stands. */
export interface OutputPlace {
  outputId: string
  order: number
  occurredAt: string
}

export function addStreamItem(message: LedgerMessage, item: ChatStreamItem): void {
  message.streamItems ??= []
  message.streamItems.push(item)
}

export function appendOutputText(message: LedgerMessage, output: OutputPlace, text: string): void {
  const item = outputItem(message, 'text', output)
  item.content = (item.content ?? '') + text
}

export function appendOutputReasoning(
  message: LedgerMessage,
  output: OutputPlace,
  text: string,
  isFinished: boolean,
): void {
  const item = outputItem(message, 'reasoning', output)
  item.reasoning = (item.reasoning ?? '') + text
  item.finished = isFinished
}

/** Nothing more comes of a thought. */
export function finishOutputReasoning(message: LedgerMessage, outputId: string): void {
  const item = findOutputItem(message, 'reasoning', outputId)
  if (item) item.finished = true
}

/** The part that an output has become: there is one for each output and type. */
export function outputItem(
  message: LedgerMessage,
  type: 'text' | 'reasoning' | 'tool_call',
  { outputId, order, occurredAt }: OutputPlace,
): ChatStreamItem {
  const known = findOutputItem(message, type, outputId)
  if (known) return known
  const item: ChatStreamItem = { type, timestamp: occurredAt, order, segmentId: outputId }
  addStreamItem(message, item)
  return item
}

/** Behind everything that isn't newer. Places in the ledger are whole numbers, so nothing else has this one. */
export function orderBehind({ streamItems = [] }: LedgerMessage, time: string): number {
  const at = Date.parse(time)
  const older = streamItems.filter(({ timestamp }) => Date.parse(timestamp) <= at)
  return older.reduce((last, { order }) => Math.max(last, Math.floor(order)), 0) + 0.5
}

/** Puts the output last among what the message has produced. */
export function placeArtifactOutput(message: LedgerMessage, output: ArtifactOutput): void {
  const others = message.artifacts?.filter(({ output_id }) => output_id !== output.output_id) ?? []
  message.artifacts = [...others, output]
}

function findOutputItem({ streamItems }: LedgerMessage, type: string, outputId: string): ChatStreamItem | undefined {
  return streamItems?.findLast((item) => item.segmentId === outputId && item.type === type)
}
