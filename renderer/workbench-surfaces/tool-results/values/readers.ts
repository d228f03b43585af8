import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { textOrEmpty, trimmedText } from '@quillstead/types/untested-values'
import { parseRecordText } from './json.ts'

// What tools answer is read leniently: whatever isn't as expected counts as missing.

/** A text trimmed, a number or a boolean in words; anything else is empty. */
export function scalarText(value: unknown): string {
  return typeof value === 'number' && !Number.isFinite(value) ? '' : looseScalarText(value)
}

/** The same, where "NaN" and "Infinity" are said as they are. */
export function looseScalarText(value: unknown): string {
  if (typeof value === 'string') return value.trim()
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : ''
}

/** The first that says something as `scalarText` does. */
export function firstScalarText(...candidates: unknown[]): string {
  return firstOf(candidates, scalarText)
}

/** The first text that isn't blank, trimmed. Numbers and booleans don't count. */
export function firstTrimmedText(...candidates: unknown[]): string {
  return firstOf(candidates, trimmedText)
}

/** The first text that isn't blank, as it stands. */
export function firstRawText(...candidates: unknown[]): string {
  return firstOf(candidates, (value) => (trimmedText(value) ? textOrEmpty(value) : ''))
}

/** The first that says something, where 0 and false say nothing. */
export function firstStringText(...candidates: unknown[]): string {
  return firstOf(candidates, (value) => (value ? looseScalarText(value) : ''))
}

/** The object, also when it comes as JSON; else an empty one. */
export function recordOrEmpty(value: unknown): JsonObject {
  return parseRecordText(value) ?? {}
}

/** The object under `data` when there is one, else the object itself. */
export function dataRecord(value: unknown): JsonObject | undefined {
  const record = parseRecordText(value)
  return isJsonObject(record?.data) ? record.data : record
}

export function listOrNothing(value: unknown): readonly unknown[] | undefined {
  return Array.isArray(value) ? value : undefined
}

export function firstList(...candidates: unknown[]): readonly unknown[] | undefined {
  return candidates.map(listOrNothing).find((list) => list !== undefined)
}

/** The list itself, or the first one under these keys. */
export function listIn(value: unknown, keys: readonly string[]): readonly unknown[] {
  const record = parseRecordText(value)
  const inner = dataRecord(record)
  return firstList(value, record?.data, ...keys.map((key) => inner?.[key])) ?? []
}

function firstOf(candidates: unknown[], read: (value: unknown) => string): string {
  for (const candidate of candidates) {
    const text = read(candidate)
    if (text) return text
  }
  return ''
}
