import { expect, test } from 'vitest'
import { aRun } from './conversation.fixture.ts'
import type { ConversationEntry } from './entry.ts'
import { rollUpEntryStatus, runRetryAndRecovery } from './run-roll-ups.ts'
import type { RunWait } from './snapshot.ts'

test.for<[RunWait, object]>([
  [{ reason: 'retry_backoff' }, {}],
  [{ reason: 'retry_backoff', nextAttempt: 3, resumeNotBefore: 0 }, { runRetry: { nextAttempt: 3, retryAt: 0 } }],
  [
    { reason: 'recovery_required', recoveryErrorCode: 'NO_KEY' },
    { runRecovery: { action: 'retry_dependency', code: 'NO_KEY' } },
  ],
  [{ reason: 'input', nextAttempt: 3 }, {}],
])('tells how a run goes on that waits for %o', ([wait, expected]) => {
  expect(runRetryAndRecovery(aRun('run', { status: 'waiting', wait }))).toStrictEqual(expected)
  expect(runRetryAndRecovery(aRun('run', { status: 'waiting_approval', wait }))).toStrictEqual({})
})

type Statuses = Pick<ConversationEntry, 'status' | 'runStatus'>[]

test.for<[string, Statuses]>([
  ['partial', [{ status: 'completed', runStatus: 'interrupted' }, { status: 'completed' }]],
  [
    'pending',
    [
      { status: 'failed', runStatus: 'failed' },
      { status: 'completed', runStatus: 'waiting_approval' },
    ],
  ],
  ['failed', [{ status: 'streaming' }, { status: 'failed' }]],
  ['streaming', [{ status: 'pending' }, { status: 'streaming' }]],
  ['completed', [{ status: 'cancelled' }, { status: 'completed' }]],
  ['cancelled', []],
])('shows several entries as %s', ([expected, entries]) => {
  expect(rollUpEntryStatus(entries)).toBe(expected)
})
