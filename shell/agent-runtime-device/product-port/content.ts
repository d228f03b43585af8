import { createHash } from 'node:crypto'
import type { ContentChunk } from '@quillstead/agent-protocol/runtime'
import { PRODUCT_SCHEMA } from '@quillstead/agent-runtime-product-client/scalars'
import type { ContentRef, ProductRecord } from '@quillstead/types/product-record'
import type { PlainMessage } from '@quillstead/types/plain-message'
import type { WireActor } from './contract/authority.ts'
import {
  assertWireContentRef,
  type NormalizedContentRef,
  normalizedContentRef,
  normalizedWireContentRef,
  productContentRef,
  sha256,
  validMediaType,
  wireContentRef,
} from './contract/content-references.ts'
import { normalizeProductRequest, refuse, wireId } from './contract/primitives.ts'
import type { PortParts } from './port-parts.ts'

const CONTENT_CHUNK_BYTES = 64 * 1024
const MAX_CONTENT_PUT_BYTES = 16 * 1024 * 1024
const MAX_CONTENT_PUT_BASE64_CHARS = Math.ceil(MAX_CONTENT_PUT_BYTES / 3) * 4

/** Stores content on the device, to which a later request refers. */
export async function putContent(
  { actor, runtime }: PortParts,
  value: unknown,
  idempotencyKey: unknown,
): Promise<ProductRecord & { content_ref: ContentRef }> {
  const { media_type, utf8, base64 } = normalizeProductRequest(value) ?? refuse('INVALID_CONTENT_PUT')
  if (!validMediaType(media_type)) return refuse('INVALID_CONTENT_PUT')
  if ((typeof utf8 === 'string') === (typeof base64 === 'string')) return refuse('INVALID_CONTENT_PUT')
  const bytes = typeof utf8 === 'string' ? new TextEncoder().encode(utf8) : decodeCanonicalBase64(base64)
  if (bytes.length > MAX_CONTENT_PUT_BYTES) return refuse('CONTENT_TOO_LARGE')
  const digest = sha256(bytes)
  // The device tests the key.
  const options = { idempotencyKey: idempotencyKey as string }
  const stored = normalizedWireContentRef(await runtime.putContent(contentChunks(actor, media_type, bytes), options))
  const isExpected =
    stored.mediaType === media_type && stored.byteLength === BigInt(bytes.length) && stored.sha256 === digest
  if (!isExpected) return refuse('CONTENT_REF_MISMATCH')
  return { schema_version: PRODUCT_SCHEMA, content_ref: productContentRef(stored) }
}

export async function readContent(
  { actor, runtime }: PortParts,
  reference: unknown,
  signal?: AbortSignal,
  conversationId?: unknown,
): Promise<Uint8Array> {
  if (conversationId !== undefined) wireId(conversationId, 'conversation id')
  const expected = readableContentRef(reference)
  return verifiedContent(runtime.readContent({ actor, contentRef: wireContentRef(expected) }, { signal }), expected)
}

const MAX_CONTENT_READ_BYTES = 2n ** 32n

/** Content is read as a whole, so what would fill the memory is refused before it comes. */
export function readableContentRef(reference: unknown): NormalizedContentRef {
  const expected = normalizedContentRef(reference)
  return expected.byteLength <= MAX_CONTENT_READ_BYTES ? expected : refuse('CONTENT_TOO_LARGE')
}

/** Joins what the device sends, if it is to the last byte what the reference stands for. */
export async function verifiedContent(
  chunks: AsyncIterable<PlainMessage<ContentChunk>>,
  expected: NormalizedContentRef,
): Promise<Uint8Array> {
  const hash = createHash('sha256')
  // Room is made for what has come, never for the length that somebody claims.
  const received: Uint8Array[] = []
  let length = 0n
  let isComplete = false
  for await (const { contentRef, data, byteOffsetStart, byteOffsetEnd, finalChunk } of chunks) {
    if (isComplete) return refuse('CONTENT_AFTER_FINAL_CHUNK')
    assertWireContentRef(contentRef, expected)
    const end = byteOffsetStart + BigInt(data.length)
    if (byteOffsetStart !== length || byteOffsetEnd !== end || end > expected.byteLength) {
      return refuse('CONTENT_OFFSET_MISMATCH')
    }
    hash.update(data)
    received.push(data)
    length = end
    isComplete = finalChunk
  }
  if (!isComplete) return refuse('CONTENT_FINAL_CHUNK_MISSING')
  if (length !== expected.byteLength) return refuse('CONTENT_LENGTH_MISMATCH')
  if (hash.digest('hex') !== expected.sha256) return refuse('CONTENT_HASH_MISMATCH')
  return concatenate(received, Number(length))
}

/** Each text that is taken stands for other bytes: no white space, no other alphabet, no stray bits at the end. */
export function decodeCanonicalBase64(text: unknown): Uint8Array {
  if (typeof text !== 'string' || text.length % 4 !== 0) return refuse('INVALID_CONTENT_PUT')
  if (text.length > MAX_CONTENT_PUT_BASE64_CHARS) return refuse('CONTENT_TOO_LARGE')
  const bytes = Buffer.from(text, 'base64')
  return bytes.toString('base64') === text ? bytes : refuse('INVALID_CONTENT_PUT')
}

/** Made as the device takes them. They are views of the one array. */
export async function* contentChunks(actor: WireActor, mediaType: string, bytes: Uint8Array) {
  let start = 0
  do {
    const end = Math.min(start + CONTENT_CHUNK_BYTES, bytes.length)
    const data = bytes.subarray(start, end)
    yield { actor, mediaType, byteOffsetStart: BigInt(start), data, finalChunk: end === bytes.length }
    start = end
  } while (start < bytes.length)
}

function concatenate(chunks: readonly Uint8Array[], length: number): Uint8Array {
  const joined = new Uint8Array(length)
  let offset = 0
  for (const chunk of chunks) {
    joined.set(chunk, offset)
    offset += chunk.length
  }
  return joined
}
