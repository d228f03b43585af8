/*
 * Keeps the encoded bytes of texts that were just submitted, so that a content reference can be
 * answered from memory. An entry is looked up by conversation and byte length first, and only what
 * is left gets hashed and compared with the digest. A running byte total and the map's insertion
 * order steer the eviction, which runs with each submission and each lookup.
 */
import { sha256Hex } from '@quillstead/types/digests'
import type { ContentRef } from '@quillstead/types/product-record'

const MAX_CANDIDATES = 64
const MAX_TOTAL_BYTES = 4 * 1024 * 1024
const MAX_TEXT_BYTES = 512 * 1024
const LIFETIME_MS = 300_000
const MEDIA_TYPE = 'text/plain;charset=utf-8'

interface Candidate {
  conversationId: string
  bytes: Uint8Array<ArrayBuffer>
  registeredAt: number
}

/** Texts that this page has just sent: when the conversation refers to one of them, it needn't be read again. */
export class LocalContentCandidates {
  /** The oldest first. */
  readonly #candidates = new Map<string, Candidate>()
  #totalBytes = 0

  rememberSubmittedText(conversationId: string, messageId: string, text: string): void {
    const bytes = new TextEncoder().encode(text)
    if (bytes.length > MAX_TEXT_BYTES) return
    const key = `${conversationId}:${messageId}`
    // Dropping first takes the old bytes off the total and moves the key to the end; setting an
    // existing key would keep its old place and break the order by age.
    this.#drop(key)
    this.#candidates.set(key, { conversationId, bytes, registeredAt: Date.now() })
    this.#totalBytes += bytes.length
    this.#prune()
  }

  /** Nothing at once when no text can be meant. Each text is given out once. */
  consume(conversationId: string, reference: ContentRef): Promise<Uint8Array | undefined> | undefined {
    this.#prune()
    const length = Number(reference.byte_length)
    const possible = [...this.#candidates].filter(
      ([, candidate]) => candidate.conversationId === conversationId && candidate.bytes.length === length,
    )
    return reference.media_type === MEDIA_TYPE && possible.length ? this.#find(possible, reference) : undefined
  }

  clearConversation(conversationId: string): void {
    for (const [key, candidate] of this.#candidates) if (candidate.conversationId === conversationId) this.#drop(key)
  }

  async #find(possible: [string, Candidate][], { sha256: digest }: ContentRef): Promise<Uint8Array | undefined> {
    for (const [key, candidate] of possible) {
      if ((await sha256Hex(candidate.bytes)) !== digest.toLowerCase()) continue
      // Another text may have taken its place meanwhile.
      if (this.#candidates.get(key) === candidate) this.#drop(key)
      return candidate.bytes
    }
    return undefined
  }

  #drop(key: string): void {
    this.#totalBytes -= this.#candidates.get(key)?.bytes.length ?? 0
    this.#candidates.delete(key)
  }

  /**
   * Stops at the first entry that is young enough while both limits hold. With 65 entries the
   * oldest goes whatever its age; at 64 the loop goes on only for expired entries or too many
   * bytes.
   */
  #prune(): void {
    const oldest = Date.now() - LIFETIME_MS
    for (const [key, { registeredAt }] of this.#candidates) {
      const isTooMuch = this.#candidates.size > MAX_CANDIDATES || this.#totalBytes > MAX_TOTAL_BYTES
      if (!isTooMuch && registeredAt >= oldest) return
      this.#drop(key)
    }
  }
}
