/*
 * Checks which state the dream schedule reports and when it expects the next dream, all against
 * one fixed clock. Rows override a base inspection in which a dream is due, so a row shows what
 * its change causes. The last table tests the search for a daily or weekly slot by itself.
 */
import { expect, test } from 'vitest'
import { deriveDreamSchedule, type DreamScheduleInspection, nextScheduleSlot } from './dream-schedule.ts'
import { unavailablePolicy } from './growth-profile.ts'
import { growthProfile, growthSettings } from './growth.fixture.ts'

const NOW = '2026-03-04T12:00:00.000Z'
const minutes = (count: number): string => new Date(Date.parse(NOW) + count * 60_000).toISOString()
const hours = (count: number): string => minutes(count * 60)

/** Five finished runs, the last one two hours ago. */
const WAITING: DreamScheduleInspection = {
  automaticQuotaConsumedAt: [],
  pendingSignalCount: 5n,
  pendingSourceRunCount: 5n,
  activeOrdinaryRun: false,
  activeDreamJob: null,
  oldestPendingSignalAt: hours(-5),
  newestPendingSignalAt: hours(-2),
  lastDreamJobCreatedAt: null,
}
const RUNNING = { state: 'running', health: 'recovering', nextActionAt: null } as const
/**
 * Out of order on purpose: the schedule has to sort the starts before it counts back from the
 * youngest.
 */
const USED_UP = { automaticQuotaConsumedAt: [hours(-2), hours(-20), hours(-4)] }
const OFF = { automatic_dream_enabled: false }
const FEW = { pendingSourceRunCount: 2n }

// Some rows meet two conditions to fix which check wins: running beats disabled, disabled beats
// missing content, and the quota beats an ordinary run. In the first `waiting-schedule` row,
// minute 750 is 12:30 in Berlin, 11:30 UTC and already past, so the spacing decides: 11:50 plus 30
// minutes is 12:20. In the last row the wait ran out seven hours ago, and 30 minutes after the
// newest signal gives minus 90; too few sources still keep it waiting.
test.each<[state: string, next: string | null, inspection?: object, settings?: object, dreams?: [typeof RUNNING]]>([
  ['ready', NOW],
  ['running', null, {}, OFF, [RUNNING]],
  ['disabled', null, { pendingSignalCount: 0n }, OFF],
  ['waiting-content', null, { pendingSignalCount: 0n }],
  // Two a day: the second youngest of the starts has to be a day old.
  ['waiting-quota', hours(20), { ...USED_UP, activeOrdinaryRun: true }],
  ['waiting-idle', null, { activeOrdinaryRun: true }],
  ['waiting-quiet', minutes(20), { lastDreamJobCreatedAt: minutes(-10) }],
  ['waiting-quiet', minutes(25), { newestPendingSignalAt: minutes(-5) }],
  [
    'waiting-schedule',
    minutes(20),
    { lastDreamJobCreatedAt: minutes(-10) },
    { schedule_mode: 'daily', preferred_local_minute: 750 },
  ],
  // 09:00 in Berlin.
  ['waiting-schedule', hours(20), {}, { schedule_mode: 'daily' }],
  ['waiting-sources', hours(19), FEW],
  ['waiting-sources', minutes(-90), { ...FEW, oldestPendingSignalAt: hours(-31) }],
])('%s until %s', (state, nextExpectedAt, inspection, settings, dreams = [] as never) => {
  const view = deriveDreamSchedule(NOW, { ...WAITING, ...inspection }, dreams, growthProfile(settings))
  expect(view).toMatchObject({ state, nextExpectedAt, health: state === 'running' ? 'recovering' : 'healthy' })
})

test('without a profile or a model nothing is promised, even while a dream goes on', () => {
  const profile = { ...growthProfile(), effective_policy: unavailablePolicy('model_or_policy_invalid') }
  // Null stands for the missing profile; the other has settings, but a policy that is unavailable.
  for (const known of [null, profile]) {
    const view = deriveDreamSchedule(NOW, WAITING, [RUNNING], known)
    expect(view).toMatchObject({ state: 'unavailable', health: 'needs-attention', nextExpectedAt: null })
  }
  // Times are parsed before any state is chosen, so a bad one throws even where the answer would
  // be `unavailable`.
  const broken = { ...WAITING, oldestPendingSignalAt: 'soon' }
  expect(() => deriveDreamSchedule(NOW, broken, [], profile)).toThrow('oldest pending Dream signal')
})

// Without strictness a slot at exactly the given time counts, because the search starts a
// millisecond earlier. The local time stays 09:00 across the clock change, so the UTC time moves
// from 08:00 to 07:00.
test.each<[mode: 'daily' | 'weekly', from: string, isStrict: boolean, slot: string]>([
  ['daily', '2026-03-04T07:59:00Z', false, '2026-03-04T08:00:00.000Z'],
  ['daily', '2026-03-04T08:00:00Z', false, '2026-03-04T08:00:00.000Z'],
  ['daily', '2026-03-04T08:00:00Z', true, '2026-03-05T08:00:00.000Z'],
  // Summer begins between them.
  ['daily', '2026-03-28T08:00:00Z', true, '2026-03-29T07:00:00.000Z'],
  ['weekly', '2026-03-02T09:00:00Z', false, '2026-03-09T08:00:00.000Z'],
  ['weekly', '2026-03-08T09:00:00Z', false, '2026-03-09T08:00:00.000Z'],
])('the %s time from %s, strictly: %s', (schedule_mode, from, isStrict, slot) => {
  const found = nextScheduleSlot(growthSettings({ schedule_mode }), Date.parse(from), isStrict)
  expect(new Date(found).toISOString()).toBe(slot)
})
