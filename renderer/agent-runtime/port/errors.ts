/** Why a stream of the agent runtime ended where it can go on: `resume_cursor` says from where. */
export interface ProductStreamErrorDetails {
  schema_version: 'quillstead.product.agent.v1'
  code: 'cursor_compacted' | 'cursor_epoch_stale'
  category: string
  message: string
  retryable: boolean
  retry_after_ms?: number
  correlation_id: string
  snapshot_id: string
  resume_cursor: string
}

export class AgentRuntimeStreamError extends Error {
  override readonly name = 'AgentRuntimeStreamError'
  readonly details: ProductStreamErrorDetails

  constructor(details: ProductStreamErrorDetails) {
    super(details.message)
    this.details = details
  }
}

/** The runtime answered for somebody or something else than was asked. No retry can mend that. */
export class AgentRuntimeDataAuthorityError extends Error {
  override readonly name = 'AgentRuntimeDataAuthorityError'
}
