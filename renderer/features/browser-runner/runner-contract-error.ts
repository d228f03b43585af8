/** Something that page and runner haven't agreed on. */
export class BrowserRunnerContractError extends Error {
  override readonly name = 'BrowserRunnerContractError'
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

/**
 * The condition is worked out before the call. Once it returns, the compiler takes the condition
 * as true and narrows types accordingly.
 */
export function ensure(isKept: boolean, code: string, message: string): asserts isKept {
  if (!isKept) throw new BrowserRunnerContractError(code, message)
}
