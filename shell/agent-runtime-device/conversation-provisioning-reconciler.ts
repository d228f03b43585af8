import type { ConversationKind, ConversationLifecycle } from '@quillstead/types/conversations'
import { changeTimeOf, NOTHING_SEEN, type SeenConversationsStore } from './seen-conversations.ts'

export interface ProvisioningReconcilerOptions {
  productPort: ProvisioningPort
  /** What the same service has heard before, also from earlier starts. */
  seen?: SeenConversationsStore
  logger?: Partial<Pick<Console, 'warn'>>
  schedule?: (run: () => void, delayMs: number) => NodeJS.Timeout
  cancelSchedule?: (timer: NodeJS.Timeout) => void
  /** The first retry waits twice as long, each further one twice as long as the last. */
  retryMs?: number
  maxRetryMs?: number
}

interface ProvisioningPort {
  listConversations(options: { lifecycle: ConversationLifecycle; page_size: number; after?: object }): Promise<{
    conversations: readonly { conversation_id: string; kind: ConversationKind; updated_at?: string }[]
    next_cursor?: object
  }>
  reconcileDesktopConversationProvisioning(conversationId: string): Promise<{ status: string }>
}

export interface ProvisioningStatus {
  readonly running: boolean
  readonly scheduled: boolean
  readonly resolvedConversationCount: number
  readonly lastFailureCode: string
  readonly closed: boolean
}

/**
 * Tells the cloud of the private conversations that the device has created. It finds its work in the device's own list
 * rather than in a queue, so nothing is lost with the shell. Nobody waits for it, and its failures reach nobody.
 */
export class DeviceConversationProvisioningReconciler {
  readonly #port: ProvisioningPort
  readonly #logger: Partial<Pick<Console, 'warn'>>
  readonly #schedule: NonNullable<ProvisioningReconcilerOptions['schedule']>
  readonly #cancelSchedule: (timer: NodeJS.Timeout) => void
  readonly #retryMs: number
  readonly #maxRetryMs: number
  readonly #seen: SeenConversationsStore | undefined
  readonly #pending = new Set<string>()
  /** Settled for good, as long as this reconciler lives. */
  readonly #resolved = new Set<string>()
  #discoveryRequired = true
  /** Of the conversations that were looked through the newest change. */
  #upTo = 0
  #retryDelay: number
  #lastFailureCode = ''
  #timer: NodeJS.Timeout | null = null
  #pass: Promise<void> | null = null
  #closed = false

  constructor(options: ProvisioningReconcilerOptions) {
    const { productPort, retryMs = 2000, maxRetryMs = 60_000 } = options
    if (!productPort?.listConversations || !productPort.reconcileDesktopConversationProvisioning) {
      throw new TypeError('Device Conversation provisioning reconciler requires Product owners')
    }
    if (!Number.isSafeInteger(retryMs) || retryMs < 1 || !Number.isSafeInteger(maxRetryMs) || maxRetryMs < retryMs) {
      throw new TypeError('Device Conversation provisioning reconciler requires bounded retry timing')
    }
    this.#port = productPort
    this.#seen = options.seen
    this.#logger = options.logger ?? console
    this.#schedule = options.schedule ?? ((run, delayMs) => setTimeout(run, delayMs).unref())
    this.#cancelSchedule = options.cancelSchedule ?? clearTimeout
    this.#retryMs = retryMs
    this.#maxRetryMs = maxRetryMs
    this.#retryDelay = retryMs
  }

  start(): ProvisioningStatus {
    this.#passAfter(0)
    return this.status()
  }

  enqueue(conversationId: string): void {
    if (this.#closed || this.#resolved.has(conversationId)) return
    this.#pending.add(conversationId)
    this.#passAfter(0)
  }

  status(): ProvisioningStatus {
    return Object.freeze({
      running: this.#pass !== null,
      scheduled: this.#timer !== null,
      resolvedConversationCount: this.#resolved.size,
      lastFailureCode: this.#lastFailureCode,
      closed: this.#closed,
    })
  }

  /** Lets the call under way end. A stopped reconciler can't be started again. */
  async stop(): Promise<ProvisioningStatus> {
    this.#closed = true
    if (this.#timer) this.#cancelSchedule(this.#timer)
    this.#timer = null
    await this.#pass
    return this.status()
  }

  #passAfter(delayMs: number): void {
    if (this.#closed || this.#timer || this.#pass) return
    this.#timer = this.#schedule(() => {
      this.#timer = null
      this.#pass = this.#runPass()
    }, delayMs)
  }

  /** Never rejects. */
  async #runPass(): Promise<void> {
    const hasConverged = await this.#sweep()
    this.#pass = null
    if (hasConverged) {
      this.#retryDelay = this.#retryMs
      this.#lastFailureCode = ''
      if (this.#pending.size > 0) this.#passAfter(0)
    } else {
      this.#retryDelay = Math.min(this.#retryDelay * 2, this.#maxRetryMs)
      this.#passAfter(this.#retryDelay)
    }
  }

  /** Offers each pending conversation once, and tells whether none is left for a retry. */
  async #sweep(): Promise<boolean> {
    try {
      if (this.#discoveryRequired) await this.#discover()
      this.#discoveryRequired = false
    } catch (error) {
      this.#recordFailure(error)
      return false
    }
    let hasConverged = true
    // What is enqueued meanwhile waits for the next pass.
    const offered = [...this.#pending]
    for (const conversationId of offered) {
      if (this.#closed) break
      if (await this.#isSettled(conversationId)) {
        this.#pending.delete(conversationId)
        this.#resolved.add(conversationId)
      } else hasConverged = false
    }
    await this.#remember()
    return hasConverged
  }

  async #discover(): Promise<void> {
    const { upTo, unfinished } = (await this.#seen?.read()) ?? NOTHING_SEEN
    for (const id of unfinished) this.#pending.add(id)
    let latest = upTo
    for (const lifecycle of ['active', 'archived'] as const) {
      let after: object | undefined
      do {
        if (this.#closed) return
        const page = await this.#port.listConversations({ lifecycle, page_size: 100, ...(after && { after }) })
        for (const conversation of page.conversations) {
          const { conversation_id, kind } = conversation
          const changedAt = changeTimeOf(conversation)
          latest = Math.max(latest, changedAt)
          const isNews = upTo === 0 || changedAt >= upTo
          if (isNews && kind === 'direct' && !this.#resolved.has(conversation_id)) this.#pending.add(conversation_id)
        }
        // The newest change comes first.
        const oldest = page.conversations.at(-1)
        after = oldest && changeTimeOf(oldest) < upTo ? undefined : page.next_cursor
      } while (after)
    }
    this.#upTo = latest
  }

  /** A conversation that is created later has changed later. */
  async #remember(): Promise<void> {
    try {
      if (!this.#closed) await this.#seen?.write({ upTo: this.#upTo, unfinished: [...this.#pending] })
    } catch (error) {
      this.#recordFailure(error)
    }
  }

  /** A failure that would only repeat itself settles a conversation too, until the next start. */
  async #isSettled(conversationId: string): Promise<boolean> {
    try {
      const { status } = await this.#port.reconcileDesktopConversationProvisioning(conversationId)
      if (status !== 'acknowledged' && status !== 'not_desktop_owned') this.#recordFailure({ code: INVALID_RESULT })
      return true
    } catch (error) {
      this.#recordFailure(error)
      return !isRetryable(error)
    }
  }

  /** A run of failures with one code is logged once. */
  #recordFailure(error: unknown): void {
    const code = failureCode(error)
    if (code === this.#lastFailureCode) return
    this.#lastFailureCode = code
    this.#logger.warn?.('[agent-runtime-device] Device Conversation provisioning reconciliation deferred', code)
  }
}

const INVALID_RESULT = 'DEVICE_CONVERSATION_RECONCILIATION_INVALID'

const RETRYABLE_CODES: readonly string[] = [
  'DEPENDENCY_UNAVAILABLE',
  'DEVICE_CONTROL_PLANE_TIMEOUT',
  'DEVICE_CONTROL_PLANE_UNAVAILABLE',
  'PRODUCT_SESSION_UNAVAILABLE',
]

function isRetryable(error: unknown): boolean {
  const { retryable } = (error ?? {}) as { retryable?: unknown }
  return typeof retryable === 'boolean' ? retryable : RETRYABLE_CODES.includes(failureCode(error))
}

function failureCode(error: unknown): string {
  const { code } = (error ?? {}) as { code?: unknown }
  const isCode = typeof code === 'string' && /^[A-Z][A-Z0-9_]{1,95}$/.test(code)
  return isCode ? code : 'DEVICE_CONVERSATION_RECONCILIATION_FAILED'
}
