import type { PayloadOf } from '@quillstead/types/desktop-commands'
import type { SubscriptionCommands } from '@quillstead/types/desktop-commands/agent'
import { isJsonObject } from '@quillstead/types/json-object'
import type { listenDesktopEvent } from '../../shell/bridge/desktop-bridge.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { StreamDeliveryQueue } from './delivery-queue.ts'
import type { InvokeCommand } from './device-commands.ts'
import { failureCodeOf } from './errors.ts'
import { streamErrorFrom } from './runtime-error-envelope.ts'

export interface StreamBridge {
  invoke: InvokeCommand
  listen: typeof listenDesktopEvent
}

type ProductSubscription = Extract<keyof SubscriptionCommands, `agent_runtime_product_${string}`>

export interface StreamKind {
  /** In the log. */
  name: string
  /** The failure of a stream that speaks another language. */
  mismatch: string
  event: string
  schemaVersion: string
  /** The kind of a delivery that brings an item, and the member that holds it. */
  item: 'record' | 'change'
  subscribe: ProductSubscription
  activate: ProductSubscription
  unsubscribe: ProductSubscription
}

export interface Subscription {
  kind: StreamKind
  /** Says what to follow. */
  payload?: { conversationId?: string; [field: string]: unknown }
  signal: AbortSignal
  onConnected?: () => void
}

/**
 * What the shell delivers to one subscription, until the signal aborts, the consumer leaves or the shell has closed it.
 * Nothing happens before the first item is asked for.
 */
export async function* subscriptionStream<Item>(
  { invoke, listen }: StreamBridge,
  { kind, payload, signal, onConnected }: Subscription,
): AsyncGenerator<Item, void, undefined> {
  if (signal.aborted) return
  const queue = new StreamDeliveryQueue<Item>(signal)
  let subscriptionId: string | undefined
  let stopListening = () => {}

  function take(delivery: unknown) {
    // The shell delivers nothing before it has been told to, and by then the id is known.
    if (!isJsonObject(delivery) || !subscriptionId || delivery.subscriptionId !== subscriptionId) return
    const item = delivery[kind.item]
    if (delivery.schemaVersion !== kind.schemaVersion) queue.fail(new Error(kind.mismatch))
    else if (delivery.kind === 'connected' && !signal.aborted) onConnected?.()
    else if (delivery.kind === kind.item && item) queue.push(item as Item)
    else if (delivery.kind === 'error' && isJsonObject(delivery.error)) queue.fail(streamErrorFrom(delivery.error))
    else if (delivery.kind === 'closed') queue.close()
  }

  try {
    stopListening = await listen(kind.event, ({ payload: delivery }) => take(delivery))
    const answer = await invoke(kind.subscribe, ...([payload] as PayloadOf<typeof kind.subscribe>))
    subscriptionId = answer.subscriptionId
    if (!(await isKnownToShell(invoke(kind.activate, { subscriptionId })))) return
    for (let next = await queue.next(); !next.done; next = await queue.next()) yield next.value
  } finally {
    stopListening()
    queue.close()
    if (subscriptionId) await release(subscriptionId)
  }

  async function release(id: string): Promise<void> {
    try {
      await isKnownToShell(invoke(kind.unsubscribe, { subscriptionId: id }))
    } catch (error) {
      const conversation = payload?.conversationId && { conversationId: payload.conversationId }
      const details = { ...conversation, subscriptionId: id, code: failureCodeOf(error) || 'UNKNOWN' }
      getLogger('DesktopAgentRuntimeClient').error(`${kind.name} subscription ownership cleanup failed`, error, details)
      throw error
    }
  }
}

/** The shell closes subscriptions when the device restarts, and forgets them after a while. */
async function isKnownToShell(command: Promise<unknown>): Promise<boolean> {
  try {
    await command
    return true
  } catch (error) {
    if (failureCodeOf(error).endsWith('_SUBSCRIPTION_NOT_OWNED')) return false
    throw error
  }
}
