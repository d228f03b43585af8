/*
 * Checks how dreams and the requests for them become one list of entries, and how two weeks of
 * growth activity are summed up. The helpers build records and requests at whole hours of one
 * fixed calendar, so each expected result can be worked out from the numbers in the test.
 */
import type { ManualDreamRequest } from '@quillstead/growth/growth-profile'
import { expect, test } from 'vitest'
import { addRequest, type DreamOutlook, mergeDreams, mergeEntries } from './dream-entries.ts'
import type { DreamRecord } from './evolution-records.ts'
import { summarizeGrowthActivity } from './growth-home-summary.ts'

/**
 * Hours above 23 run on into the next days: 24 is midnight of 2 January.
 */
const at = (hour: number): string => new Date(Date.UTC(2026, 0, 1, hour)).toISOString()

function dream(dreamJobId: string, hour: number, part: Partial<DreamRecord> = {}): DreamRecord {
  return {
    dreamJobId,
    state: 'completed',
    health: 'healthy',
    retryCount: 0,
    sourceRunIds: ['a'],
    proposalIds: ['b'],
    createdAt: at(hour),
    completedAt: at(hour),
    nextActionAt: null,
    manualRequestGeneration: 0,
    ...part,
  }
}

/**
 * It expires five hours after it is made, so one made at hour 4 is over at hour 9.
 */
function request(generation: number, hour: number): ManualDreamRequest {
  const times = { requestedAt: at(hour), expiresAt: at(hour + 5) }
  return { requestId: String(generation), generation, profileRevision: 1, ...times }
}

const NOTHING: DreamOutlook = { pendingSourceRunCount: 0n, lastDreamJobCreatedAt: null }

test('dreams stand in place of the requests that they answer', () => {
  const records = [
    dream('late', 9, { manualRequestGeneration: 3, proposalIds: [] }),
    dream('early', 8, { manualRequestGeneration: 3 }),
    dream('own', 7, { state: 'pending', health: 'recovering', completedAt: null, nextActionAt: at(9) }),
    dream('unlisted', 1, { manualRequestGeneration: 1 }),
  ]
  // Seen at hour 12, request 5 still waits and request 4 has expired. The dreams of generation 3
  // answer request 3 and leave no entry for the older request 2.
  const requests = [request(5, 11), request(4, 4), request(3, 6), request(2, 5)]
  const entries = mergeDreams(records, requests, at(12), NOTHING)
  // Newest first, by the hours 11, 7, 6, 4 and 1. Request 3 keeps its own hour 6, though its later
  // dream is from hour 9.
  expect(entries.map(({ id, result }) => [id, result])).toEqual([
    ['manual-dream:5', 'waiting-for-evidence'],
    ['own', 'retrying'],
    ['manual-dream:3', 'no-finding'],
    ['manual-dream:4', 'expired'],
    ['unlisted', 'found'],
  ])
})

test('what has come of a request isn’t hidden by the request', () => {
  const waiting = mergeDreams([], [request(1, 1)], at(2), NOTHING)
  const found = mergeDreams([dream('a', 2, { manualRequestGeneration: 1 })], [request(1, 1)], at(2), NOTHING)
  // Both lists hold the same id, and the outcome has to win whichever list comes first.
  expect(mergeEntries(waiting, found)).toEqual(found)
  expect(mergeEntries(found, waiting)).toEqual(found)
  expect(addRequest(found, request(2, 3), NOTHING).map(({ id }) => id)).toEqual(['manual-dream:2', 'manual-dream:1'])
})

// A dream at hour 2 puts the next one off until 02:30. After one at hour 1 that wait ended at
// 01:30, so only a pause is missing. Without tasks the last dream doesn't matter.
test.each([
  [0n, at(2), 'waiting-for-evidence', null],
  [29n, at(2), 'waiting-for-its-time', new Date(Date.parse(at(2)) + 30 * 60_000).toISOString()],
  [29n, at(1), 'waiting-for-a-pause', null],
  [29n, null, 'waiting-for-a-pause', null],
])('with %s tasks and the last dream at %s a request is %s', (pendingSourceRunCount, last, result, nextActionAt) => {
  const outlook = { pendingSourceRunCount, lastDreamJobCreatedAt: last }
  expect(mergeDreams([], [request(1, 2)], at(2), outlook)).toMatchObject([{ result, nextActionAt }])
  expect(addRequest([], request(1, 2), outlook)).toMatchObject([{ result, nextActionAt }])
})

test('two weeks of help are compared only if no hour is missing', () => {
  const days = Array.from({ length: 14 }, (_, day) => ({
    windowStartedAt: at(day * 24),
    windowEndedAt: at(day * 24 + 24),
    successfulUses: day,
  }))
  // The first week is 0 + 1 + … + 6 = 21, the second 7 + 8 + … + 13 = 70.
  expect(summarizeGrowthActivity(days)).toMatchObject({ previous: 21, current: 70, trend: days.slice(7) })
  expect(summarizeGrowthActivity([])).toBeNull()
  expect(() => summarizeGrowthActivity(days.slice(1))).toThrow('Growth activity must contain 14 rolling days')
  // This day runs from hour 72 to 97, which is 25 hours.
  const longer = days.with(3, { ...days[3]!, windowEndedAt: at(97) })
  expect(() => summarizeGrowthActivity(longer)).toThrow('Growth activity bucket must span 24 hours')
  // Hours 73 to 97 are a full day again, but the day before ends at 72 and leaves a gap.
  const shifted = days.with(3, { ...days[3]!, windowStartedAt: at(73), windowEndedAt: at(97) })
  expect(() => summarizeGrowthActivity(shifted)).toThrow('Growth activity buckets must be contiguous')
})
