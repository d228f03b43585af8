/*
 * Checks how activity and run messages turn into records, and when a set of those records is
 * accepted as one consistent graph. Two builders fill in a valid message, lay the fields under
 * test over it and pass it through the real projection, so a test gets either a finished record or
 * the name of the field that was refused. The graph tests reuse those records as input for the
 * validator, which means that each of them has already passed the checks on single fields.
 */
import { create } from '@bufbuild/protobuf'
import { ErrorCode, ErrorCategory } from '@quillstead/agent-protocol/common'
import { ActivityKind } from '@quillstead/agent-protocol/conversation_records'
import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import {
  ActivityStatus,
  ProjectedActivitySchema,
  ProjectedRunSchema,
  RunStatus,
} from '@quillstead/agent-protocol/runtime'
import { describe, expect, it, test } from 'vitest'
import { projectedActivity, projectedRun, validateActivityRunGraph } from './activity-run-graph.ts'
import { content, contentRecord, id, refusedField, TIME, TIME_TEXT, uuid } from './messages.fixture.ts'

/**
 * The default is a root activity, which names itself as its root and has no parent. Fields in
 * `part` replace the defaults whole, without merging nested messages, and one given as undefined
 * clears its default.
 */
function activity(part: object = {}) {
  const message = {
    activityId: id(1),
    kind: ActivityKind.CHAT,
    status: ActivityStatus.ACTIVE,
    rootActivityId: id(1),
    policySnapshotRef: 'policy',
    startedAt: TIME,
  }
  return projectedActivity(create(ProjectedActivitySchema, { ...message, ...part }))
}

/**
 * The default run belongs to the activity that `activity()` builds, so the two together form the
 * smallest graph whose references resolve. It is running and unfinished, and therefore belongs in
 * the active list.
 */
function run(part: object = {}) {
  const message = { runId: id(2), activityId: id(1), status: RunStatus.RUNNING, admittedAt: TIME }
  return projectedRun(create(ProjectedRunSchema, { ...message, ...part }))
}

describe('an activity', () => {
  it('tells where it comes from', () => {
    const origins = {
      delegationOrigin: { delegationId: id(5), parentInvocationId: id(6) },
      coordinationOrigin: { mailboxMessageId: id(7), sourceConversationId: id(8), payloadRef: content(9) },
    }
    // Strict equality also fails on a key that is present but undefined, so this shows that the
    // parent, the finish time and the other optional fields are left out altogether.
    expect(activity(origins)).toStrictEqual({
      activity_id: uuid(1),
      kind: 'chat',
      status: 'active',
      root_activity_id: uuid(1),
      policy_snapshot_ref: 'policy',
      started_at: TIME_TEXT,
      delegation_origin: { delegation_id: uuid(5), parent_invocation_id: uuid(6) },
      coordination_origin: {
        mailbox_message_id: uuid(7),
        source_conversation_id: uuid(8),
        payload_ref: contentRecord(9),
      },
    })
  })

  // The two origin rows show how far a nested message gets: its ids are read in order, so an empty
  // coordination origin is refused for its mailbox message, before its conversation is looked at.
  test.each([
    [{ kind: 7 }, 'projected activity kind'],
    [{ status: 0 }, 'projected activity status'],
    [{ policySnapshotRef: '' }, 'activity policy_snapshot_ref'],
    [{ delegationOrigin: { delegationId: id(5) } }, 'delegation origin parent_invocation_id'],
    [{ coordinationOrigin: {} }, 'coordination mailbox_message_id'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => activity(part))).toBe(field)
  })
})

describe('a run', () => {
  const error = { code: ErrorCode.POLICY_DENIED, category: ErrorCategory.POLICY, safeMessage: 'Not allowed' }
  // The sequence is a bigint in the message and decimal text in the record, so 12n is expected
  // below as '12'.
  const failure = { error, ledgerRecordId: id(3), correlationId: id(4), conversationSequence: 12n }

  it('counts its attempts from 1', () => {
    // An attempt number of 0 is treated as absent, so `next_attempt_number` must not appear as a
    // key, while 2 is kept as it is.
    expect(run({ attemptNumber: 2, nextAttemptNumber: 0 })).toStrictEqual({
      run_id: uuid(2),
      activity_id: uuid(1),
      status: 'running',
      attempt_number: 2,
      admitted_at: TIME_TEXT,
    })
  })

  it('tells what it failed of, or what it retries after', () => {
    const record = {
      error: { code: 'policy_denied', category: 'policy', safe_message: 'Not allowed', retryable: false },
      ledger_record_id: uuid(3),
      correlation_id: uuid(4),
      conversation_sequence: '12',
    }
    // A terminal failure is accepted only together with the status FAILED, so both are set here.
    const failed = run({ status: RunStatus.FAILED, finishedAt: TIME, terminalFailure: failure })
    expect(failed.terminal_failure).toStrictEqual(record)
    const retrying = run({
      status: RunStatus.WAITING,
      waitReason: RunWaitReason.RETRY_BACKOFF,
      retryFailure: { ...failure, error: { ...error, retryable: true, diagnosticRef: 'd1' } },
    })
    // The same error gains only the flag and the reference. In the first record `retryable` is
    // false although the message did not set it, so defaults have to be written out.
    expect(retrying.retry_failure?.error).toStrictEqual({ ...record.error, retryable: true, diagnostic_ref: 'd1' })
  })

  it('tells what its recovery needs', () => {
    const waiting = { status: RunStatus.WAITING, waitReason: RunWaitReason.RECOVERY_REQUIRED }
    const needed = run({ ...waiting, recoveryErrorCode: ErrorCode.CREDENTIAL_REFRESH_REQUIRED })
    expect([needed.wait_reason, needed.recovery_error_code]).toEqual([
      'recovery_required',
      'credential_refresh_required',
    ])
    // The wait reason alone is not enough here: without an error code that says what to repair,
    // the run is refused.
    expect(() => run(waiting)).toThrow('Repair wait has no closed Runtime error code')
  })

  it('has no reason to wait for its budget, and then none to recover either', () => {
    const waiting = { status: RunStatus.WAITING, waitReason: RunWaitReason.BUDGET }
    // A budget wait is a known reason without a word, so the key is dropped and the run is still
    // accepted.
    expect(run(waiting)).not.toHaveProperty('wait_reason')
    expect(() => run({ ...waiting, recoveryErrorCode: ErrorCode.POLICY_DENIED })).toThrow(
      'Recovery code outside a repair wait',
    )
  })

  const failed = { status: RunStatus.FAILED, finishedAt: TIME }
  // Several rows carry more than one mistake, to pin the order of the checks. The state comes
  // before the contents, so an empty failure on a cancelled run is refused for its state. Within a
  // failure the sequence comes first, then the error, then the ids: sequence 0n with an empty
  // error reports the provenance, and a missing error with a missing correlation id reports the
  // error.
  test.each([
    [{ status: RunStatus.CANCELLED, terminalFailure: {} }, 'run terminal_failure state'],
    [{ status: RunStatus.WAITING, waitReason: RunWaitReason.APPROVAL, retryFailure: {} }, 'run retry_failure state'],
    [{ ...failed, terminalFailure: { ...failure, conversationSequence: 0n, error: {} } }, 'run failure provenance'],
    [{ ...failed, terminalFailure: { ...failure, error: undefined, correlationId: undefined } }, 'run failure error'],
    [{ ...failed, terminalFailure: { ...failure, error: { ...error, code: 0 } } }, 'run failure error'],
    [{ ...failed, terminalFailure: { ...failure, error: { ...error, safeMessage: '' } } }, 'run failure error'],
    [{ ...failed, terminalFailure: { ...failure, ledgerRecordId: {} } }, 'run failure ledger_record_id'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => run(part))).toBe(field)
  })
})

describe('the graph', () => {
  // The runs below form a chain across two activities: `done` runs in the root, `delegated` runs
  // in this child with `done` as its parent, and `waiting` runs in the root again.
  const child = activity({ activityId: id(10), parentActivityId: id(1) })
  const done = run({ runId: id(20), status: RunStatus.INTERRUPTED, finishedAt: TIME })
  const delegated = run({ runId: id(21), activityId: id(10), parentRunId: id(20), delegationId: id(5) })
  const waiting = run({
    runId: id(22),
    status: RunStatus.WAITING,
    waitReason: RunWaitReason.RETRY_BACKOFF,
    retryFailure: {
      error: { code: 27, category: 5, safeMessage: 'No answer' },
      ledgerRecordId: id(3),
      correlationId: id(4),
      conversationSequence: 1n,
    },
  })

  it('holds when everything refers to one another', () => {
    // Clones share no objects with the runs, so this passes only if the active list is compared by
    // value, down into the nested retry failure. The child also stands before its parent, which
    // shows that activities may come in any order.
    const copies = structuredClone([delegated, waiting])
    expect(() => validateActivityRunGraph([child, activity()], [done, delegated, waiting], copies)).not.toThrow()
  })

  // In the second row the active list repeats the same two runs, so the duplicate name is the only
  // thing left to refuse.
  test.each([
    ['two activities of one name', [activity(), activity()], [], []],
    ['two runs of one name', [activity()], [run(), run()], [run(), run()]],
  ])('is refused with %s', (_, activities, runs, active) => {
    expect(refusedField(() => validateActivityRunGraph(activities, runs, active))).toBe(
      'projection activity/run identity',
    )
  })

  // The first two rows name an activity that is not in the list. The other two set status and
  // finish time at odds: a waiting activity that has finished, and a cancelled one that has not.
  test.each([
    { rootActivityId: id(9) },
    { parentActivityId: id(9) },
    { status: ActivityStatus.WAITING, finishedAt: TIME },
    { status: ActivityStatus.CANCELLED },
  ])('is refused with an activity of %o', (part) => {
    expect(refusedField(() => validateActivityRunGraph([activity(part)], [], []))).toBe('projection activity graph')
  })

  // A delegation without a parent run is refused, and so is a cancelling run with a finish time,
  // since cancelling does not count as ended. The active list is empty throughout, which would be
  // wrong for the running rows, but the graph check throws first.
  test.each([
    { activityId: id(9) },
    { parentRunId: id(9) },
    { delegationId: id(5) },
    { status: RunStatus.INTERRUPTED },
    { status: RunStatus.CANCELLING, finishedAt: TIME },
  ])('is refused with a run of %o', (part) => {
    expect(refusedField(() => validateActivityRunGraph([activity()], [run(part)], []))).toBe('projection run graph')
  })

  // The expected list is `delegated` and then `waiting`, in the order of `runs`. The last row has
  // all expected members with equal values and one more, which only a count of the keys can tell.
  test.each([
    ['in another order', [waiting, delegated]],
    ['with one missing', [delegated]],
    ['with one that has ended', [done, delegated, waiting]],
    ['with another state', [{ ...delegated, status: 'queued' as const }, waiting]],
    ['with a key more', [{ ...delegated, attempt_number: 1 }, waiting]],
  ])('is refused with the active runs %s', (_, active) => {
    const runs = [done, delegated, waiting]
    expect(refusedField(() => validateActivityRunGraph([activity(), child], runs, active))).toBe(
      'projection active run index',
    )
  })
})
