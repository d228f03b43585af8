export class ApiError extends Error {
  override readonly name = 'ApiError'
  /** Of the reply; 0 when there was none, or none that could be read. */
  readonly status: number
  /** The body of a refusal, else the error behind it. */
  readonly data: unknown
  /** "NETWORK_UNAVAILABLE" when the service couldn't be reached. */
  readonly code: string | undefined

  constructor(message: string, status = 0, data?: unknown, code?: string) {
    super(message)
    this.status = status
    this.data = data
    this.code = code
  }
}

const DEEPEST = 3

/** The first text that the body of a refusal offers for the user. */
export function responseErrorMessage(body: unknown, fallback: string): string {
  return findMessage(body, 0) ?? fallback
}

function findMessage(body: unknown, depth: number): string | undefined {
  if (typeof body === 'string') return body.trim() || undefined
  if (typeof body !== 'object' || body === null || depth > DEEPEST) return undefined
  const { message, error, detail }: { message?: unknown; error?: unknown; detail?: unknown } = body
  return findMessage(message, depth + 1) ?? findMessage(error, depth + 1) ?? findMessage(detail, depth + 1)
}
