/** What the parts of the ledger's projection share. Texts that have no value are absent; numbers are decimal texts. */
import type { OutputChannel, ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ContentAuthority } from '@quillstead/types/product-requests'
import type { ProjectTaskTarget } from '@quillstead/types/project-task-target'
import type { AttachmentRef } from '@quillstead/types/projection'
import type { ProjectedActivity, ProjectedRun, RunFailure } from '@quillstead/types/run-records'
import type {
  ChatMessage,
  ChatMessageStatus,
  ChatToolCall,
  StreamItem,
} from '../../agent-runtime/messages/chat-message.ts'
import type { AgentRuntimeProductPort } from '../../agent-runtime/port/product-port.ts'

export type { OutputChannel, ProjectedActivity, ProjectedRun, RunFailure }

/** What applying one record has changed. Nothing in it: nothing visible. */
export interface LedgerProjectionChange {
  messageIndex?: number
  runActive?: true
  /** The agent has said something. */
  responseText?: true
  /** The agent has called a tool. */
  responseAction?: true
  /** Only a new reading of the conversation shows what it is now. */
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

export type EventData = Readonly<Record<string, unknown>>

/** A question as messages of the projection hold it. */
export interface ChatInteraction {
  interaction_id: string
  interaction_type: 'approval' | 'authorize' | 'confirm' | 'single_select' | 'multi_select' | 'text_input'
  title: string
  description?: string
  approval_operation?: { tool?: string; detail: string; detail_mode: 'code' | 'text' }
  approval_session_reusable?: boolean
  options: { id: string; value: string; label: string; description?: string }[]
  timeout: number
  remaining_time: number
  allow_skip: boolean
  allow_cancel: boolean
  allow_other: boolean
  min_selections?: number
  max_selections?: number
  status: 'pending' | 'submitted' | 'timeout' | 'cancelled'
  selectedOptions: string[]
  userInput?: string
  text_input_config?: {
    placeholder?: string
    max_length: number
    min_length: number
    multiline: boolean
    rows: number
    required: boolean
  }
  context: { prompt_ref: ContentRef; response_schema?: string; expires_at?: string; runtime_owner: string }
}

/** A part of the agent's message. */
export type ChatStreamItem = StreamItem

export interface NoteArtifactPresentation {
  kind: 'note'
  phase: 'started' | 'generating' | 'committed' | 'failed' | 'reverted'
  artifactId: string
  title: string
  content?: string
  agentPreview?: { kind: 'patch'; content: string }
  category?: string
  tags?: string[]
  revision?: number
  occurredAt: string
  error?: string
}

/** A tool call of the agent runtime. The same object stands in the message's calls and in its parts. */
export interface ProjectedToolCall extends ChatToolCall {
  invocation_id: string
  output_artifact_ids: string[]
  status: 'pending' | 'executing' | 'completed' | 'failed' | 'cancelled'
  runtime_status?: 'awaiting' | 'reconciling' | 'result_unknown'
  error_code?: string
}

/** What an answer has produced, as its message holds it. */
export interface ChatArtifactEntry extends Record<string, unknown> {
  artifact_id: string
  kind: string
  title: string
  status: string
  version?: string
  content_ref?: ContentRef
  dependency_refs?: ContentRef[]
  content?: unknown
  /** Read once somebody wants to see it. */
  lazy_content_ref?: ContentRef
  source_run_id?: string
  source_invocation_id?: string
  committed_at?: string
  updated_at?: string
  failed_at?: string
  error?: string
  authoring?: NoteAuthoringState
  /** Made by a preview, before the runtime has told of the artifact. */
  preview_placeholder?: boolean
  runtime_owner: string
}

export interface NoteAuthoringState extends Record<string, unknown> {
  session_id: string
  status: 'generating' | 'ready' | 'failed' | 'cancelled' | 'recoverable'
  base_revision?: string
  segment_count: number
  character_count: number
  utf8_byte_count: number
  content: string
  last_segment_ref?: ContentRef
  revision?: string
  updated_at: string
}

export interface DelegationOrigin {
  delegation_id: string
  parent_invocation_id: string
  objective_ref?: ContentRef
  objective?: string
}

export interface CoordinationOrigin {
  mailbox_message_id: string
  source_conversation_id: string
  payload_ref?: ContentRef
  occurred_at?: string
}

export type EnsureAssistantMessage = (
  messageId: string | undefined,
  runId: string | undefined,
  occurredAt: string,
) => number

export interface UserMessageUpdate {
  messageId: string
  text: string
  attachmentRefs: readonly AttachmentRef[]
  record: ProductLedgerRecord
  channelProvider?: string
  /** Of these three, what is absent stays as it was, and null takes it away. */
  requestedSkillRefs?: readonly string[] | null
  presentationTemplate?: PresentationTemplateRef | null
  projectTaskTarget?: ProjectTaskTarget | null
}

/** What happens to messages because a run has ended. */
export interface RunEndDisplay {
  status: ChatMessageStatus
  failure?: { message: string; code?: string; terminalFailure?: RunFailure } & Record<string, unknown>
}

/** The projector, as those see it who apply single records to it. They change its lists and maps in place. */
export interface LedgerProjectionHost {
  readonly conversationId: string
  readonly client: Pick<AgentRuntimeProductPort, 'readContent'>
  readonly messages: ChatMessage[]
  readonly runs: Map<string, ProjectedRun>
  readonly activeRunIds: Set<string>
  readonly outputStates: Map<string, OutputFrameState>
  contentAuthority(): ContentAuthority | undefined
  /** Evaluations are the runtime's own business: nothing of them shows. */
  isPrivateModelRun(runId: string | undefined): boolean
  ensureAssistantMessage: EnsureAssistantMessage
  upsertUserMessage(update: UserMessageUpdate): number
  readTextContent(reference: ContentRef, signal: AbortSignal, knownText?: string): Promise<string>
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
  terminalizeOwnedNoteAuthoring(record: ProductLedgerRecord, outcome: 'failed' | 'cancelled' | 'recoverable'): void
  finishRun(record: ProductLedgerRecord, end: RunEndDisplay): LedgerProjectionChange
  runMessageIndex(runId: string | undefined): number | undefined

  requestTool: ApplyEvent
  waitTool: ApplyEvent
  continueTool: ApplyEvent
  completeTool: ApplyEvent
  failTool: ApplyEvent
  reconcileTool: ApplyEvent
  cancelTool: ApplyEvent
  createArtifact: ApplyEvent
  commitArtifactVersion: ApplyEvent
  startNoteAuthoring: ApplyEvent
  advanceNoteAuthoring: ApplyEvent
  finalizeNoteAuthoring: ApplyEvent
  failArtifact: ApplyEvent

  readonly interactions: InteractionProjection
  readonly contextCompactions: ContextCompactionProjection
  readonly notePreviews: NotePreviewProjection
}

export type ApplyEvent = (
  record: ProductLedgerRecord,
  data: EventData,
  signal: AbortSignal,
) => LedgerProjectionChange | Promise<LedgerProjectionChange>

/** These three answer the index of the message that they have changed. */
export interface InteractionProjection {
  request(record: ProductLedgerRecord, data: EventData, signal: AbortSignal): Promise<number | undefined>
  close(
    record: ProductLedgerRecord,
    data: EventData,
    status: 'submitted' | 'timeout' | 'cancelled',
    signal: AbortSignal,
  ): Promise<number | undefined>
}

export interface ContextCompactionProjection {
  start(record: ProductLedgerRecord, data: EventData): number | undefined
  noteFailure(data: EventData): number | undefined
  resolve(record: ProductLedgerRecord, data: EventData): number | undefined
}

export interface NotePreviewProjection {
  /** Answers nothing when the output isn't a note's. */
  consume(frame: NotePreviewFrame): { messageIndex: number; artifactId: string; content: string } | undefined
}

export interface NotePreviewFrame {
  outputId: string
  text: string
  runId: string | undefined
  occurredAt: string
  isFinal: boolean
}
