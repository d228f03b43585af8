/** The RPC client of one device process generation. Requests and answers are plain objects in protocol form. */
export type RuntimeServiceClient = Record<UnaryOperation, UnaryCall> &
  Record<StreamOperation, StreamCall> & {
    putContent(chunks: AsyncIterable<object>, options?: { idempotencyKey?: string }): Promise<object>
  }

export type UnaryCall = (
  request: object,
  options?: { idempotencyKey?: string; signal?: AbortSignal; deadlineMs?: number },
) => Promise<object>

export type StreamCall = (
  request: object,
  options: { signal: AbortSignal; onConnected?: () => void },
) => AsyncIterable<object>

/** Marks a message that may be shown. `runtimeCode` repeats `code`: pages tell refusals apart by it. */
export class RuntimeServiceClientError extends Error {
  override readonly name = 'RuntimeServiceClientError'
  readonly code: string
  readonly runtimeCode: string
  readonly runtimeCategory: string | null
  readonly retryable: boolean
  readonly retryAfterMs: number | null
  readonly correlationId: string | null
  readonly details: unknown

  constructor(
    code: string,
    message: string,
    more: {
      category?: string
      retryable?: boolean
      retryAfterMs?: number
      correlationId?: string
      details?: unknown
    } = {},
  ) {
    super(message)
    this.code = code
    this.runtimeCode = code
    this.runtimeCategory = more.category ?? null
    this.retryable = more.retryable ?? false
    this.retryAfterMs = more.retryAfterMs ?? null
    this.correlationId = more.correlationId ?? null
    this.details = more.details ?? null
  }
}

/** What every client offers; the product API refuses to start on one that lacks any of these. */
type UnaryOperation =
  | 'createConversation'
  | 'recoverConversationCreation'
  | 'getConversation'
  | 'listConversations'
  | 'archiveConversation'
  | 'setConversationTitle'
  | 'getConversationProjection'
  | 'listConversationRecords'
  | 'submitMessage'
  | 'editAndResubmitMessage'
  | 'retractMessage'
  | 'forkConversationContext'
  | 'activateConversationContextBranch'
  | 'cancelRun'
  | 'resumeRun'
  | 'retryRun'
  | 'enqueueRunControl'
  | 'respondInteraction'
  | 'getInteraction'
  | 'getArtifact'
  | 'listConversationArtifacts'
  | 'listCoordinationProjects'
  | 'listResourceChildren'
  | 'mutateResourceNode'
  | 'createResourceFile'
  | 'commitResourceChangeSet'
  | 'beginFileEdit'
  | 'resumeFileEdit'
  | 'applyFileEdits'
  | 'finalizeFileEdit'
  | 'abortFileEdit'

type StreamOperation = 'subscribeConversationRecords' | 'subscribeConversationCatalog' | 'readContent'
