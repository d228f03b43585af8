/** What pages tell the failures of shared projects apart by. The code is all that there is to say. */
export class HostedProjectFailure extends Error {
  override readonly name = 'HostedProjectFailure'
  readonly code: string

  constructor(code: string) {
    super(code)
    this.code = code
  }
}

/** Whose client or export it is. */
export function requirePageId(value: unknown, code: string): number {
  if (typeof value === 'number' && Number.isSafeInteger(value) && value > 0) return value
  throw new HostedProjectFailure(code)
}
