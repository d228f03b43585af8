import { getLogger } from './logger.ts'

interface AppErrorOptions {
  type?: string
  severity?: string
  code?: string
  context?: Record<string, unknown>
  originalError?: unknown
  recoverable?: boolean
}

export class AppError extends Error {
  override readonly name = 'AppError'
  readonly type: string
  readonly severity: string
  readonly code: string
  readonly timestamp = Date.now()
  readonly context: Record<string, unknown> | undefined
  readonly originalError: unknown
  readonly recoverable: boolean

  constructor(message: string, options: AppErrorOptions = {}) {
    super(message)
    this.type = options.type ?? 'UNKNOWN'
    this.severity = options.severity ?? 'MEDIUM'
    this.code = options.code ?? 'UNKNOWN_ERROR'
    this.context = options.context
    this.originalError = options.originalError
    this.recoverable = options.recoverable !== false
  }

  toJSON() {
    const { name, message, type, severity, code, timestamp, context, stack, recoverable } = this
    return { name, message, type, severity, code, timestamp, context, stack, recoverable }
  }
}

const BATCH_SIZE = 10
const FLUSH_INTERVAL_MS = 10_000
/** While the endpoint fails, the first errors tell more than those that follow from them. */
const MAX_BUFFERED = 200

/** Posts errors in batches. Without an endpoint it does nothing. */
export class ErrorReporter {
  readonly #endpoint: string | undefined
  readonly #timer: ReturnType<typeof setInterval> | undefined
  #buffer: AppError[] = []
  #posting: Promise<void> | undefined

  constructor(endpoint?: string) {
    this.#endpoint = endpoint
    if (endpoint) this.#timer = setInterval(() => void this.flush(), FLUSH_INTERVAL_MS)
  }

  report(error: AppError): void {
    if (!this.#endpoint || this.#buffer.length >= MAX_BUFFERED) return
    this.#buffer.push(error)
    if (this.#buffer.length >= BATCH_SIZE) void this.flush()
  }

  /** Never rejects. Errors reported during a post wait for the next one. */
  async flush(): Promise<void> {
    if (!this.#endpoint || this.#buffer.length === 0) return
    this.#posting ??= this.#post(this.#endpoint).finally(() => (this.#posting = undefined))
    await this.#posting
  }

  dispose(): void {
    clearInterval(this.#timer)
  }

  async #post(endpoint: string): Promise<void> {
    const errors = this.#buffer
    this.#buffer = []
    // Behind the "#" may stand an invitation, which lets in whoever reads it, and the sign-in's address quotes it.
    const [url] = location.href.split(/#|%(?:25)*23/, 1)
    try {
      await fetch(endpoint, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ errors, userAgent: navigator.userAgent, url, timestamp: Date.now() }),
      })
    } catch (error) {
      getLogger('ErrorReporter').error('Failed to report errors', error)
      this.#buffer = [...errors, ...this.#buffer].slice(0, MAX_BUFFERED)
    }
  }
}
