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

/** Whether it has the code of a failure of the agent's device, or on the way there, that passes by itself. */
export function hasTransientCode(error: unknown): boolean {
  return TRANSIENT_CODE.test(codeOf(error) ?? '')
}

const TRANSIENT_CODE = new RegExp(
  '^(AUTH_SESSION_NETWORK_UNAVAILABLE|(PRODUCT_AUTHORITY|RUNTIME)_NOT_READY|UNAVAILABLE|DEADLINE_EXCEEDED' +
    '|DEVICE_(CONTROL_PLANE|HOST|HOST_SERVICE|EXECUTION_GRANT|IDENTITY_(LOCK|VAULT|HELPER))' +
    '_(UNAVAILABLE|TIMEOUT|RESTORING))$',
)

/** The HTTP status, of the error itself or of the reply that it carries. */
export function statusOf(error: unknown): number | undefined {
  const status = memberOf(error, 'status') ?? memberOf(memberOf(error, 'response'), 'status')
  return typeof status === 'number' ? status : undefined
}

/** Whether somebody gave up on purpose. */
export function isAbortError(error: unknown): boolean {
  return memberOf(error, 'name') === 'AbortError'
}
