export class PackageError extends Error {
  override readonly name = 'PackageError'
  /** Files with a password, and those of old office programs, are no archives, but whole. */
  readonly code: 'too_large' | 'unreadable' | 'protected' | 'older_format'

  constructor(code: PackageError['code'], message: string) {
    super(message)
    this.code = code
  }
}
