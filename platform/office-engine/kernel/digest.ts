import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex } from '@noble/hashes/utils.js'

/** At once, which the engine needs and the platform's own digest can't. */
export function digestOf(bytes: Uint8Array): string {
  return bytesToHex(sha256(bytes))
}
