/*
 * Checks `dueAfter` and `dueUntil` against fixed instants, once per kind of schedule and across
 * both clock changes in Berlin. `timing` wraps a plain schedule in its protobuf message, and
 * `shown` turns results into ISO text so that a failed comparison can be read.
 */
import { create } from '@bufbuild/protobuf'
import { AutomationScheduleSchema } from '@quillstead/agent-protocol/local_runtime'
import { expect, test } from 'vitest'
import type { Schedule } from './automations.fixture.ts'
import { dueAfter, dueUntil } from './due-times.ts'

const timing = (schedule: Schedule, timezone = 'Europe/Berlin') => ({
  schedule: create(AutomationScheduleSchema, { schedule }),
  timezone,
})
const at = (text: string): number => Date.parse(text)
const shown = (time: number | null): string | null => (time === null ? null : new Date(time).toISOString())

test('what is due at night comes once on each day, also when clocks are changed', () => {
  const nightly = timing({ case: 'cronExpression', value: '30 2 * * *' })
  for (const [day, count] of [
    ['2026-03-28T12:00Z', 2],
    ['2026-10-24T12:00Z', 2],
  ] as const) {
    const slots: string[] = []
    // The start day goes in first, then `count` due times: 28, 29 and 30 March for the first case.
    // A time that came twice in one night, or a search that stood still, would repeat a date.
    for (let time = at(day); slots.length <= count; time = dueAfter(nightly, time)!)
      slots.push(shown(time)!.slice(0, 10))
    expect(new Set(slots).size).toBe(slots.length)
  }
})

test('the last time until now counts now itself, and the next one never does', () => {
  const eight = at('2026-01-05T08:00Z')
  const daily = timing({ case: 'cronExpression', value: '0 8 * * *' }, 'UTC')
  const hourly = timing({ case: 'interval', value: { everyMillis: 3_600_000n, anchorUnixMs: BigInt(eight) } })
  const once = timing({ case: 'onceAtUnixMs', value: BigInt(eight) })
  expect([daily, hourly, once].map((each) => shown(dueUntil(each, eight)))).toEqual(Array(3).fill(shown(eight)))
  expect([daily, hourly, once].map((each) => shown(dueAfter(each, eight)))).toEqual([
    '2026-01-06T08:00:00.000Z',
    '2026-01-05T09:00:00.000Z',
    null,
  ])
  // The cron rule is left out here, since it has no beginning and would find the day before.
  expect([hourly, once].map((each) => dueUntil(each, eight - 1))).toEqual([null, null])
  expect([hourly, once].map((each) => dueAfter(each, eight - 1))).toEqual([eight, eight])
})
