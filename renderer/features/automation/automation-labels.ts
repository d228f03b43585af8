import type { StateMark } from '../../shell/kit/state-marks.ts'
import { memberOf, messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { describeClock, timeFormat } from '../../shell/text/time-text.ts'
import { hasText, type MessageKey, translate, translateValue } from '../../shell/text/translate.ts'
import { systemTimeZone } from './automation-definition.ts'
import { AutomationFormError, dailyTimeOf } from './automation-form.ts'
import { type AutomationJob, type AutomationJobSchedule, AutomationProtocolError } from './automation-records.ts'

export function formatSchedule(schedule: AutomationJobSchedule): string {
  switch (schedule.kind) {
    case 'at':
      return translate('desktop.automation.scheduleLabel.once', { time: formatTimestamp(Date.parse(schedule.at)) })
    case 'every':
      return formatInterval(Math.max(1, Math.floor(schedule.everyMs)))
    case 'cron': {
      const { expr: rule, tz: zone } = schedule
      const daily = dailyTimeOf(rule)
      if (daily) {
        const time = describeClock(new Date(2000, 0, 1, daily.hour, daily.minute))
        return !zone || zone === systemTimeZone()
          ? translate('desktop.automation.scheduleLabel.daily', { time })
          : translate('desktop.automation.scheduleLabel.dailyInZone', { time, zone })
      }
      return zone
        ? translate('desktop.automation.scheduleLabel.cronInZone', { rule, zone })
        : translate('desktop.automation.scheduleLabel.cron', { rule })
    }
  }
}

function formatInterval(ms: number): string {
  if (ms === HOUR_MS) return translate('desktop.automation.scheduleLabel.hour')
  if (ms % HOUR_MS === 0) return translate('desktop.automation.scheduleLabel.hours', { count: ms / HOUR_MS })
  return ms % MINUTE_MS === 0
    ? translate('desktop.automation.scheduleLabel.minutes', { count: ms / MINUTE_MS })
    : translate('desktop.automation.scheduleLabel.milliseconds', { count: ms })
}

/** On the user's clock. */
export function formatTimestamp(time: number | undefined): string {
  return time !== undefined && Number.isFinite(time) && time > 0 ? timeFormat(TIMESTAMP).format(time) : '--'
}

export interface JobStatusBadge {
  class: 'off' | 'error' | 'ok' | 'warn' | 'pending'
  label: string
  mark: StateMark
  /** Why the last run failed. */
  reason?: string
  /** The conversation in which a question waits. */
  question?: string
}

export function resolveJobStatusBadge(
  { enabled, state, latestOccurrence, conversationId }: AutomationJob,
  waitsForUser: (conversationId?: string) => boolean,
): JobStatusBadge {
  const badge = (name: JobStatusBadge['class'], mark: StateMark, key: MessageKey) => ({
    class: name,
    mark,
    label: translate(key),
  })
  if (waitsForUser(conversationId)) {
    return { ...badge('warn', 'attention', 'desktop.automation.status.waitsForYou'), question: conversationId }
  }
  if (!enabled) return badge('off', 'off', 'desktop.automation.status.disabled')
  switch (state.lastRunStatus ?? state.lastStatus) {
    case 'error':
      return {
        ...badge('error', 'failed', 'desktop.automation.status.lastFailed'),
        reason: translateValue(
          'desktop.automation.failures',
          latestOccurrence?.error ?? '',
          {},
          translate('desktop.automation.failures.other'),
        ),
      }
    case 'ok':
      return badge('ok', 'reached', 'desktop.automation.status.ok')
    case 'skipped':
      return badge('warn', 'attention', 'desktop.automation.status.skipped')
    case undefined:
      return badge('pending', 'open', 'desktop.automation.status.pending')
  }
}

/** Why something couldn't be done. The device gives a reason, for which there are words here. */
export function describeRefusal(error: unknown, fallback: MessageKey): string {
  if (error instanceof AutomationFormError) return translate(error.key)
  if (error instanceof AutomationProtocolError) return translate('desktop.automation.unreadable')
  const reason = refusalReason(error)
  if (typeof reason === 'string' && hasText('desktop.automation.refusals', reason)) {
    return translateValue('desktop.automation.refusals', reason)
  }
  return messageOf(error) || translate(fallback)
}

/** The device's own word for it. */
export function refusalReason(error: unknown): unknown {
  return memberOf(memberOf(error, 'details'), 'reason')
}

const TIMESTAMP = { year: 'numeric', month: 'numeric', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const
const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
