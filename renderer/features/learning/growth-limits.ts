/*
 * Checks growth settings before they are saved and gives a message for each field at fault; an
 * empty object means that nothing was found. The table holds the ranges, and faultsOf adds the
 * time zone and the relation between two fields.
 */
import { MIN_DREAM_SPACING_MINUTES } from '@quillstead/growth/dream-schedule'
import type { GrowthSettings } from '@quillstead/growth/growth-profile'
import { growthText } from './growth-texts.ts'

/** Numbers, in the unit that the user reads them in. */
export const GROWTH_AMOUNTS = [
  { label: 'settings.minRuns', field: 'min_source_runs', unit: 1, min: 1, max: 100 },
  {
    label: 'settings.quietMinutes',
    field: 'quiet_period_seconds',
    unit: 60,
    min: MIN_DREAM_SPACING_MINUTES,
    max: 10_080,
  },
  { label: 'settings.maxWaitHours', field: 'max_wait_seconds', unit: 3600, min: 1, max: 720 },
  { label: 'settings.dailyLimit', field: 'max_jobs_per_day', unit: 1, min: 1, max: 24 },
] as const

/** What a field takes, for each that can't be saved as it is. */
export type GrowthFaults = Partial<Record<keyof GrowthSettings, string>>

export function faultsOf(settings: GrowthSettings): GrowthFaults {
  const faults: GrowthFaults = {}
  if (!isTimeZone(settings.timezone)) faults.timezone = growthText('settings.timezoneUnknown')
  for (const { field, unit, min, max } of GROWTH_AMOUNTS) {
    // Settings hold seconds where the unit isn't 1: 5400 / 3600 is 1.5 hours, which is in range.
    const amount = settings[field] / unit
    // Written as a negation so that NaN is a fault too.
    if (!(amount >= min && amount <= max)) faults[field] = growthText('settings.amountRange', { min, max })
  }
  const { schedule_mode, quiet_period_seconds: quiet, max_wait_seconds: wait } = settings
  if (schedule_mode === 'adaptive' && wait < quiet) {
    // A range fault found above is kept. With quiet 7200 and wait 3600 the least wait shown is 2
    // hours.
    faults.max_wait_seconds ??= growthText('settings.waitTooShort', { min: Math.ceil(quiet / 3600) })
  }
  return faults
}

function isTimeZone(name: string): boolean {
  try {
    // The constructor throws a RangeError for a zone it doesn't know.
    new Intl.DateTimeFormat('en', { timeZone: name })
    return true
  } catch {
    return false
  }
}
