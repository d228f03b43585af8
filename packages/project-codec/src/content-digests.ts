import { sha256 } from '@noble/hashes/sha2.js'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { ensure } from './records.ts'

/** Digests a content piece by piece. Whoever has made one frees it once, also after a failure. */
export interface ContentDigester {
  /** Throws once more bytes arrive than were declared. */
  push(chunk: Uint8Array): void
  /** Throws unless all bytes have arrived. */
  finish(): Uint8Array
  free(): void
}

/** Tells whether a content is what was declared. */
export interface ContentHasher {
  push(chunk: Uint8Array): void
  /** Throws unless length and digest are those declared. */
  finish(): void
  free(): void
}

export function createContentDigester(byteLength: bigint): ContentDigester {
  const hash = sha256.create()
  let missing = byteLength
  return {
    push(chunk) {
      missing -= BigInt(chunk.length)
      ensure(missing >= 0n, 'a content is longer than declared')
      hash.update(chunk)
    },
    finish() {
      ensure(missing === 0n, 'a content is shorter than declared')
      return hash.digest()
    },
    free: () => hash.destroy(),
  }
}

export function createContentHasher(digest: Uint8Array, byteLength: bigint): ContentHasher {
  const digester = createContentDigester(byteLength)
  const expected = digest.slice()
  return {
    push: (chunk) => digester.push(chunk),
    finish: () => ensure(sameBytes(digester.finish(), expected), 'a content has another digest'),
    free: () => digester.free(),
  }
}
