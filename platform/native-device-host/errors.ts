/** A failure of this library. Pages branch on `code` and take a failure that isn't `retryable` as final. */
export class DeviceHostError extends Error {
  override readonly name = 'DeviceHostError'
  readonly code: string
  readonly retryable: boolean
  readonly retryAfterMs: number | null

  constructor(
    code: string,
    message: string,
    options: { retryable?: boolean; retryAfterMs?: number; cause?: unknown } = {},
  ) {
    super(message, { cause: options.cause })
    this.code = code
    this.retryable = options.retryable ?? false
    this.retryAfterMs = options.retryAfterMs ?? null
  }
}

/** A failure of the agent's device that the next start may not meet. */
export function deviceUnavailable(message: string, cause?: unknown): DeviceHostError {
  return new DeviceHostError('DEVICE_HOST_UNAVAILABLE', message, { retryable: true, cause })
}

export function capabilityUnavailable(capability: string): DeviceHostError {
  return new DeviceHostError('CAPABILITY_UNAVAILABLE', `${capability} is not available in this version`)
}

/** An operation that this version can't carry out. Each call rejects, so nothing is ever reported as done. */
export function unavailable(capability: string): () => Promise<never> {
  return () => Promise.reject(capabilityUnavailable(capability))
}
