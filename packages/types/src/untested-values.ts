// Reads values of which nobody knows yet what they are. Whatever doesn't fit counts as empty.

export function textOrEmpty(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

export function trimmedText(value: unknown): string {
  return textOrEmpty(value).trim()
}

/** Nothing for a blank text. */
export function filledText(value: unknown): string | undefined {
  return trimmedText(value) || undefined
}

/** A number is written out. */
export function textOrNumber(value: unknown): string {
  return typeof value === 'number' ? String(value) : textOrEmpty(value)
}

export function listOrEmpty(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : []
}

/** Nothing when the text is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** A whole number from 0 on. */
export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0
}

/** Undefined where there is no such member, or reading it fails: a thrown value may be anything. */
export function readMember(value: unknown, key: string): unknown {
  try {
    return typeof value === 'object' && value !== null ? Reflect.get(value, key) : undefined
  } catch {
    return undefined
  }
}
