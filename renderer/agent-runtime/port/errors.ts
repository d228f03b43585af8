import { codeOf } from '../../shell/diagnostics/thrown-values.ts'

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

/** The agent on this device can't take product requests yet. */
export class AgentRuntimeProductVerticalUnavailableError extends Error {
  override readonly name = 'AgentRuntimeProductVerticalUnavailableError'
  readonly code = 'AGENT_RUNTIME_PRODUCT_VERTICAL_NOT_RELEASED'
  readonly blockers: readonly unknown[]
  readonly readiness: unknown

  constructor(readiness?: { readonly blockers?: unknown }) {
    super('Quillstead 本地服务尚未准备完成')
    this.blockers = Array.isArray(readiness?.blockers) ? readiness.blockers : []
    this.readiness = readiness
  }
}

export class AgentRuntimeProductOperationUnavailableError extends Error {
  override readonly name = 'AgentRuntimeProductOperationUnavailableError'
  readonly code = 'AGENT_RUNTIME_PRODUCT_OPERATION_NOT_RELEASED'
  readonly operation: string

  constructor(operation: string) {
    super(`当前版本暂不支持此操作：${operation}`)
    this.operation = operation
  }
}

/** The code of any failure; empty when it has none that is fit for logs and decisions. */
export function failureCodeOf(error: unknown): string {
  const code = codeOf(error)
  return code && /^[A-Z][A-Z0-9_]{1,95}$/.test(code) ? code : ''
}
