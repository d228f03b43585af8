/*
 * Turns the state of a job, and the error of a failed call, into words for the user.
 * resolveJobStatusBadge picks one badge from the job and from a callback that knows which
 * conversations wait for an answer. describeRefusal tries the errors raised on this side, then a
 * reason code dug out by refusalReason, then the error's own message, and ends with the caller's
 * fallback.
 */
import type { StateMark } from '../../shell/kit/state-marks.ts'
import { memberOf, messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { hasText, type MessageKey, translate, translateValue } from '../../shell/text/translate.ts'
import { AutomationFormError } from './automation-form.ts'
import { type AutomationJob, AutomationProtocolError } from './automation-records.ts'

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
  // Checked before enabled, so a disabled job whose conversation still waits shows the question
  // and not "off".
  if (waitsForUser(conversationId)) {
    return { ...badge('warn', 'attention', 'desktop.automation.status.waitsForYou'), question: conversationId }
  }
  if (!enabled) return badge('off', 'off', 'desktop.automation.status.disabled')
  // lastRunStatus wins over lastStatus, and with neither set the job counts as pending.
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
  // An unknown error can carry anything as its reason, so only a string with an entry among the
  // refusals is translated.
  if (typeof reason === 'string' && hasText('desktop.automation.refusals', reason)) {
    return translateValue('desktop.automation.refusals', reason)
  }
  // An empty message gives the fallback too, which ?? would not do.
  return messageOf(error) || translate(fallback)
}

/** The device's own word for it. */
export function refusalReason(error: unknown): unknown {
  return memberOf(memberOf(error, 'details'), 'reason')
}
