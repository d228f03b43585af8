/*
 * Turns untyped manifest members into checked values, or throws an error that names the field. The
 * small readers build on each other: a digest is first read as trimmed text, and a content
 * reference is put together from the readers of its parts. Callers can use the results without
 * checking them again.
 */
import { isJsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import { isCanonicalUuid } from '@quillstead/types/uuid'

// How the manifests of editable presentations read their members. Blanks around texts are forgiven.

const MAX_U64 = 2n ** 64n - 1n

export function refuseManifest(detail: string): never {
  throw new Error(`Invalid Runtime presentation manifest: ${detail}`)
}

export function readTrimmed(field: string, value: unknown): string {
  // What is no string becomes empty text, and is refused together with blank text.
  const text = typeof value === 'string' ? value.trim() : ''
  return text || refuseManifest(`${field} must be a non-empty string`)
}

export function readCount(field: string, value: unknown): number {
  const isCount = typeof value === 'number' && Number.isSafeInteger(value) && value >= 0
  return isCount ? value : refuseManifest(`${field} must be a non-negative safe integer`)
}

/** Takes a number or its digits, and gives the digits. */
export function readUnsigned(field: string, value: unknown): string {
  // A safe integer such as 10 becomes '10'. Other numbers stay numbers and fail the next check.
  // Strings are not trimmed here, so ' 1' is refused.
  const digits = typeof value === 'number' && Number.isSafeInteger(value) ? String(value) : value
  // Twenty digits can still exceed 64 bits: '18446744073709551615' passes, '18446744073709551616'
  // does not.
  const isUnsigned = typeof digits === 'string' && /^(0|[1-9]\d{0,19})$/.test(digits) && BigInt(digits) <= MAX_U64
  return isUnsigned ? digits : refuseManifest(`${field} must be an unsigned decimal integer`)
}

export function readSha256(field: string, value: unknown): string {
  const digest = readTrimmed(field, value)
  return /^[0-9a-f]{64}$/.test(digest) ? digest : refuseManifest(`${field} is invalid`)
}

export function readContentRef(field: string, value: unknown): ContentRef {
  if (!isJsonObject(value)) return refuseManifest(`${field} must be a ContentRef`)
  const content_id = readTrimmed(`${field}.content_id`, value.content_id)
  if (!isCanonicalUuid(content_id)) refuseManifest(`${field}.content_id is invalid`)
  // Builds a new object, so further members of the input are dropped.
  return {
    content_id,
    media_type: readTrimmed(`${field}.media_type`, value.media_type),
    byte_length: readUnsigned(`${field}.byte_length`, value.byte_length),
    sha256: readSha256(`${field}.sha256`, value.sha256),
  }
}

export function requireMediaType({ media_type }: ContentRef, allowed: readonly string[], detail: string): void {
  if (!allowed.includes(media_type)) refuseManifest(detail)
}
