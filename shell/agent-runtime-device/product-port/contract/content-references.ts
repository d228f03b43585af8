/*
 * Checks references to content and converts them between the product's records, the protocol's
 * messages and one normalised form in which they can be compared. References from either side pass
 * through a normalising function that refuses malformed ones by throwing, and the way back starts
 * from the normalised form. The helpers for digests and media types hold the rules that apply to
 * single fields.
 */
import { createHash } from 'node:crypto'
import { bytesToHex } from '@quillstead/types/digests'
import type { ContentRef } from '@quillstead/types/product-record'
import { isRecord, isText, refuse, type WireId, wireId } from './primitives.ts'

/** A reference to content in the form in which both sides' references are compared. */
export interface NormalizedContentRef {
  contentId: string
  mediaType: string
  byteLength: bigint
  sha256: string
}

/** The protocol's reference, with or without the marks of its schema. */
interface WireContentRef {
  contentId?: WireId
  mediaType: string
  byteLength: bigint
  sha256?: { value: Uint8Array }
}

const SHA256_PATTERN = /^[0-9a-f]{64}$/

export function normalizedContentRef(reference: unknown): NormalizedContentRef {
  if (!isRecord(reference)) return refuse('INVALID_CONTENT_REF')
  const { content_id, media_type, byte_length, sha256: digest } = reference
  // The length may come as a number or as decimal text: 5 and '5' both become 5n. Numbers such as
  // 1.5, -1 or 1e21 turn into texts that the pattern below refuses.
  const length = typeof byte_length === 'number' ? String(byte_length) : byte_length
  if (!isText(content_id) || !isText(media_type) || !isSha256(digest)) return refuse('INVALID_CONTENT_REF')
  if (typeof length !== 'string' || !/^(0|[1-9][0-9]*)$/.test(length)) return refuse('INVALID_CONTENT_REF')
  // Before the exact number is made, which takes long for a long text.
  if (Number(length) > Number.MAX_SAFE_INTEGER) return refuse('CONTENT_TOO_LARGE')
  return { contentId: content_id, mediaType: media_type, byteLength: BigInt(length), sha256: digest }
}

export function normalizedWireContentRef(reference: WireContentRef | undefined): NormalizedContentRef {
  const contentId = reference?.contentId?.value
  const digest = reference?.sha256?.value
  // An empty text counts as missing, and a SHA-256 digest has 32 bytes. A length of 0n is no
  // reason to refuse, as empty content can be referred to as well.
  if (!reference?.mediaType || !contentId || digest?.length !== 32) return refuse('INVALID_CONTENT_REF')
  return { contentId, mediaType: reference.mediaType, byteLength: reference.byteLength, sha256: bytesToHex(digest) }
}

/**
 * Throws with one of two codes: INVALID_CONTENT_REF if the reference is malformed,
 * CONTENT_REF_MISMATCH if it is well formed but differs from the expected one.
 */
export function assertWireContentRef(reference: WireContentRef | undefined, expected: NormalizedContentRef): void {
  if (!sameContentRef(normalizedWireContentRef(reference), expected)) refuse('CONTENT_REF_MISMATCH')
}

/**
 * An equal digest isn't enough: the same bytes under another id or media type are another
 * reference.
 */
function sameContentRef(left: NormalizedContentRef, right: NormalizedContentRef): boolean {
  return (
    left.contentId === right.contentId &&
    left.mediaType === right.mediaType &&
    left.byteLength === right.byteLength &&
    left.sha256 === right.sha256
  )
}

export function wireContentRef({ contentId, mediaType, byteLength, sha256: digest }: NormalizedContentRef) {
  // The 64 hex digits become 32 bytes. Decoding hex stops silently at the first character that
  // isn't a digit, so the digest must have been checked before. The copy gives a plain array with
  // memory of its own instead of a Buffer.
  const value = new Uint8Array(Buffer.from(digest, 'hex'))
  return { contentId: wireId(contentId, 'content id'), mediaType, byteLength, sha256: { value } }
}

export function productContentRef(reference: NormalizedContentRef): ContentRef {
  const { contentId, mediaType, byteLength, sha256: digest } = reference
  return { content_id: contentId, media_type: mediaType, byte_length: String(byteLength), sha256: digest }
}

export function validMediaType(value: unknown): value is string {
  // Visible ASCII only, so 'text/plain' passes, while 'text/plain; charset=utf-8' fails because of
  // its space.
  return typeof value === 'string' && /^[!-~]{3,255}$/.test(value) && value.includes('/')
}

export function isSha256(value: unknown): value is string {
  return typeof value === 'string' && SHA256_PATTERN.test(value)
}

export function sha256(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex')
}
