import { sha256Hex } from '@quillstead/types/digests'
import type { ContentRef, ProductRecord } from '@quillstead/types/product-record'
import { statusOf } from '../../shell/diagnostics/thrown-values.ts'
import { abortableRead, throwIfReadAborted } from '../../shell/support/abortable-read.ts'
import { AGENT_RUNTIME_CHAT_BASE_PATH, type ProductCommands } from './command-transport.ts'

export type ContentReply = ProductRecord & { content_ref: ContentRef }

const UPLOADS = `${AGENT_RUNTIME_CHAT_BASE_PATH}/content/uploads`
const PART_BYTES = 512 * 1024
const PART_MEDIA_TYPE = 'application/octet-stream'
/** What the agent runtime takes as one content. */
const MAX_UPLOAD_BYTES = 276_824_076

/**
 * Uploads content part by part. The same key, media type and bytes name the same upload, so that a second try goes on
 * where the first was broken off.
 */
export async function uploadContentBytes(
  { post, postBinary }: ProductCommands,
  bytes: Uint8Array,
  mediaType: string,
  uploadKey: string,
  signal?: AbortSignal,
): Promise<{ uploadId: string; response: ContentReply }> {
  throwIfReadAborted(signal)
  if (!postBinary) throw new Error('Binary content transport is required')
  if (bytes.length > MAX_UPLOAD_BYTES) throw new Error('Content exceeds upload bounds')
  // Its owner may go on writing into the original.
  const content = new Uint8Array(bytes)
  const digest = await sha256Hex(content)
  const identity = JSON.stringify([uploadKey, mediaType, digest, content.length])
  const uploadId = await sha256Hex(new TextEncoder().encode(identity))

  const parts: ContentRef[] = []
  for (let offset = 0; offset < content.length; offset += PART_BYTES) {
    const part = content.subarray(offset, offset + PART_BYTES)
    const path = `${UPLOADS}/${uploadId}/parts/${parts.length}`
    const { content_ref } = await retryTransientUpload(() => postBinary<ContentReply>(path, part, { signal }), signal)
    if (!isSame(content_ref, PART_MEDIA_TYPE, part.length, await sha256Hex(part))) {
      throw new Error('Upload part integrity failed')
    }
    parts.push(content_ref)
  }

  const whole = { upload_id: uploadId, media_type: mediaType, parts, byte_length: content.length, sha256: digest }
  const response = await retryTransientUpload(
    () => post<ContentReply>(`${UPLOADS}:complete`, whole, { signal }),
    signal,
  )
  if (!isSame(response.content_ref, mediaType, content.length, digest)) {
    throw new Error('Completed upload integrity failed')
  }
  throwIfReadAborted(signal)
  return { uploadId, response }
}

const MAX_RETRIES = 3
const FIRST_PAUSE_MS = 500

/** Tries again what may succeed the next time, after a pause that doubles. */
export async function retryTransientUpload<Result>(call: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
  for (let retries = 0; ; retries++) {
    throwIfReadAborted(signal)
    try {
      return await call()
    } catch (error) {
      if (retries >= MAX_RETRIES || signal?.aborted || !isTransient(statusOf(error))) throw error
    }
    await abortableRead(pause(FIRST_PAUSE_MS * 2 ** retries), signal)
  }
}

/** Without a status, or with 0, no answer has come at all. */
function isTransient(status: number | undefined): boolean {
  return !status || status === 429 || status >= 500
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds))
}

function isSame(reference: ContentRef | undefined, mediaType: string, length: number, digest: string): boolean {
  return reference?.media_type === mediaType && reference.byte_length === String(length) && reference.sha256 === digest
}
