/*
 * Strict readers for untyped manifest members: each gives back the checked value or throws an
 * error with a common prefix and the name of the field. Most texts go through `requireText`, then
 * a pattern or a limit. Nothing is trimmed or converted, so a value that passes comes back as it
 * was written. Objects are closed, which means that an unknown key is an error.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'

// How the manifest of an office presentation reads its members. Each names the field, and throws what is wrong with it.

export const INVALID_NATIVE_MANIFEST = 'Invalid native presentation manifest: '

export function refuseField(field: string, detail: string): never {
  throw new Error(`${INVALID_NATIVE_MANIFEST}${field} ${detail}`)
}

/** An object with all of these keys and, but for the optional ones, no others. */
export function closedObject<Key extends string, Optional extends string = never>(
  field: string,
  value: unknown,
  keys: readonly Key[],
  optional: readonly Optional[] = [],
): Record<Key, unknown> & Partial<Record<Optional, unknown>> {
  const object = requireObject(field, value)
  // Only the object's own keys count, and only their presence: a key that holds null passes here
  // and is left to the reader of its value.
  if (!keys.every((key) => Object.hasOwn(object, key))) refuseField(field, 'is missing fields')
  const known: readonly string[] = [...keys, ...optional]
  if (!Object.keys(object).every((key) => known.includes(key))) refuseField(field, 'has unknown fields')
  return object as Record<Key, unknown> & Partial<Record<Optional, unknown>>
}

function requireObject(field: string, value: unknown): JsonObject {
  return isJsonObject(value) ? value : refuseField(field, 'must be an object')
}

export function requireText(field: string, value: unknown): string {
  return typeof value === 'string' && value.isWellFormed() ? value : refuseField(field, 'must be a Unicode string')
}

/** Lengths count characters, not the units in which the language stores them. */
export function boundedText(field: string, value: unknown, maximum: number, mayBeBlank = false): string {
  const text = requireText(field, value)
  // Looks for one character that isn't white space. Empty text has none, so it counts as blank
  // too.
  const isBlank = !/\P{White_Space}/u.test(text)
  // Four emoji of two units each have length 8, but fit a maximum of 4. The cheap comparison comes
  // first, so short texts are never split.
  const isTooLong = text.length > maximum && Array.from(text).length > maximum
  return isTooLong || (isBlank && !mayBeBlank) ? refuseField(field, 'has invalid length') : text
}

export function requireIdentifier(field: string, value: unknown): string {
  return matching(field, value, /^[A-Za-z0-9][A-Za-z0-9_.:-]{0,127}$/, 'is not a canonical identifier')
}

export function requireUuid(field: string, value: unknown): string {
  // The lookahead at the start refuses the UUID that is all zeros; capitals are refused as well.
  const form = /^(?!0{8}-0{4}-0{4}-0{4}-0{12}$)[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/
  return matching(field, value, form, 'is not a canonical UUID')
}

export function requireSha256(field: string, value: unknown): string {
  return matching(field, value, /^[0-9a-f]{64}$/, 'is not a SHA-256')
}

/** Decimal digits for a number of 64 bits. */
export function requireU64(field: string, value: unknown, minimum = 0n): string {
  const text = matching(field, value, /^(0|[1-9]\d{0,19})$/, 'is not a canonical u64')
  const number = BigInt(text)
  // The pattern lets through 20 digits, which can be more than 64 bits hold. A minimum of `1n`
  // refuses '0'.
  return number >= minimum && number < 2n ** 64n ? text : refuseField(field, 'is outside u64 range')
}

export function requireList(field: string, value: unknown, minimum: number, maximum: number): readonly unknown[] {
  const isWithin = Array.isArray(value) && value.length >= minimum && value.length <= maximum
  return isWithin ? value : refuseField(field, 'has invalid coverage')
}

export function requireWord<Word extends string>(field: string, value: unknown, words: readonly Word[]): Word {
  const text = requireText(field, value)
  // Gives back the word from the list, which has the narrow type that the text lacks.
  return words.find((word) => word === text) ?? refuseField(field, 'has an unknown value')
}

export function requireContentRef(field: string, value: unknown): ContentRef {
  const reference = closedObject(field, value, ['content_id', 'byte_length', 'media_type', 'sha256'])
  // Visible ASCII without blanks, 1 to 255 characters, with a slash somewhere.
  const form = /^(?=.*\/)[\x21-\x7e]{1,255}$/
  const media_type = matching(`${field}.media_type`, reference.media_type, form, 'has an invalid media type')
  return {
    content_id: requireUuid(`${field}.content_id`, reference.content_id),
    byte_length: requireU64(`${field}.byte_length`, reference.byte_length),
    media_type,
    sha256: requireSha256(`${field}.sha256`, reference.sha256),
  }
}

function matching(field: string, value: unknown, form: RegExp, detail: string): string {
  const text = requireText(field, value)
  // `test` is content with a match anywhere in the text, so each pattern must be anchored at both
  // ends.
  return form.test(text) ? text : refuseField(field, detail)
}
