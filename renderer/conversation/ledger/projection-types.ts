/** What the parts of the ledger's projection share. Texts that have no value are absent. */
import type { RuntimeFailureDisplay } from '@quillstead/agent-runtime-product-client/page'
import type { JsonObject } from '@quillstead/types/json-object'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { ContentRef } from '@quillstead/types/product-record'
import type { AttachmentRef, ProductProjection } from '@quillstead/types/projection'
import type { ProjectedActivity as StoredActivity, ProjectedRun } from '@quillstead/types/run-records'
import type { ChatMessageStatus } from '../../agent-runtime/messages/chat-message.ts'
import type { MessageExtras } from '../domain/message-extras.ts'
import type { ChatArtifactEntry, LedgerMessage, NoteArtifactPresentation, ProjectedToolCall } from './ledger-message.ts'

export type { ProjectedRun }

/** What applying one record has changed. Nothing in it: nothing visible. */
export interface LedgerProjectionChange {
  messageIndex?: number
  /** Messages have been taken away, the first of them here. */
  messagesChangedFrom?: number
  runActive?: boolean
  /** The run that has ended. */
  terminalRunId?: string
  /** The agent has said something. */
  responseText?: true
  /** The agent has called a tool. */
  responseAction?: true
  /** Nothing was changed: only a new reading of the conversation shows what it is now. */
  projectionResetRequired?: true
  /** A note to show beside the conversation. */
  artifactPresentation?: NoteArtifactPresentation
}

/** How far an output has come. Its pieces arrive without a gap, or not at all. */
export interface OutputFrameState {
  nextFrameIndex: bigint
  nextByteOffset: bigint
  final: boolean
}

export type EventData = JsonObject

export interface ProjectedActivity extends StoredActivity {
  delegation_origin?: DelegationOrigin
}

export type DelegationOrigin = NonNullable<StoredActivity['delegation_origin']> & {
  /** The text behind `objective_ref`. */
  objective?: string
}

export type CoordinationOrigin = NonNullable<StoredActivity['coordination_origin']>

/** Where an artifact stands: in which message, and its entry there. */
export interface ArtifactPlace {
  messageIndex: number
  entry: ChatArtifactEntry
}

export type ProjectionConnectivity = 'closed' | 'opening' | 'live' | 'offline' | 'recovering' | 'failed'

/** A projector, as those see it who keep it current. */
export interface DurableProjector {
  readonly activeRunIds: Set<string>
  readonly runs: ReadonlyMap<string, ProjectedRun>
  installSnapshot(snapshot: ProductProjection, signal: AbortSignal): Promise<void>
  apply(record: ProductLedgerRecord, signal: AbortSignal): Promise<LedgerProjectionChange>
  /** Reads what these records refer to before they are applied. The function that comes back ends it. */
  readAhead?(records: readonly ProductLedgerRecord[], signal: AbortSignal): () => void
  /** Adds older messages, unless the history has changed by then. */
  mergeHistoricalSnapshot?(
    snapshot: ProductProjection,
    signal: AbortSignal,
    isCurrent?: () => boolean,
  ): Promise<HistoryMerge>
}

export type HistoryMerge = 'merged' | 'nothing_new' | 'superseded'

/** What the projector holds. All parts of the projection share these lists and maps, and change them in place. */
export interface LedgerProjectionState {
  readonly messages: LedgerMessage[]
  readonly activities: Map<string, ProjectedActivity>
  /** Runs are replaced, never changed in place. */
  readonly runs: Map<string, ProjectedRun>
  readonly activeRunIds: Set<string>
  readonly outputStates: Map<string, OutputFrameState>
  readonly invocationToolCalls: Map<string, ProjectedToolCall>
  readonly invocationRunIds: Map<string, string>
  readonly invocationReconciliationRefs: Map<string, string>
  readonly artifactMessages: Map<string, ArtifactPlace>
}

/** The projector, as those see it who apply single records to it. */
export interface LedgerProjectionHost extends LedgerProjectionState {
  readonly contentReader: ContentReading
  readonly interactions: InteractionProjection
  readonly contextCompactions: ContextCompactionProjection
  readonly notePreviews: NotePreviewProjection

  /** Evaluations are the runtime's own business: nothing of them shows. */
  isPrivateModelRun(runId: string | undefined): boolean
  ensureAssistantMessage: EnsureAssistantMessage
  upsertUserMessage(update: UserMessageUpdate): number
  /** Of a notice, or of what came from elsewhere. */
  ensureSystemMessage(id: string, occurredAt: string): number
  runMessageIndex(runId: string | undefined): number | undefined
  removeRetractedTurn(messageId: string, runId: string | undefined): LedgerProjectionChange
  projectCoordinationOrigin(
    record: ProductLedgerRecord,
    data: EventData,
    signal: AbortSignal,
  ): Promise<number | undefined>
  projectDelegationOrigin(record: ProductLedgerRecord, data: EventData, signal: AbortSignal): Promise<void>
  startActivity(record: ProductLedgerRecord, data: EventData): void
  finishActivity(record: ProductLedgerRecord, status: 'completed' | 'failed' | 'cancelled'): void
  admitRun(record: ProductLedgerRecord, data: EventData): void
  updateRun(runId: string, fields: Partial<ProjectedRun>): void
  finishRun(
    record: ProductLedgerRecord,
    messageStatus: ChatMessageStatus,
    failure?: RuntimeFailureDisplay,
  ): LedgerProjectionChange
}

/** Answers the index of the agent's message with that identifier or of that run, which it makes when there is none. */
export type EnsureAssistantMessage = (
  messageId: string | undefined,
  runId: string | undefined,
  occurredAt: string,
) => number

export interface UserMessageUpdate {
  messageId: string
  text: string
  attachmentRefs: AttachmentRef[]
  record: ProductLedgerRecord
  channelProvider?: string
  channelSender?: string
  extras: ChangedExtras
}

/** What is absent stays as it was, and null takes it away. */
export type ChangedExtras = { [Name in keyof MessageExtras]?: MessageExtras[Name] | null }

export interface ContentReading {
  /** Reads nothing when the known text is the very content. */
  readTextContent(reference: ContentRef, signal: AbortSignal, knownText?: string): Promise<string>
  readJsonContent(reference: ContentRef, signal: AbortSignal): Promise<unknown>
}

/** These two answer the index of the message that they have changed. */
export interface InteractionProjection {
  request(record: ProductLedgerRecord, data: EventData, signal: AbortSignal): Promise<number | undefined>
  close(
    data: EventData,
    status: 'submitted' | 'timeout' | 'cancelled',
    signal: AbortSignal,
  ): Promise<number | undefined>
}

export interface ContextCompactionProjection {
  start(record: ProductLedgerRecord, data: EventData): number | undefined
  noteFailure(data: EventData): number | undefined
  resolve(record: ProductLedgerRecord, data: EventData): number | undefined
  finishRun(runId: string, time: string): void
}

/** Shows notes while a tool writes them. Clearing restores the note as it was before, unless told otherwise. */
export interface NotePreviewProjection {
  /** Answers nothing when the output isn't a note's. */
  consume(frame: NotePreviewFrame): (ArtifactPlace & { content: string }) | undefined
  contentForArtifact(artifactId: string): string | undefined
  artifactIdForInvocation(invocationId: string): string | undefined
  /** The runtime has told of the artifact: what it is now is what clearing restores. */
  adoptArtifact(artifactId: string): void
  clearArtifact(artifactId: string, restore?: boolean): void
  clearInvocation(invocationId: string, restore?: boolean): void
  clearRun(runId: string, restore?: boolean): void
  /** Keeps what a failed call has shown for its next attempt. False when there is nothing. */
  retainInvocation(invocationId: string): boolean
}

export interface NotePreviewFrame {
  outputId: string
  text: string
  runId: string | undefined
  occurredAt: string
  isFinal: boolean
}
