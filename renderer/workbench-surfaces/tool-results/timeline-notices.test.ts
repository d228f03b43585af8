/*
 * Checks the reasons, titles and copy rule of the timeline, including codes that aren't known and
 * references that can't be shown.
 */
import { expect, test } from 'vitest'
import { anEntry } from '../../conversation/projections/entry.fixture.ts'
import type { RunFailure } from '../../conversation/domain/snapshot.ts'
import {
  isSettledMessageWithText,
  runFailureReasonKey,
  runFailureTitle,
  runRetryReasonKey,
} from './timeline-notices.ts'

const failure = { code: 'dependency_timeout', ledgerRecordId: 'r-1' } as RunFailure

test('failures have a reason, and a place where they are written down', () => {
  // Plain objects inherit 'constructor', so this shows that only own keys count as known codes.
  expect([runFailureReasonKey(failure), runFailureReasonKey({ code: 'constructor' })]).toEqual(['timeout', 'unknown'])
  expect([runRetryReasonKey(failure), runRetryReasonKey(undefined)]).toEqual(['timeout', 'dependencyUnavailable'])
  expect(runFailureTitle(failure)).toBe('dependency_timeout\nr-1')
  // The space rules the reference out, and the ledger id isn't tried in its place.
  expect(runFailureTitle({ ...failure, code: 'odd', diagnosticRef: 'a b' })).toBe('unknown')
})

test('only messages that are finished can be copied', () => {
  // Each entry after the first breaks one condition.
  const entries = [
    anEntry('a'),
    anEntry('a', { text: '' }),
    anEntry('a', { kind: 'tool' }),
    anEntry('a', { runStatus: 'running' }),
  ]
  expect(entries.map(isSettledMessageWithText)).toEqual([true, false, false, false])
})
