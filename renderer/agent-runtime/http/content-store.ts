/*
 * Gets contents for a conversation from memory or from the data edge, singly or in batches. A
 * reader is served from the cache, then from a text just submitted, then by a read already under
 * way, and only then by a new request. Fetched bytes are checked against their reference and then
 * pass `#accept`, which compares the generation of the conversation's transport before it caches
 * them. Warming registers its reads before it sends anything, so that readers can join them, and
 * falls back to single requests where batches fail.
 */
import { AgentRuntimeProductProtocolError } from '@quillstead/agent-runtime-product-client/page-scalars'
import type { ContentRef } from '@quillstead/types/product-record'
import type { SubmitMessageRequest } from '@quillstead/types/product-requests'
import type { HydratedContent } from '@quillstead/types/projection'
import { abortableRead } from '../../shell/support/abortable-read.ts'
import { AgentRuntimeDataAuthorityError, AgentRuntimeHttpError } from '../port/errors.ts'
import { planContentBatches, readContentBatch, runWithConcurrency } from './content-batches.ts'
import { ContentCache } from './content-cache.ts'
import { verifyContentResponse } from './content-verification.ts'
import type { RuntimeDataAccess } from './data-access.ts'
import { httpErrorFrom, readErrorBody } from './error-replies.ts'
import { LocalContentCandidates } from './local-content-candidates.ts'
import type { StreamLogger } from './sse-reader.ts'

/** What entitles to read a content. Without one, the newest state of the conversation does. */
export type HttpContentAuthority =
  | { kind: 'browser_job'; job_id: string }
  | { kind: 'projection_snapshot'; snapshot_id: string }
  | { kind: 'artifact_version'; artifact_id: string; artifact_version_id: string }
  | { kind: 'ledger_record'; record_id: string; conversation_seq: string; home_epoch: string }

const MAX_BATCHES_AT_ONCE = 3
const BATCH_MEDIA_TYPE = 'application/vnd.quillstead.agent.v1+content-batch'

/** Contents with the generation of the road by which they came. */
type Fetched<Content> = Promise<{ content: Content; generation: number }>

/**
 * Reads contents from the data edge, each once: those that many want share a request, and the last ones stay in memory.
 * Every byte is tested against the content's digest.
 */
export class ContentStore {
  readonly #dataAccess: RuntimeDataAccess
  readonly #logger: StreamLogger
  readonly #candidates = new LocalContentCandidates()
  readonly #cache = new ContentCache()
  /** Those under way. */
  readonly #reads = new Map<string, Promise<Uint8Array>>()
  /**
   * Turned off by a 404 or 405 to a batch, and not turned on again as long as this store lives.
   */
  #knowsBatches = true

  constructor(dataAccess: RuntimeDataAccess, logger: StreamLogger) {
    this.#dataAccess = dataAccess
    this.#logger = logger
  }

  async readContent(
    reference: ContentRef,
    signal: AbortSignal | undefined,
    conversationId: string,
    authority?: HttpContentAuthority,
  ): Promise<Uint8Array> {
    const key = cacheKey(conversationId, reference)
    const known = this.#cache.get(key) ?? (await this.#takeSubmitted(conversationId, reference))
    if (known) return known
    // Reads under way are kept apart by authority, since one may be refused where another is
    // granted. From here to `#share` nothing is awaited, so two callers can't both start the same
    // request.
    const requestKey = key + authoritySuffix(authority)
    const read =
      this.#reads.get(requestKey) ??
      this.#share(
        requestKey,
        this.#fetchOne(reference, conversationId, authority).then((fetched) => this.#accept(key, fetched)),
      )
    // The signal ends only this caller's wait, not the read that others may share.
    return abortableRead(read, signal)
  }

  /** These contents stay, once they are here, until the function that comes back is called. */
  retainContent(references: readonly ContentRef[], conversationId: string): () => void {
    return this.#cache.hold(references.map((reference) => cacheKey(conversationId, reference)))
  }

  /** Reads ahead, many contents with one request. Fails when one of them does. */
  async warmContent(
    references: readonly ContentRef[],
    conversationId: string,
    authority?: HttpContentAuthority,
  ): Promise<void> {
    const planned: PlannedRead[] = []
    for (const reference of references) {
      const key = cacheKey(conversationId, reference)
      const requestKey = key + authoritySuffix(authority)
      if (this.#cache.get(key) ?? (await this.#takeSubmitted(conversationId, reference))) continue
      // This also catches a reference listed twice. A read that someone else began is neither
      // repeated nor waited for here.
      if (this.#reads.has(requestKey)) continue
      const { promise, resolve, reject } = Promise.withResolvers<Uint8Array>()
      // Every promise shared here must be settled later, or those who joined it would wait
      // forever.
      planned.push({ reference, key, resolve, reject, isPending: true, read: this.#share(requestKey, promise) })
    }
    // A failed batch doesn't throw here; its items just stay pending and are read one after
    // another below.
    if (this.#knowsBatches) await this.#readBatches(planned, conversationId, authority)
    for (const item of planned.filter(({ isPending }) => isPending)) {
      await this.#settle(item, this.#fetchOne(item.reference, conversationId, authority))
    }
    // By now all have settled, so one failure has kept no other content from being read.
    await Promise.all(planned.map(({ read }) => read))
  }

  /** Contents that came with something else, whose reader will want them at once. */
  receive(conversationId: string, contents: readonly HydratedContent[]): void {
    // The hold keeps these contents from pushing each other out when together they exceed the
    // cache's limits. It ends in a later task, after the reader had its chance to take them.
    const release = this.retainContent(
      contents.map(({ reference }) => reference),
      conversationId,
    )
    // Stored as they come, with no test of digest or generation, so the caller must pass bytes
    // that match their references.
    for (const { reference, bytes } of contents) this.#cache.set(cacheKey(conversationId, reference), bytes)
    setTimeout(release)
  }

  rememberSubmittedText(conversationId: string, { message_id, content }: SubmitMessageRequest): void {
    if (content.kind === 'text') this.#candidates.rememberSubmittedText(conversationId, message_id, content.text)
  }

  clearConversation(conversationId: string): void {
    // The colon keeps the id `a` from also clearing the conversation `ab`.
    const prefix = `${conversationId}:`
    this.#cache.clear(prefix)
    // This doesn't stop the requests. It only keeps later readers from joining them, so that they
    // start new ones.
    for (const key of this.#reads.keys()) if (key.startsWith(prefix)) this.#reads.delete(key)
    this.#candidates.clearConversation(conversationId)
  }

  /**
   * Never settles what it couldn't fetch: `isPending` tells `warmContent` what is left. When a
   * batch fails, the other workers go on with the queue.
   */
  async #readBatches(planned: PlannedRead[], conversationId: string, authority?: HttpContentAuthority): Promise<void> {
    try {
      await runWithConcurrency(planContentBatches(planned), MAX_BATCHES_AT_ONCE, async (batch) => {
        const references = batch.map(({ reference }) => reference)
        const { content: contents, generation } = await this.#fetchBatch(references, conversationId, authority)
        for (const [index, item] of batch.entries()) {
          const content = contents[index]
          if (!content) throw new AgentRuntimeProductProtocolError('Content batch omitted a requested payload')
          // If the generation has changed, the item is rejected here. That doesn't fail the batch,
          // and no single read follows.
          await this.#settle(item, Promise.resolve({ content, generation }))
        }
      })
    } catch (error) {
      // These say that the address isn't served at all. After other failures the next warming
      // tries a batch again.
      if (error instanceof AgentRuntimeHttpError && [404, 405].includes(error.status)) this.#knowsBatches = false
      const message = error instanceof Error ? error.message : String(error)
      this.#logger.warn('Agent Runtime batched content read fell back to singular reads', {
        conversationId,
        error: message,
      })
    }
  }

  async #settle(item: PlannedRead, fetched: Fetched<Uint8Array>): Promise<void> {
    // Cleared before the wait, so the item counts as taken care of even if it fails. The failure
    // goes to those who wait for the item, not to the caller of this method.
    item.isPending = false
    try {
      item.resolve(this.#accept(item.key, await fetched))
    } catch (error) {
      item.reject(error)
    }
  }

  /** Refuses what was read before the conversation's data had to be reached anew. */
  #accept(key: string, { content, generation }: Awaited<Fetched<Uint8Array>>): Uint8Array {
    // Relies on the key beginning with the conversation's id, and on that id having no colon.
    const [conversationId = ''] = key.split(':')
    // A content asked for in generation 1 is refused once the conversation is in generation 2,
    // even if its bytes are right. It must not reach the cache either, so this comes first.
    if (this.#dataAccess.generationOf(conversationId) !== generation) {
      throw new AgentRuntimeDataAuthorityError(
        'Agent Runtime content request was superseded by a newer Conversation transport generation',
      )
    }
    this.#cache.set(key, content)
    return content
  }

  /** Lets others join the read as long as it is under way. */
  #share(requestKey: string, read: Promise<Uint8Array>): Promise<Uint8Array> {
    const forget = () => {
      // After `clearConversation` a newer read may stand under the same key, and the end of the
      // old one must not remove it.
      if (this.#reads.get(requestKey) === read) this.#reads.delete(requestKey)
    }
    this.#reads.set(requestKey, read)
    // Whoever waits for it hears of a failure; there may be nobody left.
    read.then(forget, forget)
    return read
  }

  /** Without a signal: others may need the content, too. */
  async #fetchOne(
    reference: ContentRef,
    conversationId: string,
    authority: HttpContentAuthority | undefined,
  ): Fetched<Uint8Array> {
    const { content_id, media_type, byte_length, sha256 } = reference
    const query = new URLSearchParams({ media_type, byte_length, sha256, ...authorityFields(authority) })
    const path = `/conversations/${encodeURIComponent(conversationId)}/content/${encodeURIComponent(content_id)}?${query}`
    const headers = { Accept: 'application/octet-stream' }
    // The browser's HTTP cache is left out; what is kept is kept in `#cache`.
    const { response, generation } = await this.#dataAccess.fetch(conversationId, path, { headers, cache: 'no-store' })
    return { content: await verifyContentResponse(response, reference), generation }
  }

  async #fetchBatch(
    references: readonly ContentRef[],
    conversationId: string,
    authority: HttpContentAuthority | undefined,
  ): Fetched<Uint8Array[]> {
    // Picks the four fields, so that nothing else a reference object may carry is sent along.
    const items = references.map(({ content_id, media_type, byte_length, sha256 }) => {
      return { content_id, media_type, byte_length, sha256 }
    })
    const path = `/conversations/${encodeURIComponent(conversationId)}/content:batch`
    const { response, generation } = await this.#dataAccess.fetch(conversationId, path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Accept: BATCH_MEDIA_TYPE },
      body: JSON.stringify({ items, ...authorityFields(authority) }),
    })
    if (!response.ok) {
      // Carries the HTTP status, by which `#readBatches` decides whether to give up batches for
      // good.
      throw httpErrorFrom(response, await readErrorBody(response), 'Agent Runtime 批量内容读取失败')
    }
    const frame = new Uint8Array(await response.arrayBuffer())
    // The frame holds no ids, so `references` must be in the order in which they were sent.
    return { content: await readContentBatch(frame, references), generation }
  }

  async #takeSubmitted(conversationId: string, reference: ContentRef): Promise<Uint8Array | undefined> {
    const bytes = await this.#candidates.consume(conversationId, reference)
    // `consume` gives a text out once; from then on the cache serves it.
    if (bytes) this.#cache.set(cacheKey(conversationId, reference), bytes)
    return bytes
  }
}

/** Others can join it while it waits for its turn. */
interface PlannedRead {
  reference: ContentRef
  key: string
  read: Promise<Uint8Array>
  resolve(bytes: Uint8Array): void
  reject(reason: unknown): void
  /**
   * False as soon as settling has begun, not when it is over.
   */
  isPending: boolean
}

/** Once its bytes are tested, a content is the same for whoever may read it. */
function cacheKey(conversationId: string, { content_id, sha256, byte_length, media_type }: ContentRef): string {
  // The conversation's id must stay in front: `clearConversation` finds keys by it, and `#accept`
  // reads it back out.
  return [conversationId, content_id, sha256, byte_length, media_type].join(':')
}

function authoritySuffix(authority: HttpContentAuthority | undefined): string {
  // Without an authority this gives `:authority={}`. The fields of each kind have a fixed order,
  // so equal authorities give equal keys.
  return `:authority=${JSON.stringify(authorityFields(authority))}`
}

/** As the data edge takes them. */
function authorityFields(authority: HttpContentAuthority | undefined): Record<string, string> {
  switch (authority?.kind) {
    case 'browser_job':
      return { authority_browser_job_id: authority.job_id }
    case 'projection_snapshot':
      return { authority_snapshot_id: authority.snapshot_id }
    case 'artifact_version':
      return {
        authority_artifact_id: authority.artifact_id,
        authority_artifact_version_id: authority.artifact_version_id,
      }
    case 'ledger_record':
      return {
        authority_record_id: authority.record_id,
        authority_conversation_seq: authority.conversation_seq,
        authority_home_epoch: authority.home_epoch,
      }
    default:
      return {}
  }
}
