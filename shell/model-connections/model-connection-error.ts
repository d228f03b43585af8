/** A refusal or failure that the page tells its user about, by the code. */
export class ModelConnectionError extends Error {
  override readonly name = 'ModelConnectionError'
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}
