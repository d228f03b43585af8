import { isCanonicalUuid } from '@quillstead/types/uuid'
import { AgentRuntimeDeviceCommandError, safeErrorCode, trustedAgentRuntimeError } from './command-error.ts'
import type { GetProductPort, Payload, Routes, SendToRenderer } from './handler-state.ts'
import { isPageId, normalizedSenderId } from './sender-id.ts'

export const AGENT_RUNTIME_RECORD_EVENT = 'agent-runtime-records'
export const AGENT_RUNTIME_CONVERSATION_CATALOG_EVENT = 'agent-runtime-conversation-catalog'

export interface StreamSubscriptionDependencies {
  port: GetProductPort
  sendToRenderer: SendToRenderer
  /** The page that shows surfaces when no page follows the conversation. */
  resolveSurfaceRenderer(): unknown
  createSubscriptionId(): string
  /** Milliseconds since 1970. */
  now(): number
  subscriptionTombstoneTtlMs: number
  maxSubscriptionTombstones: number
}

export interface StreamSubscriptions {
  readonly routes: Routes
  /** For a page that is gone: it hears nothing. */
  releaseSender(pageId: number): void
  /** Pages hear that their streams have ended, and go on from where they are with new ones. */
  releaseAll(reason: string): void
  /** The page that shows the conversation. */
  surfaceRendererForConversation(conversationId: unknown): number | null
}

/**
 * Pages follow conversations and their list. A page first takes a subscription and then activates it, so that it knows
 * the id before the first event comes.
 */
export function createStreamSubscriptions(dependencies: StreamSubscriptionDependencies): StreamSubscriptions {
  const { port, sendToRenderer, createSubscriptionId, now } = dependencies
  const subscriptions = new Map<string, Subscription>()
  /** Those released not long ago, oldest first. A page may end a stream that has just ended by itself. */
  const tombstones = new Map<string, Tombstone>()

  function subscribe(kind: StreamKind, payload: Payload, open: OpenStream): { subscriptionId: string } {
    const pageId = normalizedSenderId(payload.senderWebContentsId)
    const released = new AbortController()
    let drawnId: string | undefined
    const drawId = () => (drawnId ??= canonicalSubscriptionId(createSubscriptionId()))
    const subscription = { kind, pageId, released, isActive: false, ...open(released.signal, drawId) }
    const subscriptionId = drawId()
    pruneTombstones()
    if (subscriptions.has(subscriptionId) || tombstones.has(subscriptionId)) {
      throw new AgentRuntimeDeviceCommandError(`${kind.codePrefix}_SUBSCRIPTION_ID_COLLISION`)
    }
    subscriptions.set(subscriptionId, subscription)
    return { subscriptionId }
  }

  function subscribeRecords(payload: Payload): { subscriptionId: string } {
    const { conversationId, cursor } = payload
    return subscribe(RECORDS, payload, (signal, drawId) => {
      const id = drawId()
      const onConnected = () => tellConnected(id)
      return {
        stream: port().subscribeRecords(conversationId, cursor, signal, { onConnected }),
        conversationId: conversationKey(conversationId),
      }
    })
  }

  function activate(kind: StreamKind, payload: Payload): { subscriptionId: string; active: true } {
    const pageId = normalizedSenderId(payload.senderWebContentsId)
    const subscriptionId = canonicalSubscriptionId(payload.subscriptionId)
    const subscription = subscriptions.get(subscriptionId)
    const refuse = (why: string) => new AgentRuntimeDeviceCommandError(`${kind.codePrefix}_SUBSCRIPTION_${why}`)
    if (subscription?.pageId !== pageId) throw refuse('NOT_OWNED')
    if (subscription.kind !== kind) throw refuse('KIND_MISMATCH')
    if (subscription.isActive) throw refuse('ALREADY_ACTIVE')
    subscription.isActive = true
    void pump(subscriptionId, subscription)
    return { subscriptionId, active: true }
  }

  function unsubscribe(payload: Payload): { subscriptionId: string; released: true; alreadyReleased: boolean } {
    const subscriptionId = canonicalSubscriptionId(payload.subscriptionId)
    const pageId = normalizedSenderId(payload.senderWebContentsId)
    pruneTombstones()
    const subscription = subscriptions.get(subscriptionId)
    const owner = subscription ?? tombstones.get(subscriptionId)
    if (owner?.pageId !== pageId) throw new AgentRuntimeDeviceCommandError('RECORD_SUBSCRIPTION_NOT_OWNED')
    if (subscription) release(subscriptionId, subscription, 'renderer_release')
    return { subscriptionId, released: true, alreadyReleased: !subscription }
  }

  /** Never rejects: what goes wrong is told to the page. */
  async function pump(id: string, subscription: Subscription): Promise<void> {
    const { kind, released, stream } = subscription
    let reason = 'stream_completed'
    try {
      for await (const item of stream) {
        if (released.signal.aborted) return
        if (!tell(id, subscription, kind.item, { [kind.item]: item })) {
          reason = 'renderer_unavailable'
          released.abort()
          return
        }
      }
      if (!released.signal.aborted) tell(id, subscription, 'closed')
    } catch (failure) {
      reason = 'stream_failed'
      if (!released.signal.aborted) {
        tell(id, subscription, 'error', { error: safeStreamError(failure, kind.failureMessage) })
      }
    } finally {
      release(id, subscription, reason)
    }
  }

  function tellConnected(id: string): void {
    const subscription = subscriptions.get(id)
    if (!subscription?.isActive || subscription.released.signal.aborted) return
    if (!tell(id, subscription, 'connected')) subscription.released.abort()
  }

  function tell(subscriptionId: string, { kind, pageId }: Subscription, what: string, more?: object): boolean {
    const { event, schemaVersion } = kind
    return sendToRenderer(pageId, event, { schemaVersion, subscriptionId, kind: what, ...more })
  }

  /** The first release counts; a later one changes nothing. */
  function release(id: string, subscription: Subscription, reason: string): void {
    if (subscriptions.get(id) !== subscription) return
    subscriptions.delete(id)
    subscription.released.abort()
    tombstones.set(id, { pageId: subscription.pageId, releasedAtMs: now(), reason })
    pruneTombstones()
  }

  function pruneTombstones(): void {
    const { subscriptionTombstoneTtlMs, maxSubscriptionTombstones } = dependencies
    const expiry = now() - subscriptionTombstoneTtlMs
    for (const [id, { releasedAtMs }] of tombstones) if (releasedAtMs <= expiry) tombstones.delete(id)
    for (const id of tombstones.keys()) {
      if (tombstones.size <= maxSubscriptionTombstones) return
      tombstones.delete(id)
    }
  }

  return {
    routes: {
      agent_runtime_product_subscribe_records: subscribeRecords,
      agent_runtime_product_activate_records_subscription: (payload) => activate(RECORDS, payload),
      agent_runtime_product_unsubscribe_records: unsubscribe,
      agent_runtime_product_subscribe_conversation_catalog: (payload) =>
        subscribe(CATALOG, payload, (signal) => ({ stream: port().subscribeConversationCatalog(signal) })),
      agent_runtime_product_subscribe_conversation_catalog_v2: (payload) =>
        subscribe(CATALOG, payload, (signal) => ({
          stream: port().subscribeConversationCatalogV2(payload.lifecycle, signal),
        })),
      agent_runtime_product_activate_conversation_catalog_subscription: (payload) => activate(CATALOG, payload),
      agent_runtime_product_unsubscribe_conversation_catalog: unsubscribe,
    },

    releaseSender(pageId) {
      for (const [id, subscription] of subscriptions) {
        if (subscription.pageId === pageId) release(id, subscription, 'renderer_destroyed')
      }
    },

    releaseAll(reason) {
      for (const [id, subscription] of subscriptions) {
        if (subscription.isActive) tell(id, subscription, 'closed')
        release(id, subscription, reason)
      }
    },

    surfaceRendererForConversation(conversationId) {
      const wanted = conversationKey(conversationId)
      if (!isCanonicalUuid(wanted)) throw new AgentRuntimeDeviceCommandError('INVALID_CONVERSATION_ID')
      const latest = [...subscriptions.values()].findLast(
        (subscription) => subscription.conversationId === wanted && !subscription.released.signal.aborted,
      )
      const pageId = latest?.pageId ?? Number(dependencies.resolveSurfaceRenderer())
      return isPageId(pageId) ? pageId : null
    },
  }
}

interface Subscription {
  kind: StreamKind
  pageId: number
  isActive: boolean
  released: AbortController
  /** Opens the device's stream at its first item. */
  stream: AsyncIterable<unknown>
  /** Of record streams. */
  conversationId?: string
}

interface Tombstone {
  pageId: number
  releasedAtMs: number
  reason: string
}

type OpenStream = (
  signal: AbortSignal,
  /** The id of the subscription; always the same. */
  drawId: () => string,
) => Pick<Subscription, 'stream' | 'conversationId'>

interface StreamKind {
  event: string
  schemaVersion: string
  /** What one item is called in its event. */
  item: string
  codePrefix: string
  failureMessage: string
}

const RECORDS: StreamKind = {
  event: AGENT_RUNTIME_RECORD_EVENT,
  schemaVersion: 'quillstead.desktop.agent-runtime-record-stream.v1',
  item: 'record',
  codePrefix: 'RECORD',
  failureMessage: 'Agent Runtime record stream failed',
}

const CATALOG: StreamKind = {
  event: AGENT_RUNTIME_CONVERSATION_CATALOG_EVENT,
  schemaVersion: 'quillstead.desktop.agent-runtime-conversation-catalog-stream.v1',
  item: 'change',
  codePrefix: 'CATALOG',
  failureMessage: 'Agent Runtime Conversation catalog stream failed',
}

function canonicalSubscriptionId(value: unknown): string {
  if (isCanonicalUuid(value)) return value
  throw new AgentRuntimeDeviceCommandError('INVALID_RECORD_SUBSCRIPTION_ID')
}

function conversationKey(conversationId: unknown): string {
  return String(conversationId).trim().toLowerCase()
}

/** A stream's failure goes by no other hands, so everything in it is tested here. */
function safeStreamError(failure: unknown, untrustedMessage: string): object {
  const { message, runtimeCode, runtimeCategory, retryable, retryAfterMs, correlationId, resourceRef, details } =
    (failure ?? {}) as Partial<Record<string, unknown>>
  return {
    code: safeErrorCode(failure),
    message: trustedAgentRuntimeError(failure) ? String(message) : untrustedMessage,
    runtimeCode: optionalCode(runtimeCode),
    runtimeCategory: optionalCode(runtimeCategory),
    retryable: retryable === true,
    retryAfterMs: typeof retryAfterMs === 'number' || typeof retryAfterMs === 'string' ? retryAfterMs : null,
    correlationId: typeof correlationId === 'string' ? correlationId : null,
    resourceRef: plainSafeValue(resourceRef),
    details: plainSafeValue(details),
  }
}

function optionalCode(value: unknown): string | null {
  return typeof value === 'string' && /^[A-Z][A-Z0-9_]{1,95}$/.test(value) ? value : null
}

function plainSafeValue(value: unknown): unknown {
  try {
    return JSON.parse(JSON.stringify(value)) as unknown
  } catch {
    return null
  }
}
