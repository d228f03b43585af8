/** A failure as screens show it: with a word for it, and whether a repetition can help. */
export class ConversationApplicationError extends Error {
  override readonly name = 'ConversationApplicationError'
  readonly code: ConversationErrorCode
  readonly retryable: boolean
  /** May be shown to the user. */
  readonly publicMessage?: string
  readonly diagnostics?: ConversationErrorDiagnostics

  constructor(
    code: ConversationErrorCode,
    message: string,
    { retryable = false, publicMessage, diagnostics, cause }: ConversationErrorOptions = {},
  ) {
    super(message, cause === undefined ? undefined : { cause })
    this.code = code
    this.retryable = retryable
    if (publicMessage !== undefined) this.publicMessage = publicMessage
    if (diagnostics !== undefined) this.diagnostics = diagnostics
  }
}

export type ConversationErrorCode =
  /** The agent on this device refused to begin. */
  | 'runtime_admission_rejected'
  | 'owner_rejected'
  | 'cancelled'
  | 'timeout'
  | 'not_found'
  | 'owner_unavailable'
  | 'invalid_input'
  /** The conversation is in the middle of something else. */
  | 'command_conflict'

export interface ConversationErrorOptions {
  retryable?: boolean
  publicMessage?: string
  diagnostics?: ConversationErrorDiagnostics
  cause?: unknown
}

export interface ConversationErrorDiagnostics {
  phase?: string
  ownerCode?: string
  runtimeCode?: string
  runtimeCategory?: string
  retryAfterMs?: number
  correlationId?: string
  resourceRef?: unknown
  details?: unknown
}

/** An event doesn't fit the snapshot. */
export class ConversationDomainError extends Error {
  override readonly name = 'ConversationDomainError'
  readonly code: ConversationDomainErrorCode

  constructor(code: ConversationDomainErrorCode, message: string) {
    super(message)
    this.code = code
  }
}

export type ConversationDomainErrorCode =
  | 'foreign_conversation'
  | 'invalid_sequence'
  | 'missing_entity'
  | 'invalid_reference'
  | 'invalid_transition'

export class ConversationCheckpointError extends Error {
  override readonly name = 'ConversationCheckpointError'
  /** Such as "checkpoint.conversation.runs[2].status". */
  readonly path: string

  constructor(path: string, detail: string) {
    super(`Invalid conversation checkpoint at ${path}: ${detail}`)
    this.path = path
  }
}
