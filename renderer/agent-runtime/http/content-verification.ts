/*
 * Hands over a reply's bytes only after the status, the length and the SHA-256 digest have been
 * checked in this order, so the cheap tests spare a useless hash.
 */
import { sha256Hex } from '@quillstead/types/digests'
import type { ContentRef } from '@quillstead/types/product-record'
import { AgentContentIntegrityError } from '../port/errors.ts'
import { httpErrorFrom, readErrorBody } from './error-replies.ts'

/** The bytes of a reply, if they are what the reference says. */
export async function verifyContentResponse(response: Response, reference: ContentRef): Promise<Uint8Array> {
  if (!response.ok) throw httpErrorFrom(response, await readErrorBody(response), 'Agent Runtime 内容读取失败')
  const bytes = new Uint8Array(await response.arrayBuffer())
  // BigInt takes a number and a decimal string alike, so 12 and "12" both match 12 bytes.
  if (BigInt(bytes.length) !== BigInt(reference.byte_length)) {
    throw new AgentContentIntegrityError('length_mismatch', reference, bytes.length)
  }
  if ((await sha256Hex(bytes)) !== reference.sha256) {
    throw new AgentContentIntegrityError('hash_mismatch', reference, bytes.length)
  }
  return bytes
}
