export interface ErrorSummary {
  code: string
  message: string
  stack: string
}

/** What log records of the quit sequence tell of a failure. */
export function summarizeError(error: unknown): ErrorSummary {
  if (!(error instanceof Error)) return { code: '', message: String(error), stack: '' }
  return {
    code: 'code' in error ? String(error.code ?? '') : '',
    message: error.message,
    stack: error.stack ?? '',
  }
}
