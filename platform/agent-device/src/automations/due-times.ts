import type { AutomationGoalDefinition } from '@quillstead/agent-protocol/local_runtime'
import { Cron } from 'croner'

/** When something comes back. */
export type Timing = Pick<AutomationGoalDefinition, 'schedule' | 'timezone'>

/** The first time after that one; null when there is none any more. */
export function dueAfter({ schedule, timezone }: Timing, time: number): number | null {
  const when = schedule?.schedule
  switch (when?.case) {
    case 'onceAtUnixMs':
      return Number(when.value) > time ? Number(when.value) : null
    case 'interval': {
      const [every, anchor] = [Number(when.value.everyMillis), Number(when.value.anchorUnixMs)]
      return time < anchor ? anchor : anchor + (Math.floor((time - anchor) / every) + 1) * every
    }
    case 'cronExpression':
      return cron(when.value, timezone).nextRun(new Date(time))?.getTime() ?? null
    case undefined:
      return null
  }
}

/** The last time until that one, or that one itself. */
export function dueUntil({ schedule, timezone }: Timing, time: number): number | null {
  const when = schedule?.schedule
  switch (when?.case) {
    case 'onceAtUnixMs':
      return Number(when.value) > time ? null : Number(when.value)
    case 'interval': {
      const [every, anchor] = [Number(when.value.everyMillis), Number(when.value.anchorUnixMs)]
      return time < anchor ? null : anchor + Math.floor((time - anchor) / every) * every
    }
    case 'cronExpression':
      // It leaves out the time that it is asked about.
      return (
        cron(when.value, timezone)
          .previousRuns(1, new Date(time + 1))[0]
          ?.getTime() ?? null
      )
    case undefined:
      return null
  }
}

/** Fails on a rule that can't be read. */
export function cron(expression: string, timezone: string): Cron {
  return new Cron(expression, { mode: '5-part', timezone, paused: true })
}
