/*
 * Writes events and output frames as records, numbered per conversation, and tells those who wait
 * or listen once they are committed. An append takes the next place from the conversation's head,
 * builds the record, stores it and moves the head, all in one transaction. An event first brings
 * the other rows in step, and the run is read after that; a frame skips this step. Waiters and
 * listeners live in memory only, so they end with the process while the records stay.
 */
import { createHash, randomUUID } from 'node:crypto'
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { CausationIdSchema, CorrelationIdSchema } from '@quillstead/agent-protocol/common'
import {
  DomainEventSchema,
  type LedgerRecord,
  LedgerRecordSchema,
  OutputFrameSchema,
} from '@quillstead/agent-protocol/records'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import { v5 } from 'uuid'
import type { Store } from '../storage/store.ts'
import type { EntryOrigin, Place } from './entry-place.ts'
import { keepRowsInStep, moveInCatalog } from './rows-in-step.ts'
import type { ConversationRow, RunRow } from './tables/conversations.ts'

/**
 * The event is required here, so an append without one doesn't compile.
 */
export type NewEvent = NonNullable<MessageInitShape<typeof DomainEventSchema>['event']>
export type NewFrame = MessageInitShape<typeof OutputFrameSchema>

/** Everything that has happened in all conversations. What is written here stays. */
export interface Ledger {
  readonly store: Store
  now(): number
  /** Writes an event down, and what follows from it for the rows beside the records. */
  append(origin: EntryOrigin, event: NewEvent): Place
  /**
   * Needs a run, and leaves the rows beside the records alone except for the conversation's head
   * and the run's count. `onEvent` listeners don't hear of it.
   */
  appendFrame(origin: EntryOrigin & { runId: string }, frame: NewFrame): Place
  conversation(id: string): ConversationRow | undefined
  run(id: string): RunRow | undefined
  /** Shows a conversation anew to all who watch the catalog, when something besides records has changed. */
  refreshInCatalog(conversationId: string): void
  /** Told of each event after its commit. */
  onEvent(listener: (conversationId: string) => void): void
  /** Told of each record after its commit, also where a text grows. Answers how to stop. */
  onRecord(listener: (conversationId: string) => void): () => void
  /** Resolves with the next commit that concerns one of the conversations, or any when none is named. */
  nextCommit(conversationId: string | null, signal: AbortSignal): Promise<void>
}

/** The only one there is: conversations don't move between devices. */
export const HOME_EPOCH = 1n
const RECORD_SCHEMA = 'quillstead.ledger-record.v1'

export function createLedger(store: Store, now: () => number): Ledger {
  // Keyed by conversation, with null for those who wait for any. An event wakes both its
  // conversation's set and the null one, a frame only the former.
  const waiting = new Map<string | null, Set<() => void>>()
  const listeners: ((conversationId: string) => void)[] = []
  const followers = new Set<(conversationId: string) => void>()

  function wake(conversationId: string | null): void {
    const resolvers = waiting.get(conversationId)
    // Removed before the resolvers run, so whoever waits from now on starts a new set. Each
    // resolver also deletes itself from the old set, which a Set allows during `forEach`.
    waiting.delete(conversationId)
    resolvers?.forEach((resolve) => resolve())
  }

  // Call it in the transaction that also inserts, or two records could get the same sequence. With
  // the head at 7 and time 1000, and the clock set back to 990, the next place is sequence 8 at
  // time 1000.
  function nextPlace(conversationId: string): Place & { conversation: ConversationRow } {
    const conversation = ledger.conversation(conversationId)
    if (!conversation) throw new Error('A record needs its conversation')
    // Pages sort by time, so a clock that was set back must not change the order.
    return { seq: conversation.head + 1, at: Math.max(now(), conversation.head_at), conversation }
  }

  function insert(
    { conversationId, runId, participantId, correlationId, causationId }: EntryOrigin,
    { seq, at, conversation }: ReturnType<typeof nextPlace>,
    payload: NewPayload,
    payloadBytes: Uint8Array,
  ): Place {
    const run = runId === undefined ? undefined : ledger.run(runId)
    // Refuses an unknown run as well as one that belongs to another conversation.
    if (runId !== undefined && run?.conversation !== conversationId) throw new Error('A record needs its run')

    const record = recordOf({ conversation, run, place: { seq, at }, payload, payloadBytes, participantId })
    if (causationId !== undefined) record.causationId = create(CausationIdSchema, { value: causationId })
    // An id given with the origin replaces the one that `recordOf` took from the run or made up.
    if (correlationId !== undefined) record.correlationId = create(CorrelationIdSchema, { value: correlationId })
    const isFrame = Number(payload.case === 'outputFrame')
    store.run(
      'INSERT INTO record (conversation, seq, run, is_frame, bytes) VALUES (?, ?, ?, ?, ?)',
      conversationId,
      seq,
      runId ?? null,
      isFrame,
      toBinary(LedgerRecordSchema, record),
    )
    store.run('UPDATE conversation SET head = ?, head_at = ? WHERE id = ?', seq, at, conversationId)
    // Comes after the record is built, because `ofRun` numbers it from the old count: with 4
    // records the new one gets run sequence 5, and then the count becomes 5. Frames count too.
    if (run) store.run('UPDATE run SET records = records + 1 WHERE id = ?', run.id)
    // Whoever is woken will read the store, so the record has to be committed by then.
    store.afterCommit(() => {
      wake(conversationId)
      followers.forEach((follower) => follower(conversationId))
      // Frames stop here: a growing text wakes those who follow its conversation, but not those
      // who wait for any conversation or listen for events.
      if (isFrame) return
      wake(null)
      listeners.forEach((listener) => listener(conversationId))
    })
    return { seq, at }
  }

  const ledger: Ledger = {
    store,
    now,

    append: (origin, event) =>
      store.transaction(() => {
        const message = create(DomainEventSchema, { event })
        const place = nextPlace(origin.conversationId)
        // Needs the place, so that is taken first, and comes before `insert`, which reads the run
        // as these changes leave it.
        keepRowsInStep(store, message, { ...origin, ...place })
        const payload = { case: 'domainEvent', value: message } as const
        return insert(origin, place, payload, toBinary(DomainEventSchema, message))
      }),

    appendFrame: (origin, frame) =>
      store.transaction(() => {
        const message = create(OutputFrameSchema, frame)
        const payload = { case: 'outputFrame', value: message } as const
        return insert(origin, nextPlace(origin.conversationId), payload, toBinary(OutputFrameSchema, message))
      }),

    conversation: (id) => store.first<ConversationRow>('SELECT * FROM conversation WHERE id = ?', id),
    run: (id) => store.first<RunRow>('SELECT * FROM run WHERE id = ?', id),

    refreshInCatalog: (conversationId) =>
      store.transaction(() => {
        // Only the time is used. No record is written and the head stays, so the sequence computed
        // with it is still free for the next record.
        moveInCatalog(store, conversationId, nextPlace(conversationId).at, 'state')
        store.afterCommit(() => wake(null))
      }),

    onEvent: (listener) => void listeners.push(listener),

    onRecord(listener) {
      // The same function may follow twice.
      const follower = (conversationId: string): void => listener(conversationId)
      followers.add(follower)
      return () => void followers.delete(follower)
    },

    // Registers at once, since a promise's executor runs synchronously: a caller that takes the
    // promise first and reads the store afterwards misses no commit in between. An abort resolves
    // it too instead of rejecting, so the caller has to look at the signal to tell the two apart.
    nextCommit(conversationId, signal) {
      return new Promise((resolve) => {
        if (signal.aborted) return resolve()
        const resolvers = waiting.get(conversationId) ?? new Set()
        waiting.set(conversationId, resolvers)
        const done = (): void => {
          resolvers.delete(done)
          // After a wake, a new set may already stand under the same key. Comparing the sets keeps
          // a late call from throwing out the new waiters.
          if (resolvers.size === 0 && waiting.get(conversationId) === resolvers) waiting.delete(conversationId)
          // Without this, a signal that outlives many waits would gather a listener for each.
          signal.removeEventListener('abort', done)
          resolve()
        }
        resolvers.add(done)
        signal.addEventListener('abort', done)
      })
    },
  }
  return ledger
}

/**
 * `payloadBytes` has to be the encoding of the value in `payload`: it is only hashed, and nothing
 * here checks that the two match.
 */
export interface RecordParts {
  conversation: ConversationRow
  run: RunRow | undefined
  place: Place
  payload: NewPayload
  payloadBytes: Uint8Array
  participantId?: string
}

/**
 * Builds the record without storing it. The record id is random, so the same parts give a
 * different record each time. The participant is the one given, else the run's, else the
 * conversation's agent.
 */
export function recordOf({
  conversation,
  run,
  place,
  payload,
  payloadBytes,
  participantId,
}: RecordParts): LedgerRecord {
  const time = timestampFromMs(place.at)
  return create(LedgerRecordSchema, {
    schemaVersion: RECORD_SCHEMA,
    recordId: { value: randomUUID() },
    tenantId: { value: conversation.tenant },
    conversationId: { value: conversation.id },
    conversationSeq: BigInt(place.seq),
    homeEpoch: HOME_EPOCH,
    ...(run && ofRun(run)),
    participantId: { value: participantId ?? run?.participant ?? conversation.agent_participant },
    occurredAt: time,
    committedAt: time,
    correlationId: { value: run?.correlation ?? randomUUID() },
    payloadHash: { value: createHash('sha256').update(payloadBytes).digest() },
    payload,
  })
}

type NewPayload = Exclude<LedgerRecord['payload'], { case: undefined }>

/**
 * The attempt id is derived from the run id and the attempt number, so attempt 2 of a run has the
 * same id in all its records without being stored. Attempt 0 has none. The run id serves as the
 * namespace, so it must be a valid UUID.
 */
function ofRun({ id, activity, records, attempt }: RunRow) {
  return {
    activityId: { value: activity },
    runId: { value: id },
    runSeq: BigInt(records + 1),
    attemptId: attempt === 0 ? undefined : { value: v5(String(attempt), id) },
  }
}
