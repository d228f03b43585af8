/** A failure of this library. Pages branch on `code` and take a failure that isn't `retryable` as final. */
export class DeviceHostError extends Error {
  override readonly name = 'DeviceHostError'
  readonly code: string
  readonly retryable: boolean
  readonly retryAfterMs: number | null

  constructor(code: string, message: string, options: { retryable?: boolean; retryAfterMs?: number } = {}) {
    super(message)
    this.code = code
    this.retryable = options.retryable ?? false
    this.retryAfterMs = options.retryAfterMs ?? null
  }
}

export function capabilityUnavailable(capability: string): DeviceHostError {
  return new DeviceHostError('CAPABILITY_UNAVAILABLE', `${capability} is not available in this version`)
}

/** An operation that this version can't carry out. Each call rejects, so nothing is ever reported as done. */
export function unavailable(capability: string): () => Promise<never> {
  return () => Promise.reject(capabilityUnavailable(capability))
}
