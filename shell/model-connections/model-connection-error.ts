/** A refusal or failure that the page tells its user about, by the code. */
export class ModelConnectionError extends Error {
  override readonly name = 'ModelConnectionError'
  readonly code: string

  /** What the provider has said, in its own words. */
  readonly details: { reason: string } | undefined

  constructor(code: string, message: string, reason = '') {
    super(message)
    this.code = code
    this.details = reason ? { reason } : undefined
  }
}
