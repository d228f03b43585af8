import type { ConversationActivity, JsonValue } from './snapshot.ts'

/** What the producer of an activity or of a tool call wrote down, the same thing under one key or another. */
export type Metadata = ConversationActivity['metadata']

/** The first of the keys whose value says something. What counts as a text is for the reader to tell. */
export function firstMetadataText(
  metadata: Metadata | undefined,
  keys: readonly string[],
  toText: (value: JsonValue | undefined) => string = textOnly,
): string {
  for (const key of keys) {
    const text = toText(metadata?.[key]).trim()
    if (text) return text
  }
  return ''
}

/** Numbers may come as texts. */
export function firstMetadataNumber(metadata: Metadata | undefined, keys: readonly string[]): number | undefined {
  return keys.map((key) => toNumber(metadata?.[key])).find((number) => number !== undefined)
}

/** Progress comes as a fraction or as a percentage. */
export function asPercentage(progress: number): number {
  return Math.min(100, Math.max(0, progress <= 1 ? progress * 100 : progress))
}

function textOnly(value: JsonValue | undefined): string {
  return typeof value === 'string' ? value : ''
}

function toNumber(value: JsonValue | undefined): number | undefined {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined
}
