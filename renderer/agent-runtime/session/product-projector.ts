import type { ProductConversation } from '@quillstead/types/conversations'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { ProductProjection } from '@quillstead/types/projection'
import type { ConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import { projectRuntimeConversationSnapshot } from '../../conversation/ledger/conversation-snapshot.ts'
import type { DurableProjectionUpdate } from '../../conversation/ledger/durable-projection.ts'
import { RuntimeLedgerProjector } from '../../conversation/ledger/ledger-projector.ts'
import { RuntimeMessageProjectionCache } from '../../conversation/ledger/message-cache.ts'
import { eventTypeOf } from '../../conversation/ledger/projection-authority.ts'
import type {
  HistoryMerge,
  LedgerProjectionChange,
  ProjectionConnectivity,
} from '../../conversation/ledger/projection-types.ts'
import { identifierOf } from '../../conversation/ledger/wire-readers.ts'
import { firstTextLatencySampler } from '../../shell/diagnostics/first-text-latency.ts'

/** How the ledger's view of a conversation stands at the moment. */
export interface ConversationState {
  view: ProductConversation
  conversationSequence: string
  connectivity: ProjectionConnectivity
  /** The last snapshot: what is the same in the next one stays the same object. */
  previous?: ConversationSnapshot
}

/**
 * Remembers what each message has become for the screen, so that one word more in an answer costs only that answer. Plain
 * fields only: another projector's take their place when the conversation is read anew.
 */
export class RuntimeProductProjector extends RuntimeLedgerProjector {
  messageCache = new RuntimeMessageProjectionCache()
  /** When the first words and actions have arrived, by the record that brought them. */
  responseReceivedAt = new WeakMap<ProductLedgerRecord, number>()

  override async installSnapshot(snapshot: ProductProjection, signal: AbortSignal): Promise<void> {
    this.messageCache.invalidateFrom(0)
    await super.installSnapshot(snapshot, signal)
  }

  override async mergeHistoricalSnapshot(
    snapshot: ProductProjection,
    signal: AbortSignal,
    isCurrent?: () => boolean,
  ): Promise<HistoryMerge> {
    const outcome = await super.mergeHistoricalSnapshot(snapshot, signal, isCurrent)
    if (outcome === 'merged') this.messageCache.invalidateFrom(0)
    return outcome
  }

  override async apply(record: ProductLedgerRecord, signal: AbortSignal): Promise<LedgerProjectionChange> {
    const receivedAt = firstTextLatencySampler.now()
    let changed = this.#touchedArtifacts(record)
    try {
      const change = await super.apply(record, signal)
      changed = REARRANGING.has(eventTypeOf(record)) ? [0] : [...changed, ...this.#changedBy(record, change)]
      if (receivedAt !== undefined && (change.responseText || change.responseAction)) {
        this.responseReceivedAt.set(record, receivedAt)
      }
      return change
    } catch (error) {
      changed = [0]
      throw error
    } finally {
      this.messageCache.invalidateFrom(Math.min(...changed))
    }
  }

  /** Tells how soon the agent has answered. */
  observeResponse(update: DurableProjectionUpdate): void {
    if (update.kind !== 'record') return
    const { change, record } = update
    const { conversation_id: conversationId, run_id: runId } = record
    if (!runId) return
    const receivedAt = this.responseReceivedAt.get(record)
    if (change.responseText) firstTextLatencySampler.received({ conversationId, runId }, receivedAt)
    if (change.responseAction) firstTextLatencySampler.action({ conversationId, runId }, receivedAt)
    this.responseReceivedAt.delete(record)
  }

  projectConversation(state: ConversationState): ConversationSnapshot {
    return projectRuntimeConversationSnapshot({
      ...state,
      messages: this.messages,
      projectedRuns: this.runs,
      projectedActivities: this.activities,
      activeRunIds: this.activeRunIds,
      messageCache: this.messageCache,
    })
  }

  /** Where artifacts stand that may change or move: the one that is told of, and notes that a tool is writing. */
  #touchedArtifacts({ payload }: ProductLedgerRecord): number[] {
    const named = payload.kind === 'domain_event' ? identifierOf(payload.data.artifact_id) : undefined
    return [...this.artifactMessages]
      .filter(([id, { entry }]) => id === named || entry.authoring?.status === 'generating')
      .map(([, { messageIndex }]) => messageIndex)
  }

  /** The messages that the record concerns. A question gets its run only when that is admitted. */
  #changedBy({ run_id, payload }: ProductLedgerRecord, change: LedgerProjectionChange): number[] {
    const isAdmission = payload.kind === 'domain_event' && payload.event_type === 'run_admitted'
    const question = isAdmission
      ? this.messages.findLastIndex(({ type, extra_data }) => type === 'user' && extra_data?.run_id === run_id)
      : -1
    const { messageIndex, messagesChangedFrom } = change
    return [messageIndex, messagesChangedFrom, this.runMessageIndex(run_id), question].filter(
      (index) => index !== undefined && index >= 0,
    ) as number[]
  }
}

/** After these any message may look different. */
const REARRANGING: ReadonlySet<string | undefined> = new Set([
  'message_imported',
  'message_retracted',
  'coordination_context_projected',
  'delegation_context_projected',
])
