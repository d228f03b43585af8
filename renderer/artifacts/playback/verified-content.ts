import { sha256Hex } from '@quillstead/types/digests'
import type { ContentRef } from '@quillstead/types/product-record'
import { ArtifactFailure } from '../model/artifact-failure.ts'

/** Reads one content. The bytes belong to the caller, who may change them. */
export type ReadContent = (reference: ContentRef, signal?: AbortSignal) => Promise<Uint8Array<ArrayBuffer>>

/** Takes a content only when it is exactly what its reference says. */
export async function readVerifiedContent(
  reference: ContentRef,
  read: ReadContent,
  signal?: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  signal?.throwIfAborted()
  const bytes = await read({ ...reference }, signal)
  signal?.throwIfAborted()
  if (String(bytes.length) !== reference.byte_length) throw new ArtifactFailure('contentLength')
  if ((await sha256Hex(bytes)) !== reference.sha256) throw new ArtifactFailure('contentDigest')
  signal?.throwIfAborted()
  return bytes
}
