/*
 * Translates stored automations into what others read: a summary for the agent, a line of text for
 * the schedule, and a structured schedule for pages. Both schedule forms branch on the same case,
 * so a new kind of schedule needs a branch in each. Times are stored in milliseconds and become
 * clock text in the automation's own time zone.
 */
import {
  type AutomationGoalDefinition,
  AutomationGoalStatus,
  AutomationOccurrenceStatus as Status,
} from '@quillstead/agent-protocol/local_runtime'
import type { AutomationJobSchedule } from '@quillstead/types/interaction-documents'
import { definitionOf } from '../../automations/occurrences.ts'
import type { AutomationRow, OccurrenceRow } from '../../ledger/tables/automations.ts'

/** An automation as the agent knows it, with the times of the user's clock. */
export function jobOf(automation: AutomationRow, latest: OccurrenceRow | undefined) {
  const definition = definitionOf(automation)
  const { name, timezone } = definition
  return {
    id: automation.id,
    name,
    schedule: scheduleText(definition),
    timezone,
    enabled: automation.status === AutomationGoalStatus.ACTIVE,
    next_run: clockTime(automation.next_run_at, timezone),
    last_run: clockTime(automation.last_run_at, timezone),
    last_status: latest && WORDS[latest.status],
  }
}

export function scheduleText({ schedule, timezone }: AutomationGoalDefinition): string {
  const when = schedule?.schedule
  switch (when?.case) {
    case 'onceAtUnixMs':
      return `once, ${clockTime(Number(when.value), timezone)}`
    case 'interval':
      // 5,400,000 milliseconds divided by 60,000 gives “every 90 minutes”.
      return `every ${Number(when.value.everyMillis) / 60_000} minutes`
    default:
      // A definition without a schedule also ends here and reads as “cron ” with nothing after it.
      return `cron ${when?.value ?? ''}`
  }
}

/** For pages, which have words of their own for it. */
export function askedSchedule({ schedule, timezone }: AutomationGoalDefinition): AutomationJobSchedule {
  // Unlike the text form, this one needs a schedule to be set and throws without it.
  const when = schedule!.schedule
  switch (when.case) {
    case 'onceAtUnixMs':
      return { kind: 'at', at: new Date(Number(when.value)).toISOString() }
    case 'interval':
      return { kind: 'every', everyMs: Number(when.value.everyMillis) }
    default:
      return { kind: 'cron', expr: when.value ?? '', tz: timezone }
  }
}

export function objectiveOf({ objective }: AutomationGoalDefinition): string {
  return Buffer.from(objective).toString()
}

/**
 * Null becomes undefined, so JSON leaves the field out. Time 0 in UTC reads “1970-01-01 00:00”.
 */
function clockTime(time: number | null, timeZone: string): string | undefined {
  // Swedes write dates as machines do.
  return time === null
    ? undefined
    : new Date(time).toLocaleString('sv-SE', { timeZone, dateStyle: 'short', timeStyle: 'short' })
}

/**
 * Several states share a word, so the agent can't tell queued from claimed, or skipped from
 * cancelled. A status without an entry gives undefined.
 */
const WORDS: Readonly<Record<number, string>> = {
  [Status.QUEUED]: 'waiting',
  [Status.CLAIMED]: 'waiting',
  [Status.RUNNING]: 'running',
  [Status.SUCCEEDED]: 'ok',
  [Status.FAILED]: 'error',
  [Status.SKIPPED]: 'skipped',
  [Status.CANCELLED]: 'skipped',
}
