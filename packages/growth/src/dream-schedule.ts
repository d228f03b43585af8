import { Cron } from 'croner'
import { MIN_DREAM_SPACING_MINUTES } from './dream-spacing.ts'
import type { GrowthProfile, GrowthSettings } from './growth-profile.ts'

export { MIN_DREAM_SPACING_MINUTES }

/** What the device knows about when to dream. Times are ISO texts. */
export interface DreamScheduleInspection {
  /** The starts of the last 24 hours that nobody had asked for. */
  automaticQuotaConsumedAt: readonly string[]
  pendingSignalCount: bigint
  pendingSourceRunCount: bigint
  activeOrdinaryRun: boolean
  /** The id of the dream that goes on, if there is one. */
  activeDreamJob: string | null
  oldestPendingSignalAt: string | null
  newestPendingSignalAt: string | null
  lastDreamJobCreatedAt: string | null
}

export type DreamState = 'pending' | 'running' | 'completed' | 'failed' | 'cancelled'
export type DreamHealth = 'healthy' | 'recovering' | 'needs-attention'

/** What of a dream tells about the next one. */
export interface ScheduledDream {
  readonly state: DreamState
  readonly health: DreamHealth
  readonly nextActionAt: string | null
}

export interface DreamScheduleView {
  readonly state:
    | 'unavailable'
    | 'running'
    | 'disabled'
    | 'waiting-content'
    | 'waiting-quota'
    | 'waiting-idle'
    | 'waiting-quiet'
    | 'waiting-schedule'
    | 'waiting-sources'
    | 'ready'
  readonly health: DreamHealth
  readonly pendingSignalCount: number
  readonly pendingSourceRunCount: number
  readonly requiredSourceRunCount: number
  readonly automaticRunsLast24h: number
  readonly automaticRunLimit: number
  readonly activeOrdinaryRun: boolean
  readonly nextExpectedAt: string | null
}

/** When the agent dreams next by itself, and what it waits for. The device goes by it, and pages foretell it. */
export function deriveDreamSchedule(
  observedAt: string,
  inspection: DreamScheduleInspection,
  dreams: readonly ScheduledDream[],
  profile: GrowthProfile | null,
): DreamScheduleView {
  const now = timeOf(observedAt, 'Dream schedule observedAt')
  const quota = inspection.automaticQuotaConsumedAt
    .map((text) => timeOf(text, 'Dream automatic quota timestamp'))
    .sort((one, other) => one - other)
  const oldest = timeOrNull(inspection.oldestPendingSignalAt, 'oldest pending Dream signal')
  const newest = timeOrNull(inspection.newestPendingSignalAt, 'newest pending Dream signal')
  const lastCreated = timeOrNull(inspection.lastDreamJobCreatedAt, 'last Dream Job createdAt')
  const active = dreams.find(({ state }) => state === 'pending' || state === 'running')
  const settings = profile?.settings
  const base = {
    health: active?.health ?? 'healthy',
    pendingSignalCount: Number(inspection.pendingSignalCount),
    pendingSourceRunCount: Number(inspection.pendingSourceRunCount),
    requiredSourceRunCount: settings?.min_source_runs ?? 0,
    automaticRunsLast24h: quota.length,
    automaticRunLimit: settings?.max_jobs_per_day ?? 0,
    activeOrdinaryRun: inspection.activeOrdinaryRun,
  }
  const view = (state: DreamScheduleView['state'], next: number | null = null): DreamScheduleView => ({
    ...base,
    state,
    nextExpectedAt: next === null ? null : new Date(next).toISOString(),
  })

  if (!settings || profile.effective_policy.state === 'unavailable') {
    return { ...view('unavailable'), health: 'needs-attention' }
  }
  if (inspection.activeDreamJob !== null || active) {
    return { ...view('running'), nextExpectedAt: active?.nextActionAt ?? null }
  }
  if (!settings.automatic_dream_enabled) return view('disabled')
  if (inspection.pendingSignalCount === 0n || oldest === null || newest === null) return view('waiting-content')
  const reopening = quotaReopensAt(quota, settings)
  if (reopening !== null && reopening > now) return view('waiting-quota', reopening)
  if (inspection.activeOrdinaryRun) return view('waiting-idle')

  const hasEnoughSources = inspection.pendingSourceRunCount >= BigInt(settings.min_source_runs)
  const earliest = Math.max(
    cadenceBoundary(settings, oldest, newest, hasEnoughSources),
    lastCreated === null ? -Infinity : lastCreated + SPACING_MS,
    reopening ?? -Infinity,
  )
  if (!hasEnoughSources) return view('waiting-sources', earliest)
  if (earliest <= now) return { ...view('ready'), nextExpectedAt: observedAt }
  return view(settings.schedule_mode === 'adaptive' ? 'waiting-quiet' : 'waiting-schedule', earliest)
}

/** The next time of the day, or of the week, that the user prefers: the given one itself unless `strict`. */
export function nextScheduleSlot(settings: GrowthSettings, time: number, strict: boolean): number {
  const { schedule_mode, timezone, preferred_local_minute: minute, preferred_weekday } = settings
  const weekday = schedule_mode === 'weekly' ? preferred_weekday : '*'
  const rule = `${minute % 60} ${Math.floor(minute / 60)} * * ${weekday}`
  const slots = new Cron(rule, { mode: '5-part', timezone, paused: true })
  return slots.nextRun(new Date(strict ? time : time - 1))!.getTime()
}

const SPACING_MS = MIN_DREAM_SPACING_MINUTES * 60 * 1000
const DAY_MS = 24 * 60 * 60 * 1000

/** When enough of the starts are a day old; null while there may be another one. */
function quotaReopensAt(quota: readonly number[], { max_jobs_per_day }: GrowthSettings): number | null {
  const last = quota[quota.length - max_jobs_per_day]
  return last === undefined ? null : last + DAY_MS
}

/** After enough work the agent waits for a pause, after less of it for as long as the user lets it. */
function cadenceBoundary(settings: GrowthSettings, oldest: number, newest: number, hasEnoughSources: boolean): number {
  const forced = Math.max(oldest + settings.max_wait_seconds * 1000, newest + SPACING_MS)
  const boundary = hasEnoughSources ? Math.min(newest + settings.quiet_period_seconds * 1000, forced) : forced
  return settings.schedule_mode === 'adaptive' ? boundary : nextScheduleSlot(settings, boundary, false)
}

function timeOrNull(text: string | null, name: string): number | null {
  return text === null ? null : timeOf(text, name)
}

function timeOf(text: string, name: string): number {
  const time = Date.parse(text)
  if (Number.isNaN(time)) throw new Error(`${name} is no time`)
  return time
}
