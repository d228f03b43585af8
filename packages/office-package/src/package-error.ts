export class PackageError extends Error {
  override readonly name = 'PackageError'
  readonly code: 'too_large' | 'unreadable'

  constructor(code: PackageError['code'], message: string) {
    super(message)
    this.code = code
  }
}
