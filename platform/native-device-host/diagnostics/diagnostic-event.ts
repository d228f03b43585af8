/**
 * One thing that happened, told in machine words and numbers. The recorder writes these members only and drops free
 * text, so neither message texts nor secrets can reach the log.
 */
export interface DiagnosticEvent extends DiagnosticContext, Partial<DiagnosticErrorFields> {
  event: string
  stage: string
  phase: 'started' | 'ready' | 'slow' | 'failed'
  source?: string
  elapsedMs?: number
  httpStatus?: number
  reason?: string
  requestId?: string | null
}

/** What everything recorded while an operation runs has in common. */
export interface DiagnosticContext {
  scope?: string
  accountId?: string | null
  traceId?: string | null
  invocationId?: string | null
  commandId?: string | null
}

export interface DiagnosticErrorFields {
  errorName: string
  code: string | null
  runtimeCode: string | null
  retryable: boolean
  correlationId: string | null
  /** File and line that raised the error, without the folder. */
  origin: string | null
}

/** Never throws. */
export type RecordDiagnostic = (event: DiagnosticEvent) => void
