/** What may leave the computer in the properties of an event. */

export type TelemetryProperties = Record<string, unknown>

export interface RedactedProperties {
  properties: TelemetryProperties
  /** Whether anything was changed or left out. */
  redacted: boolean
}

export function redactProperties(properties: TelemetryProperties): RedactedProperties {
  const redaction = new Redaction()
  const kept = redaction.record(properties, 0)
  return { properties: kept, redacted: redaction.happened }
}

const MAX_PROPERTIES = 80
const MAX_ELEMENTS = 20
const MAX_KEY = 80
const MAX_TEXT = 512
/** Nothing lies as deep as this; the properties themselves lie at 0. */
const DEEPEST = 4

const SENSITIVE_KEYS = [
  'prompt',
  'message',
  'content',
  'assistant_text',
  'user_text',
  'text',
  'file_content',
  'screenshot',
  'image_data',
  'ocr_text',
  'token',
  'access_token',
  'refresh_token',
  'secret',
  'password',
  'cookie',
  'authorization',
  'request_body',
  'response_body',
  'file_path',
  'workspace_path',
  'home_path',
]
const ANY_SENSITIVE = `(${SENSITIVE_KEYS.join('|')})`
const SENSITIVE_KEY = new RegExp(`^${ANY_SENSITIVE}$|${ANY_SENSITIVE}_|_${ANY_SENSITIVE}`, 'i')

const SECRETS = [
  /\bBearer\s+[\w.~+/=-]+/gi,
  /\b(sk|key|token|secret)[-_][\w-]{8,}/gi,
  /[\w.%+-]+@[\w-]+(\.[\w-]+)+/g,
  /\/(Users|home)\/\S*/g,
  /\b[a-z]:\\Users\\\S*/gi,
  /data:[^\s,]*;base64,[\w+/=]*/gi,
]

class Redaction {
  happened = false

  record(record: object, depth: number): TelemetryProperties {
    const kept: TelemetryProperties = {}
    let count = 0
    for (const [name, value] of Object.entries(record)) {
      const key = name.trim()
      if (!key) continue
      if (count === MAX_PROPERTIES || SENSITIVE_KEY.test(key)) {
        this.happened = true
        continue
      }
      kept[key.slice(0, MAX_KEY)] = this.#value(value, depth)
      count++
    }
    return kept
  }

  #value(value: unknown, depth: number): unknown {
    if (value === null || value === undefined || typeof value === 'boolean' || Number.isFinite(value)) return value
    if (typeof value === 'string') return this.#text(value)
    if (typeof value === 'object' && depth + 1 < DEEPEST) {
      return Array.isArray(value) ? this.#list(value, depth + 1) : this.record(value, depth + 1)
    }
    this.happened = true
    if (typeof value === 'object') return '[truncated]'
    return typeof value === 'number' ? null : String(value).slice(0, MAX_TEXT)
  }

  #list(list: readonly unknown[], depth: number): unknown[] {
    if (list.length > MAX_ELEMENTS) this.happened = true
    return list.slice(0, MAX_ELEMENTS).map((element) => this.#value(element, depth))
  }

  #text(text: string): string {
    const clean = SECRETS.reduce((redacted, secret) => redacted.replace(secret, '[redacted]'), text.slice(0, MAX_TEXT))
    if (clean !== text) this.happened = true
    return clean
  }
}
