/** Reads what anybody may have thrown: an error, a text, a foreign record, nothing. */

export function memberOf(value: unknown, key: string): unknown {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[key] : undefined
}

export function messageOf(error: unknown): string {
  const message = typeof error === 'string' ? error : memberOf(error, 'message')
  return typeof message === 'string' ? message.trim() : ''
}

export function codeOf(error: unknown): string | undefined {
  const code = memberOf(error, 'code')
  return typeof code === 'string' ? code : undefined
}

/** The HTTP status, of the error itself or of the reply that it carries. */
export function statusOf(error: unknown): number | undefined {
  const status = memberOf(error, 'status') ?? memberOf(memberOf(error, 'response'), 'status')
  return typeof status === 'number' ? status : undefined
}

/** Whether somebody gave up on purpose. */
export function isAbortError(error: unknown): boolean {
  return memberOf(error, 'name') === 'AbortError'
}
