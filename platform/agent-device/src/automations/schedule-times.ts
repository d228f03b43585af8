/*
 * Turns the time that a tool call gives into the schedule that automations store. `timingOf` makes
 * sure that there is exactly one kind of time, and `scheduleOf` converts it. Bad dates come back
 * as a `ToolFailure` whose words tell the caller what to give instead.
 */
import type { MessageInitShape } from '@bufbuild/protobuf'
import { type AutomationGoalDefinition, AutomationScheduleSchema } from '@quillstead/agent-protocol/local_runtime'
import { create } from '@bufbuild/protobuf'
import { ToolFailure } from '../tool-contract/tool-failure.ts'

/** One of them. */
export interface Time {
  at?: string
  every_minutes?: number
  cron?: string
}

export function timingOf(time: Time, timezone: string): Pick<AutomationGoalDefinition, 'schedule' | 'timezone'> {
  const { at, every_minutes: minutes, cron } = time
  // Only undefined counts as left out: an empty string is still given, and so is 0.
  const given = [at, minutes, cron].filter((one) => one !== undefined)
  if (given.length !== 1) throw new ToolFailure('Give one of at, every_minutes and cron')
  return { schedule: create(AutomationScheduleSchema, { schedule: scheduleOf(time) }), timezone }
}

function scheduleOf({
  at,
  every_minutes: minutes,
  cron,
}: Time): MessageInitShape<typeof AutomationScheduleSchema>['schedule'] {
  if (at !== undefined) return { case: 'onceAtUnixMs', value: BigInt(momentOf(at)) }
  if (cron !== undefined) return { case: 'cronExpression', value: cron.trim() }
  // `BigInt` throws on a fraction, so minutes must be whole. As the anchor is now, 30 minutes
  // means 1,800,000 ms and a first run half an hour from now.
  const every = BigInt(minutes!) * 60_000n
  return { case: 'interval', value: { everyMillis: every, anchorUnixMs: BigInt(Date.now()) } }
}

const DAY_MS = 24 * 60 * 60 * 1000

/** On the user's clock. Days that no month has would become others. */
function momentOf(text: string): number {
  // Seconds may be written but are dropped, so 08:00:45 means 08:00.
  const parts = /^(\d{4})-(\d\d)-(\d\d)[T ](\d\d):(\d\d)(?::\d\d)?$/.exec(text.trim())?.slice(1).map(Number)
  if (parts) {
    const [year, month, day, hour, minute] = parts as [number, number, number, number, number]
    // `Date` rolls over instead of failing: 2026-02-30 becomes 2 March, which the comparison of
    // month and day then catches.
    const date = new Date(year, month - 1, day, hour, minute)
    if (date.getMonth() === month - 1 && date.getDate() === day && hour < 24 && minute < 60) {
      // Models often err in the year. What was due within a day is still done.
      if (date.getTime() < Date.now() - DAY_MS) throw new ToolFailure(`${text} has passed: it is ${String(new Date())}`)
      return date.getTime()
    }
  }
  throw new ToolFailure(`${text} is no date and time such as 2026-03-01T08:00`)
}

/** In containers the system may name a zone that no date function knows. */
export function systemZone(): string {
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions()
  try {
    // Made only for its error: an unknown zone throws a RangeError here.
    new Intl.DateTimeFormat('en', { timeZone })
    return timeZone
  } catch {
    return 'UTC'
  }
}
