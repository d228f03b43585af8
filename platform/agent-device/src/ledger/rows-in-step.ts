/*
 * Turns one domain event into changes of the run, conversation and interaction rows, and passes
 * waits and endings on to the rows of chats, occurrences and uses. Two tables come first: one
 * gives the run's new status, the other says whether and how the conversation moves in the
 * catalog. The switch then adds what is particular to the event, building on both results. An
 * event that neither the tables nor the switch know changes nothing.
 */
import type { DomainEvent } from '@quillstead/agent-protocol/records'
import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import { RunStatus } from '@quillstead/agent-protocol/runtime'
import { timestampMs } from '@quillstead/agent-protocol/timestamp'
import { InteractionStatus } from '@quillstead/agent-protocol/tool_records'
import type { Store } from '../storage/store.ts'
import { answerChatWithRun, tellChatOfWait } from './channel-rows.ts'
import type { EntryOrigin, Place } from './entry-place.ts'
import { endUsesWithRun } from './experience-rows.ts'
import { endOccurrenceWithRun } from './occurrence-rows.ts'

/**
 * Leaves out the unset case, so that the tables below accept nothing but names of real events.
 */
type EventName = NonNullable<DomainEvent['event']['case']>

/** Changes the rows beside the records as an event says. Whatever can follow from records is written here alone. */
export function keepRowsInStep(store: Store, { event }: DomainEvent, place: Place & EntryOrigin): void {
  const { conversationId, runId = '', seq, at } = place
  if (event.case === undefined) return
  const status = RUN_STATUS[event.case]
  // Has to come before the switch, because it clears the wake time that some cases then set. Done
  // afterwards, it would leave an admitted run without one. For runCancelRequested the clearing is
  // all that happens to it: a run that is being called off no longer waits for a time.
  if (status !== undefined) store.run('UPDATE run SET status = ?, wake_at = NULL WHERE id = ?', status, runId)
  const effect = CATALOG_EFFECTS[event.case]
  // The events that store the revision further down, which are interactionRequested and the four
  // that end a run, all have an effect in the table, so the 0 never reaches a row through them.
  const revision = effect === undefined ? 0 : moveInCatalog(store, conversationId, at, effect)

  switch (event.case) {
    case 'conversationTitleChanged':
      store.run('UPDATE conversation SET title = ? WHERE id = ?', event.value.title, conversationId)
      break
    case 'conversationArchived':
      store.run('UPDATE conversation SET archived_at = ?, binding_seq = ? WHERE id = ?', at, seq, conversationId)
      break
    case 'messageRetracted':
      // The run marked here is the one the event names as its source, which need not be the run at
      // the event's own place.
      store.run('UPDATE run SET retracted_seq = ? WHERE id = ?', seq, event.value.sourceRunId!.value)
      store.run('UPDATE conversation SET binding_seq = ? WHERE id = ?', seq, conversationId)
      break
    case 'contextBranchCreated':
      store.run('UPDATE conversation SET binding_seq = ? WHERE id = ?', seq, conversationId)
      break
    case 'contextBranchActivated':
      store.run(
        'UPDATE conversation SET branch = ?, binding_seq = ? WHERE id = ?',
        event.value.branchId!.value,
        seq,
        conversationId,
      )
      break

    case 'runAdmitted':
    case 'runRecoveryRequested':
      // Zero lies before any present moment, so the run is due at once, whereas null gives it no
      // time at all.
      store.run('UPDATE run SET wake_at = 0 WHERE id = ?', runId)
      break
    case 'runStarted':
    case 'runResumed':
      store.run('UPDATE run SET attempt = ?, wait_reason = 0 WHERE id = ?', event.value.attemptNumber, runId)
      break
    case 'runWaiting':
      store.run('UPDATE run SET wait_reason = ? WHERE id = ?', event.value.waitReason, runId)
      tellChatOfWait(store, runId, event.value.waitReason, at)
      break
    case 'runRetryScheduled':
      // The status is already waiting. Without an earliest time the wake time is 0 and the
      // repetition is due at once; with one, it is that moment in milliseconds.
      store.run(
        'UPDATE run SET wait_reason = ?, wake_at = ? WHERE id = ?',
        RunWaitReason.RETRY_BACKOFF,
        event.value.notBefore ? timestampMs(event.value.notBefore) : 0,
        runId,
      )
      break
    case 'runFailed':
      // A failure without error details is kept as code 0 that does not pass.
      store.run(
        'UPDATE run SET error_code = ?, error_passes = ? WHERE id = ?',
        event.value.error?.code ?? 0,
        Number(event.value.error?.retryable ?? false),
        runId,
      )
      endRun()
      break
    case 'runCompleted':
    case 'runCancelled':
    case 'runInterrupted':
      endRun()
      break

    case 'interactionRequested': {
      const { interactionId, kind, expiresAt } = event.value
      store.run(
        `INSERT INTO interaction (id, run, invocation, kind, status, requested_seq, requested_revision, expires_at)
          VALUES (?, ?, '', ?, ?, ?, ?, ?)`,
        interactionId!.value,
        runId,
        kind,
        InteractionStatus.PENDING,
        seq,
        revision,
        timestampMs(expiresAt!),
      )
      break
    }
    case 'toolInvocationWaitingInteraction':
      // The interaction was inserted before its tool call was known here, and this event supplies
      // it. Interactions of the run that are already settled keep the call they had.
      store.run(
        'UPDATE interaction SET invocation = ? WHERE run = ? AND settled_seq IS NULL',
        event.value.invocationId!.value,
        runId,
      )
      break
    case 'interactionResponded':
    case 'interactionExpired':
    case 'interactionCancelled':
      // The answer makes a waiting run due but leaves its status alone; runResumed or runStarted
      // changes that later.
      store.run(
        'UPDATE interaction SET status = ?, settled_seq = ? WHERE id = ?',
        INTERACTION_STATUS[event.case],
        seq,
        event.value.interactionId!.value,
      )
      // A run that is to end has been called off already, and waits for nothing.
      store.run('UPDATE run SET wake_at = 0 WHERE id = ? AND status = ?', runId, RunStatus.WAITING)
      break
    default:
  }

  function endRun(): void {
    // Has to be written before the query below, which looks for children without an ended revision
    // and would otherwise count this run among them. With two sub-agents, the end of the first
    // still finds the second open and wakes nobody; the end of the second finds none and sets the
    // parent's wake time to 0. A parent that waits for something other than delegation is left
    // alone.
    store.run('UPDATE run SET ended_revision = ? WHERE id = ?', revision, runId)
    // The last of several sub-agents gives the run that waits for them back to the agent.
    store.run(
      `UPDATE run SET wake_at = 0 WHERE id = (SELECT parent FROM run WHERE id = ?)
        AND status = ${RunStatus.WAITING} AND wait_reason IN (${RunWaitReason.DELEGATION}, ${RunWaitReason.DELEGATION_GROUP})
        AND NOT EXISTS (SELECT 1 FROM run AS child WHERE child.parent = run.id AND child.ended_revision IS NULL)`,
      runId,
    )
    endOccurrenceWithRun(store, runId, event, at)
    endUsesWithRun(store, runId, event.case, at)
    answerChatWithRun(store, runId, at)
  }
}

/**
 * Gives a conversation the next position in the catalog. Positions keep up with the clock, so that they never start
 * again, even if the ledger has to.
 */
export function moveInCatalog(store: Store, conversationId: string, at: number, effect: CatalogEffect): number {
  // Taken over all conversations, so that no two share a position. In an empty table the maximum
  // is null and counting starts from 0.
  const last = store.first<{ revision: number }>('SELECT max(revision) AS revision FROM conversation')?.revision ?? 0
  // With the last position at 5000, an event at 8000 gets 8000. A second one in that same
  // millisecond gets 8001, and so does one after the clock was set back, since the last position
  // plus one is then the greater.
  const revision = Math.max(last + 1, at)
  store.run('UPDATE conversation SET revision = ?, changed_at = ? WHERE id = ?', revision, at, conversationId)
  if (effect === 'described') store.run('UPDATE conversation SET described_at = ? WHERE id = ?', at, conversationId)
  // Activity keeps a position and time of its own, which later changes of mere state do not touch.
  if (effect === 'active') {
    store.run('UPDATE conversation SET active_revision = ?, active_at = ? WHERE id = ?', revision, at, conversationId)
  }
  return revision
}

/** What the catalog shows differently. Activity brings the conversation to the front. */
export type CatalogEffect = 'state' | 'described' | 'active'

/**
 * An event that is missing here leaves the catalog as it is, even if it changes rows: creating or
 * activating a branch does so.
 */
const CATALOG_EFFECTS: { [Name in EventName]?: CatalogEffect } = {
  conversationCreated: 'active',
  conversationTitleChanged: 'described',
  conversationArchived: 'described',
  messageAccepted: 'active',
  messageRetracted: 'state',
  runAdmitted: 'state',
  runStarted: 'state',
  runResumed: 'state',
  runWaiting: 'state',
  runRetryScheduled: 'state',
  runRecoveryRequested: 'state',
  runCancelRequested: 'state',
  runCompleted: 'active',
  runFailed: 'active',
  runCancelled: 'active',
  runInterrupted: 'active',
  interactionRequested: 'active',
  interactionResponded: 'state',
  interactionExpired: 'state',
  interactionCancelled: 'state',
}

/**
 * Calling off has a status of its own, because the run goes on until runCancelled or another
 * ending arrives. A recovered run is queued again under the same row.
 */
const RUN_STATUS: { [Name in EventName]?: RunStatus } = {
  runAdmitted: RunStatus.QUEUED,
  runStarted: RunStatus.RUNNING,
  runResumed: RunStatus.RUNNING,
  runWaiting: RunStatus.WAITING,
  runRetryScheduled: RunStatus.WAITING,
  runRecoveryRequested: RunStatus.QUEUED,
  runCancelRequested: RunStatus.CANCELLING,
  runCompleted: RunStatus.COMPLETED,
  runFailed: RunStatus.FAILED,
  runCancelled: RunStatus.CANCELLED,
  runInterrupted: RunStatus.INTERRUPTED,
}

const INTERACTION_STATUS = {
  interactionResponded: InteractionStatus.RESPONDED,
  interactionExpired: InteractionStatus.EXPIRED,
  interactionCancelled: InteractionStatus.CANCELLED,
}
