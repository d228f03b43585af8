import { sha256Hex } from '@quillstead/types/digests'
import type { AgentRuntimeProductPort } from '@quillstead/types/product-port'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ContentAuthority } from '@quillstead/types/product-requests'
import { codeOf } from '../../shell/diagnostics/thrown-values.ts'
import { abortableRead } from '../../shell/support/abortable-read.ts'

export interface ContentReaderOptions {
  conversationId: string
  client: Pick<AgentRuntimeProductPort, 'readContent'>
  logger?: { error(message: string, error: unknown, data: unknown): void }
  /** SHA-256 in hexadecimal digits. */
  hash?: (bytes: Uint8Array<ArrayBuffer>) => Promise<string>
}

/** A content that will be needed soon, and what entitles to it. */
export interface ExpectedContent {
  reference: ContentRef
  authority: ContentAuthority
}

/** Reads what records and snapshots refer to, each under the authority of whoever refers to it. */
export class LedgerContentReader {
  readonly #options: ContentReaderOptions
  readonly #ahead = new Set<ReadsAhead>()
  #authority: ContentAuthority | undefined

  constructor(options: ContentReaderOptions) {
    this.#options = options
  }

  currentAuthority(): ContentAuthority | undefined {
    return this.#authority
  }

  async withAuthority<Result>(authority: ContentAuthority, action: () => Result | Promise<Result>): Promise<Result> {
    const previous = this.#authority
    this.#authority = authority
    try {
      return await action()
    } finally {
      this.#authority = previous
    }
  }

  /**
   * Reads these contents in the background, several at a time: whoever needs one after the other then finds them there.
   * The function that comes back ends it and forgets them.
   */
  readAhead(contents: readonly ExpectedContent[], signal: AbortSignal): () => void {
    const end = new AbortController()
    const ownSignal = AbortSignal.any([signal, end.signal])
    const reads: ReadsAhead = new Map()
    for (const { reference, authority } of contents) {
      const key = keyOf(reference)
      if (!reads.has(key))
        reads.set(
          key,
          once(() => this.#read(reference, ownSignal, authority)),
        )
    }
    this.#ahead.add(reads)
    const waiting = reads.values()
    for (let lane = 0; lane < MAX_READS_AT_ONCE; lane++) void readAll(waiting, ownSignal)
    return () => {
      this.#ahead.delete(reads)
      end.abort()
    }
  }

  /** Reads nothing when the known text is the very content. A text that a disk has lost is a gap. */
  async readTextContent(reference: ContentRef, signal: AbortSignal, knownText?: string): Promise<string> {
    if (knownText !== undefined && (await this.#isContent(knownText, reference))) return knownText
    try {
      return await this.#logged('text', reference, signal, async () =>
        TEXT.decode(await this.#bytesOf(reference, signal)),
      )
    } catch (error) {
      return isLost(error) ? LOST_TEXT : Promise.reject(error as Error)
    }
  }

  /** Texts that aren't JSON stand for themselves, and `LOST_DOCUMENT` for a document that a disk has lost. */
  async readJsonContent(reference: ContentRef, signal: AbortSignal): Promise<unknown> {
    try {
      return await this.#readJson(reference, signal)
    } catch (error) {
      return isLost(error) ? LOST_DOCUMENT : Promise.reject(error as Error)
    }
  }

  #readJson(reference: ContentRef, signal: AbortSignal): Promise<unknown> {
    return this.#logged('json', reference, signal, async () => {
      const text = TEXT.decode(await this.#bytesOf(reference, signal))
      try {
        return JSON.parse(text) as unknown
      } catch (error) {
        if (reference.media_type.startsWith('text/')) return text
        const reason = (error as SyntaxError).message
        throw new Error(`Agent Runtime immutable content is not valid JSON: ${reason}`, { cause: error })
      }
    })
  }

  #bytesOf(reference: ContentRef, signal: AbortSignal): Promise<Uint8Array> {
    const key = keyOf(reference)
    for (const reads of this.#ahead) {
      const read = reads.get(key)
      if (read) return abortableRead(read(), signal)
    }
    return this.#read(reference, signal, this.#authority)
  }

  #read(reference: ContentRef, signal: AbortSignal, authority: ContentAuthority | undefined): Promise<Uint8Array> {
    const { client, conversationId } = this.#options
    return client.readContent(reference, signal, conversationId, authority)
  }

  async #isContent(text: string, reference: ContentRef): Promise<boolean> {
    const { hash = sha256Hex } = this.#options
    const bytes = new TextEncoder().encode(text)
    return String(bytes.length) === reference.byte_length && (await hash(bytes)) === reference.sha256
  }

  async #logged<Result>(
    format: 'text' | 'json',
    reference: ContentRef,
    signal: AbortSignal,
    read: () => Promise<Result>,
  ): Promise<Result> {
    try {
      return await read()
    } catch (thrown) {
      const error = thrown instanceof Error ? thrown : new Error(String(thrown))
      // Whoever leaves a conversation has no failure.
      if (!signal.aborted) {
        this.#options.logger?.error('Agent Runtime projection Content hydration failed', error, {
          conversationId: this.#options.conversationId,
          format,
          contentId: reference.content_id,
          mediaType: reference.media_type,
          byteLength: reference.byte_length,
          sha256Prefix: reference.sha256.slice(0, 12),
        })
      }
      throw error
    }
  }
}

/** As the device says it to the agent. */
export const LOST_TEXT = '[…]'
export const LOST_DOCUMENT: Readonly<Record<string, never>> = Object.freeze({})

/** The device knows the content and has it no more. Everything else may pass. */
function isLost(error: unknown): boolean {
  return LOST_CODES.has(codeOf(error)?.toUpperCase() ?? '') && !(error as { retryable?: boolean }).retryable
}

const LOST_CODES: ReadonlySet<string> = new Set([
  'CONTENT_UNAVAILABLE',
  'CONTENT_INTEGRITY_FAILED',
  'CONTENT_LENGTH_MISMATCH',
  'CONTENT_HASH_MISMATCH',
])

type ReadsAhead = Map<string, () => Promise<Uint8Array>>

const MAX_READS_AT_ONCE = 32

/** Keeps a byte order mark: the length of a text counts. */
const TEXT = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

function keyOf({ content_id, sha256 }: ContentRef): string {
  return `${content_id} ${sha256}`
}

/** Several of these share the list, and each takes the next that none has taken. */
async function readAll(waiting: Iterable<() => Promise<Uint8Array>>, signal: AbortSignal): Promise<void> {
  for (const read of waiting) {
    if (signal.aborted) return
    // Its failure belongs to whoever needs the content.
    await read().catch(() => {})
  }
}

function once<Result>(action: () => Result): () => Result {
  let done: { result: Result } | undefined
  return () => (done ??= { result: action() }).result
}
