/** What may stand in a log, and how. */

export interface SerializedError {
  name: string
  message: string
  code?: string
  stack?: string
  cause?: SerializedError
}

const DEEPEST = 6
const MAX_CAUSE_CHAIN = 4

/** Takes secrets out of a text. */
export function redactLogText(text: string): string {
  return SECRETS.reduce((redacted, [pattern, replacement]) => redacted.replace(pattern, replacement), text)
}

/**
 * Plain data without secrets, in which every object stands once. What lies deeper than six levels is handed on
 * untouched.
 */
export function sanitizeLogValue(value: unknown): unknown {
  return sanitize(value, 0, new Set())
}

export function serializeError(error: Error, causes = 0): SerializedError {
  const { name, message, stack, cause } = error
  const { code } = error as { code?: unknown }
  return {
    name: redactLogText(String(name)),
    message: redactLogText(String(message)),
    ...(typeof code === 'string' && { code }),
    ...(stack && { stack: redactLogText(stack) }),
    ...(cause instanceof Error && causes < MAX_CAUSE_CHAIN && { cause: serializeError(cause, causes + 1) }),
  }
}

const REDACTED = '[redacted]'
const SECRET_KEY = /authorization|cookie|credential|passw(or)?d|secret|token|api[_-]?key/i
const SECRETS: [pattern: RegExp, replacement: string][] = [
  [/\b(bearer|basic)\s+[\w.~+/=-]{8,}/gi, `$1 ${REDACTED}`],
  [/\beyJ[\w-]+\.[\w-]+\.[\w-]*/g, REDACTED],
  [/\bsk-[\w-]{16,}/g, REDACTED],
  [/((?:token|password|secret|api[_-]?key)["']?\s*[=:]\s*["']?)[^\s"'&,;)}\]]+/gi, `$1${REDACTED}`],
  [/(:\/\/)[^\s/@]+@/g, `$1${REDACTED}@`],
]

function sanitize(value: unknown, depth: number, seen: Set<object>): unknown {
  if (typeof value === 'string') return redactLogText(value)
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof Error) return serializeError(value)
  if (seen.has(value)) return '[Circular]'
  if (depth === DEEPEST) return value
  seen.add(value)
  try {
    if (Array.isArray(value)) return value.map((element) => sanitize(element, depth + 1, seen))
    if (value instanceof Date) return value.toJSON()
    if (ArrayBuffer.isView(value)) return `[${value.byteLength} bytes]`
    return Object.fromEntries(
      Object.entries(value).map(([key, member]) => [
        redactLogText(key),
        typeof member === 'string' && SECRET_KEY.test(key) ? REDACTED : sanitize(member, depth + 1, seen),
      ]),
    )
  } catch {
    // A getter or a revoked proxy: whoever logs must not fail over it.
    return '[Unreadable]'
  }
}
