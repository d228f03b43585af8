import type { StateMark } from '../../shell/kit/state-marks.ts'
import { memberOf, messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { interfaceLocale } from '../../shell/text/i18n.ts'
import { hasText, type MessageKey, translate, translateValue } from '../../shell/text/translate.ts'
import { AutomationFormError } from './automation-form.ts'
import { type AutomationJob, type AutomationJobSchedule, AutomationProtocolError } from './automation-records.ts'

export function formatSchedule(schedule: AutomationJobSchedule): string {
  switch (schedule.kind) {
    case 'at':
      return translate('desktop.automation.scheduleLabel.once', { time: formatTimestamp(Date.parse(schedule.at)) })
    case 'every':
      return formatInterval(Math.max(1, Math.floor(schedule.everyMs)))
    case 'cron': {
      const { expr: rule, tz: zone } = schedule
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

/** On the user's clock, from 00:00 to 23:59. */
export function formatTimestamp(time: number | undefined): string {
  return time !== undefined && Number.isFinite(time) && time > 0 ? timeFormat().format(time) : '--'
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

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS

let known: { locale: string; format: Intl.DateTimeFormat } | undefined

/** Making one takes a hundred times longer than using it. */
function timeFormat(): Intl.DateTimeFormat {
  const locale = interfaceLocale.value
  if (known?.locale !== locale) {
    const parts = { year: 'numeric', month: 'numeric', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const
    known = { locale, format: new Intl.DateTimeFormat(locale, { ...parts, hourCycle: 'h23' }) }
  }
  return known.format
}
