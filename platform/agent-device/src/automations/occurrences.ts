/*
 * Turns the due times of automations into rows of the ledger and leads each row through its
 * states. A row starts as QUEUED, becomes CLAIMED when `claimDue` hands it to a worker under a
 * lease, and RUNNING when `begin` stores its conversation and run. `failClaim` puts a claimed row
 * back for later or settles it as failed; rows that come too late or meet an earlier one may end
 * as skipped. `recover` belongs before the first claim of a new process, as it takes claims back
 * without looking at their leases.
 */
import { randomUUID } from 'node:crypto'
import { fromBinary } from '@bufbuild/protobuf'
import {
  type AutomationClaimDueRequest,
  AutomationConcurrencyPolicy,
  type AutomationFailClaimRequest,
  type AutomationGoalDefinition,
  AutomationGoalDefinitionSchema,
  AutomationGoalStatus,
  AutomationLatenessPolicy,
  AutomationOccurrenceStatus as Status,
} from '@quillstead/agent-protocol/local_runtime'
import { DeviceFailure } from '../failure.ts'
import type { Ledger } from '../ledger/ledger.ts'
import { IS_OPEN, settleOccurrence } from '../ledger/occurrence-rows.ts'
import type { AutomationRow, OccurrenceRow } from '../ledger/tables/automations.ts'
import { dueAfter, dueUntil } from './due-times.ts'

/**
 * The times at which automations are due. The application asks for them, and sends each as a message; the ledger knows
 * them by the message's id, so that each runs once, whatever is killed in between.
 */
export interface Occurrences {
  /** For a new process: nobody works on claims any more, and the clock may have been corrected. */
  recover(): void
  claimDue(request: ClaimRequest): ClaimedOccurrences
  /** Does nothing once the run has begun. */
  failClaim(request: FailedClaim): void
  byMessage(messageId: string): OccurrenceRow | undefined
  /** Must be written together with the message. */
  begin(occurrence: OccurrenceRow, run: { conversationId: string; runId: string }): void
  /** The one that something has happened to last. */
  latest(automationId: string): OccurrenceRow | undefined
  /** Those that wait, are in hand, or run; oldest first. */
  open(automationId: string): OccurrenceRow[]
  add(automationId: string, scheduledAt: number, isByHand?: boolean): OccurrenceRow
  /** Has it handed out at once, instead of after a pause. */
  hurry(occurrence: OccurrenceRow): OccurrenceRow
}

export type ClaimRequest = Pick<AutomationClaimDueRequest, 'workerId' | 'leaseMillis' | 'limit'>
export type FailedClaim = Pick<AutomationFailClaimRequest, 'occurrenceId' | 'claimToken' | 'error' | 'retryAtUnixMs'>

export interface ClaimedOccurrences {
  claims: Claim[]
  /** Always in the future: whoever is told of a past time asks again at once, for ever. */
  nextDueAt: number | undefined
}

export interface Claim {
  occurrence: OccurrenceRow
  automation: AutomationRow
  /** A run to be called off first. */
  replaced: OccurrenceRow | undefined
}

/** The application asks once a minute. What is no later than that isn't late. */
const MIN_LATENESS_MS = 2 * 60 * 1000

/** What another attempt can't change is told at once. */
const LASTING_FAILURES: ReadonlySet<string> = new Set([
  'CONVERSATION_ARCHIVED',
  'CONVERSATION_NOT_FOUND',
  'WORKSPACE_SHARED',
])

export function createOccurrences({ store, now }: Ledger): Occurrences {
  // The condition goes into the SQL text as it stands, so data belongs in `values`. Clearing the
  // token makes a late `failClaim` for the old claim do nothing; the attempt count stays, and
  // running rows aren't touched.
  function free(condition: string, ...values: (string | number)[]): void {
    store.run(
      `UPDATE occurrence SET status = ${Status.QUEUED}, claim_token = NULL, worker = NULL, lease_until = NULL
        WHERE ${IS_OPEN} AND status = ${Status.CLAIMED} AND (${condition})`,
      ...values,
    )
  }

  /** What was missed while the computer slept comes once, and only if it isn't too late for that. */
  function addDue(automation: AutomationRow, time: number): void {
    const definition = definitionOf(automation)
    const { latenessPolicy, latenessWindowMillis } = definition
    // Several missed times shrink to the newest. With an hourly rule, a stored next run of 09:00
    // and a clock at 12:30, `dueUntil` gives 12:00, so one row stands for four times. The maximum
    // keeps the slot from falling before the stored next run, also when `dueUntil` finds nothing.
    const slot = Math.max(automation.next_run_at!, dueUntil(definition, time) ?? 0)
    const isCaughtUp = latenessPolicy === AutomationLatenessPolicy.CATCH_UP
    const patience = Math.max(MIN_LATENESS_MS, isCaughtUp ? Number(latenessWindowMillis) : 0)
    const occurrence = occurrences.add(automation.id, slot)
    // In that example the row is 30 minutes late, so it is skipped unless catching up allows a
    // window of at least 30 minutes.
    if (time - slot > patience) settleOccurrence(store, occurrence, { status: Status.SKIPPED }, time)
    setNextRun(automation, dueAfter(definition, time))
  }

  // Null ends the automation as COMPLETED, and `next_run_at <= ?` in `claimDue` can't match a
  // null. Otherwise it becomes ACTIVE whatever it was, so this is only for rows that have a next
  // run, as both callers select them.
  function setNextRun({ id }: AutomationRow, nextRun: number | null): void {
    const status = nextRun === null ? AutomationGoalStatus.COMPLETED : AutomationGoalStatus.ACTIVE
    store.run('UPDATE automation SET next_run_at = ?, status = ? WHERE id = ?', nextRun, status, id)
  }

  function handOut(occurrence: OccurrenceRow, request: ClaimRequest, time: number): Claim | undefined {
    const automation = store.first<AutomationRow>('SELECT * FROM automation WHERE id = ?', occurrence.automation)!
    // The first claim copies the definition into the row, so a later attempt uses the same one
    // even if the automation has been edited in between.
    const definition = occurrence.definition ?? automation.definition
    const earlier = occurrences.open(automation.id).filter(({ number }) => number < occurrence.number)
    const running = earlier.find(({ status }) => status === Status.RUNNING)
    const { concurrencyPolicy } = definitionOf({ definition })
    if (earlier.length > 0 && concurrencyPolicy === AutomationConcurrencyPolicy.SKIP) {
      settleOccurrence(store, occurrence, { status: Status.SKIPPED }, time)
      return undefined
    }
    // Only a single earlier one that runs can be replaced. With 5 running and 6 and 7 queued, 6 is
    // claimed and names 5 as replaced, while 7 has two before it and stays queued for a later
    // call.
    const isReplacing = concurrencyPolicy === AutomationConcurrencyPolicy.REPLACE && earlier.length === 1
    if (earlier.length > 0 && !(isReplacing && running)) return undefined

    store.run(
      `UPDATE occurrence SET status = ${Status.CLAIMED}, claim_token = ?, worker = ?, lease_until = ?,
        attempt = attempt + 1, definition = ?, updated_at = ? WHERE number = ?`,
      randomUUID(),
      request.workerId,
      time + Number(request.leaseMillis),
      definition,
      time,
      occurrence.number,
    )
    return { occurrence: occurrences.byMessage(occurrence.id)!, automation, replaced: running }
  }

  function nextDueAt(time: number): number | undefined {
    const { at } = store.first<{ at: number | null }>(
      `SELECT min(at) AS at FROM (
        SELECT min(next_run_at) AS at FROM automation WHERE next_run_at > ?1
        UNION ALL SELECT min(available_at) FROM occurrence
          WHERE ${IS_OPEN} AND status = ${Status.QUEUED} AND available_at > ?1)`,
      time,
    )!
    return at ?? undefined
  }

  const occurrences: Occurrences = {
    recover: () =>
      store.transaction(() => {
        free('TRUE')
        // After a clock correction a stored next run may no longer be the nearest, so those in the
        // future are computed anew. Those already past stay as they are, since `claimDue` must
        // still find them.
        for (const automation of store.all<AutomationRow>('SELECT * FROM automation WHERE next_run_at > ?', now())) {
          setNextRun(automation, dueAfter(definitionOf(automation), now()))
        }
      }),

    claimDue: (request) =>
      store.transaction(() => {
        const time = now()
        // Another worker's claims are taken back even while their lease lasts, one's own once it
        // has run out. This comes first, so that such rows are among the waiting ones of this same
        // call.
        free('worker <> ? OR lease_until <= ?', request.workerId, time)
        const due = store.all<AutomationRow>('SELECT * FROM automation WHERE next_run_at <= ?', time)
        for (const automation of due) addDue(automation, time)
        const waiting = store.all<OccurrenceRow>(
          `SELECT * FROM occurrence WHERE ${IS_OPEN} AND status = ${Status.QUEUED} AND available_at <= ?
            ORDER BY number`,
          time,
        )
        const claims: Claim[] = []
        // Oldest first, since `handOut` reads the earlier open rows anew each time: one claimed a
        // moment ago already holds back or skips the next of its automation. Rows that yield no
        // claim don't count towards the limit.
        for (const occurrence of waiting) {
          if (claims.length >= request.limit) break
          const claim = handOut(occurrence, request, time)
          if (claim) claims.push(claim)
        }
        return { claims, nextDueAt: nextDueAt(time) }
      }),

    failClaim: ({ occurrenceId, claimToken, error, retryAtUnixMs }) =>
      store.transaction(() => {
        const occurrence = occurrences.byMessage(occurrenceId)
        // A token that has been cleared or replaced belongs to an old claim, whose failure must
        // not touch the present one.
        if (occurrence?.status !== Status.CLAIMED || occurrence.claim_token !== claimToken) return
        if (retryAtUnixMs === undefined || LASTING_FAILURES.has(error)) {
          store.run('UPDATE automation SET last_run_at = ? WHERE id = ?', now(), occurrence.automation)
          return settleOccurrence(store, occurrence, { status: Status.FAILED, error }, now())
        }
        // Back to QUEUED, then held until the retry time, because `claimDue` takes only rows whose
        // `available_at` has come.
        free('id = ?', occurrenceId)
        store.run(
          'UPDATE occurrence SET available_at = ?, error = ?, updated_at = ? WHERE number = ?',
          Number(retryAtUnixMs),
          error,
          now(),
          occurrence.number,
        )
      }),

    byMessage: (messageId) => store.first<OccurrenceRow>('SELECT * FROM occurrence WHERE id = ?', messageId),

    begin({ number, automation, status }, { conversationId, runId }) {
      // This goes by the row passed in, not by the table, so the row must be fresh. QUEUED will do
      // as well: a lease may run out before the message is written.
      if (status !== Status.QUEUED && status !== Status.CLAIMED) {
        throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', 'This automation has been stopped in the meantime')
      }
      const time = now()
      store.run(
        `UPDATE occurrence SET status = ${Status.RUNNING}, conversation = ?, run = ?, error = NULL, claim_token = NULL,
          worker = NULL, lease_until = NULL, updated_at = ? WHERE number = ?`,
        conversationId,
        runId,
        time,
        number,
      )
      store.run('UPDATE automation SET last_run_at = ? WHERE id = ?', time, automation)
    },

    latest: (automationId) =>
      store.first<OccurrenceRow>(
        'SELECT * FROM occurrence WHERE automation = ? ORDER BY updated_at DESC, number DESC LIMIT 1',
        automationId,
      ),

    // The plus sign keeps SQLite from choosing an index on `automation` for this term, so that it
    // can go by the open rows instead.
    open: (automationId) =>
      store.all<OccurrenceRow>(
        `SELECT * FROM occurrence WHERE ${IS_OPEN} AND +automation = ? ORDER BY number`,
        automationId,
      ),

    add(automationId, scheduledAt, isByHand = false) {
      const id = randomUUID()
      const time = now()
      // `available_at` is never later than now, so a new row can be claimed at once, even in the
      // same transaction.
      store.run(
        `INSERT INTO occurrence
          (id, automation, status, scheduled_at, available_at, attempt, created_at, updated_at, is_by_hand)
          VALUES (?, ?, ${Status.QUEUED}, ?, ?, 0, ?, ?, ?)`,
        id,
        automationId,
        scheduledAt,
        Math.min(scheduledAt, time),
        time,
        time,
        Number(isByHand),
      )
      return occurrences.byMessage(id)!
    },

    hurry({ id }) {
      store.run('UPDATE occurrence SET available_at = ? WHERE id = ?', now(), id)
      return occurrences.byMessage(id)!
    },
  }
  return occurrences
}

export function definitionOf({ definition }: Pick<AutomationRow, 'definition'>): AutomationGoalDefinition {
  return fromBinary(AutomationGoalDefinitionSchema, definition)
}
