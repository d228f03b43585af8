/*
 * Reads the conversations kept from a project's sharing, by sending product requests through the
 * device's sharing transport. Opening reads the first catalog page, and that answer also gives the
 * channel its home binding, which the history object needs before it can be built. Pages are
 * checked here, while conversations and their content go through SharedProjectHistory, which uses
 * the same channel. The channel sends one question at a time, limits how many may wait, and
 * refuses an answer whose binding differs from the first.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeReply, decodeStrict, sameBytes } from '@quillstead/agent-protocol/codec'
import type { HostedConversationCatalog } from '@quillstead/agent-protocol/hosted_product_read'
import { type WorkspaceHomeBinding, WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import {
  HostedProductReplySchema,
  HostedProductRequestSchema,
} from '@quillstead/agent-protocol/hosted_product_transfer'
import type { ContentRef } from '@quillstead/types/product-record'
import { CATALOG_PAGE } from '@quillstead/types/shared-project-limits'
import { abortableRead, throwIfReadAborted } from '../../../shell/support/abortable-read.ts'
import type { HostedProjectCodec } from '../hosted/hosted-codec-loader.ts'
import type { ByteSink, ProductOperation, ProductRequests, ProductResult, RequestOptions } from '../hosted/ports.ts'
import { FAILURE, SharedProjectError } from '../hosted/shared-errors.ts'
import { type SharedConversationRead, SharedProjectHistory } from '../hosted/files/shared-project-history.ts'
import { sharingRequest, type SharingTransport } from './sharing-requests.ts'
import { SharingError } from './sharing-error-message.ts'

export interface RetainedCatalogPage {
  conversations: { id: string; title: string; archived: boolean }[]
  /** After which the next page begins. */
  next?: string
}

/** Reads the conversations that members could see while the project was shared. */
export class RetainedHistoryReader {
  readonly #send: SharingTransport
  readonly #codec: HostedProjectCodec

  constructor(send: SharingTransport, codec: HostedProjectCodec) {
    this.#send = send
    this.#codec = codec
  }

  async open(workspaceId: string, operationId: string, signal?: AbortSignal): Promise<RetainedHistory> {
    const channel = new RetainedHistoryChannel(this.#send, this.#codec, workspaceId, operationId)
    // Covers the constructor as well, so a page that fails its checks there also closes the
    // channel.
    try {
      const catalog = await readCatalog(channel, undefined, signal)
      return new RetainedHistory(channel, this.#codec, catalog)
    } catch (error) {
      channel.close()
      throw error
    }
  }
}

export class RetainedHistory {
  readonly initialPage: RetainedCatalogPage
  readonly #channel: RetainedHistoryChannel
  readonly #binding: WorkspaceHomeBinding
  readonly #history: SharedProjectHistory

  /**
   * Needs a channel that has already had one valid answer, since its binding is unset before that.
   */
  constructor(channel: RetainedHistoryChannel, codec: HostedProjectCodec, catalog: HostedConversationCatalog) {
    this.#channel = channel
    const { binding } = channel
    ensureReply(binding)
    this.#binding = decodeStrict(WorkspaceHomeBindingSchema, binding)
    // Comes after the binding is set, because #pageOf compares each conversation with the
    // binding's epoch.
    this.initialPage = this.#pageOf(catalog)
    this.#history = new SharedProjectHistory({
      requests: channel,
      codec,
      binding: this.#binding,
      // Adds no condition here. The channel itself tests each answer for its binding and for
      // having been closed.
      ensureCurrent: () => {},
      // Closing the history closes the channel, which is what makes later catalog calls fail too.
      onClose: () => channel.close(),
    })
  }

  async catalog(after?: string, signal?: AbortSignal): Promise<RetainedCatalogPage> {
    return this.#pageOf(await readCatalog(this.#channel, after, signal), after)
  }

  openConversation(id: string, signal?: AbortSignal): Promise<SharedConversationRead> {
    return this.#history.openConversation(id, signal)
  }

  readContent(conversation: SharedConversationRead, content: ContentRef, signal?: AbortSignal): Promise<Uint8Array> {
    return this.#history.readContent(conversation, content, signal)
  }

  downloadContent(
    conversation: SharedConversationRead,
    content: ContentRef,
    destination: ByteSink,
    signal?: AbortSignal,
  ): Promise<void> {
    return this.#history.downloadContent(conversation, content, destination, signal)
  }

  close(): void {
    this.#history.close()
  }

  /**
   * Refuses a page with a conversation at or before the cursor, so paging can't list one twice by
   * starting over. If the cursor is the first id and the page begins with that same id, the whole
   * page is rejected.
   */
  #pageOf({ conversations, nextAfterConversationId }: HostedConversationCatalog, after = ''): RetainedCatalogPage {
    const rows = conversations.map(({ conversationId, title, archived, head }) => {
      ensureReply(conversationId && conversationId.value > after)
      ensureReply(head?.homeEpoch === this.#binding.scope?.home?.homeEpoch)
      return { id: conversationId.value, title, archived }
    })
    return { conversations: rows, next: nextAfterConversationId?.value }
  }
}

/**
 * With 32 questions unsettled, the next one is refused at once instead of waiting.
 */
const MAX_PENDING = 32
const MAX_PENDING_BYTES = 1024 * 1024
/**
 * Counted from the call to request, so time spent waiting in the queue uses it up.
 */
const DEFAULT_TIMEOUT_MS = 30_000
const MAX_TIMEOUT_MS = 900_000

/** Asks the device as members have asked the home, one question after the other. */
export class RetainedHistoryChannel implements ProductRequests {
  readonly #send: SharingTransport
  readonly #codec: HostedProjectCodec
  readonly #workspaceId: string
  readonly #operationId: string
  #binding: Uint8Array | undefined
  #isClosed = false
  /**
   * Settles when the newest question has settled, and never rejects.
   */
  #last: Promise<unknown> = Promise.resolve()
  #pending = 0
  #pendingBytes = 0

  constructor(send: SharingTransport, codec: HostedProjectCodec, workspaceId: string, operationId: string) {
    this.#send = send
    this.#codec = codec
    this.#workspaceId = workspaceId
    this.#operationId = operationId
  }

  /** Of the first answer. All others must have the same. */
  get binding(): Uint8Array | undefined {
    return this.#binding
  }

  /**
   * Runs without an await up to the queueing, so calls are counted and lined up in the order they
   * are made.
   */
  async request(operation: ProductOperation, options: RequestOptions = {}): Promise<ProductResult> {
    const { signal, timeoutMs = DEFAULT_TIMEOUT_MS } = options
    this.#ensureOpen()
    throwIfReadAborted(signal)
    const requestId = crypto.randomUUID()
    const request = toBinary(
      HostedProductRequestSchema,
      create(HostedProductRequestSchema, { schemaVersion: 1, requestId: { value: requestId }, operation }),
    )
    this.#codec.validateHostedProductRequest(request)
    if (this.#pending >= MAX_PENDING || this.#pendingBytes + request.length > MAX_PENDING_BYTES) {
      throw new SharedProjectError(FAILURE.tooMuch)
    }
    // All checks that can throw stand before the counters go up. A throw after that, outside the
    // chain whose finally lowers them, would take up a place for good.
    if (!Number.isInteger(timeoutMs) || timeoutMs < 1 || timeoutMs > MAX_TIMEOUT_MS) {
      throw new Error('Invalid history read deadline')
    }
    const deadline = AbortSignal.timeout(timeoutMs)
    const either = signal ? AbortSignal.any([signal, deadline]) : deadline
    this.#pending++
    this.#pendingBytes += request.length
    const answer = this.#last
      .then(() => this.#ask(request, requestId, either))
      .finally(() => {
        this.#pending--
        this.#pendingBytes -= request.length
        request.fill(0)
      })
    // Swallows the failure for the queue alone, so the next question still runs. The caller gets
    // the failure through the returned promise.
    this.#last = answer.catch(() => {})
    // Giving up ends the caller's wait, but the question keeps its place and its count until
    // answer settles. If its turn comes later, #ask throws before sending anything.
    return abortableRead(answer, either)
  }

  close(): void {
    // Only sets the flag. Waiting questions fail when their turn comes, and an answer still on its
    // way is dropped when it arrives.
    this.#isClosed = true
  }

  async #ask(request: Uint8Array, requestId: string, signal: AbortSignal): Promise<ProductResult> {
    // Run before sending and again after the answer, since the caller may have given up or the
    // channel may have closed during either wait.
    const ensureWanted = () => {
      throwIfReadAborted(signal)
      this.#ensureOpen()
    }
    ensureWanted()
    // Sends a copy, because request wipes its own bytes once the question has settled.
    const action = { case: 'readArchiveHistory' as const, value: { request: request.slice() } }
    const { archiveHistory } = await this.#send(sharingRequest(this.#workspaceId, this.#operationId, action))
    ensureWanted()
    ensureReply(archiveHistory?.operationId?.value === this.#operationId)
    this.#checkBinding(archiveHistory.canonicalHomeBinding)
    this.#codec.validateHostedProductReply(archiveHistory.reply, requestId)
    const { result } = decodeReply(HostedProductReplySchema, archiveHistory.reply)
    // A failure reported in a valid reply keeps its code, unlike a malformed reply, which becomes
    // a SharingError.
    if (result.case === 'failure') throw new SharedProjectError(result.value.code)
    ensureReply(result.case)
    return result
  }

  #checkBinding(binding: Uint8Array): void {
    // Later bindings must match byte for byte, so even a changed revision within the same
    // workspace is refused.
    if (this.#binding) return ensureReply(sameBytes(this.#binding, binding))
    this.#codec.validateWorkspaceHomeBinding(binding)
    const { scope } = decodeStrict(WorkspaceHomeBindingSchema, binding)
    ensureReply(scope?.workspaceId?.value === this.#workspaceId)
    // Keeps its own copy, so later changes to the reply's bytes can't alter what others are
    // compared with.
    this.#binding = binding.slice()
  }

  #ensureOpen(): void {
    if (this.#isClosed) throw new Error('OWNER_HISTORY_CLOSED')
  }
}

async function readCatalog(
  requests: ProductRequests,
  after: string | undefined,
  signal: AbortSignal | undefined,
): Promise<HostedConversationCatalog> {
  // Without a cursor the field stays unset, which asks for the first page.
  const afterConversationId = after === undefined ? undefined : { value: after }
  const value = { limit: CATALOG_PAGE, afterConversationId }
  const result = await requests.request({ case: 'catalog', value }, { signal })
  ensureReply(result.case === 'catalog')
  return result.value
}

function ensureReply(condition: unknown): asserts condition {
  if (!condition) throw new SharingError('historyReplyInvalid')
}
