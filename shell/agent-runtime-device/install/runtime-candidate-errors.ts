/** A packaged program or its description breaks the contract between the package and the shell. */
export class RuntimeCandidateContractError extends Error {
  override readonly name = 'RuntimeCandidateContractError'
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

/** The same, found in a folder. */
export class RuntimeCandidateError extends Error {
  override readonly name = 'RuntimeCandidateError'
  readonly code: string

  constructor(code: string, message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}
