/*
 * Puts into words what happens to a run or a conversation, each as a line with a state that
 * decides its look. `noticeLineOf` serves rows that are notices themselves, and `runLinesOf` gives
 * the lines below an answer whose run is paused, is being retried or waits for a device. Both take
 * the reason for a failure from `reasonOf`, so the offer to enter a key appears under the same
 * condition in either place.
 */
import { timeFormat } from '../../../shell/text/time-text.ts'
import { translate } from '../../../shell/text/translate.ts'
import { runReasonText } from '../../../workbench-surfaces/tool-results/run-reasons.ts'
import {
  runFailureReasonKey,
  runFailureTitle,
  runRetryReasonKey,
  systemNoticeKey,
} from '../../../workbench-surfaces/tool-results/timeline-notices.ts'
import type { ConversationEntry, RunRecovery } from '../../domain/entry.ts'
import type { ContextCompaction, RunFailure } from '../../domain/snapshot.ts'
import type { TimelineRow } from '../../projections/timeline-rows.ts'

export type LineState = 'active' | 'failed' | 'warning' | 'resolved'

/** Something that happened, in one line. */
export interface NoticeLine {
  readonly text: string
  readonly state: LineState
  readonly title?: string
  /** The reason as the agent tells it, often in the words of the model's provider. */
  readonly detail?: string
  /**
   * Present only where the line offers to try again or to resume.
   */
  readonly retryLabel?: string
  /** Leads to the keys of the model connections. */
  readonly keyLabel?: string
}

export function noticeLineOf(row: TimelineRow): NoticeLine {
  const { contextCompaction, systemNotice, runFailure, status, runId, runAttempt, runStatus } = row
  // A compaction has its own texts and states, so nothing else in the row is looked at.
  if (contextCompaction) return compactionLineOf(contextCompaction)
  const hasFailed = systemNotice === 'run.failed'
  // Trying again is offered for failed and interrupted runs, but only if both the run and its
  // attempt are known.
  const isUnfinished = hasFailed || runStatus === 'interrupted'
  // The detail is taken out because it becomes the text of the line; left in, the same words would
  // appear twice. If it is empty, the general text of `noticeText` steps in.
  const { detail: reason, ...reasonLine } = hasFailed && runFailure ? reasonOf(runFailure) : {}
  return {
    // The reason says all that the general words for it say.
    text: reason || noticeText(row),
    state: noticeState(row, hasFailed || status === 'failed'),
    ...(hasFailed && runFailure && { title: runFailureTitle(runFailure), ...reasonLine }),
    ...(isUnfinished && runId && runAttempt && { retryLabel: translate('desktop.vnext.conversation.timeline.retry') }),
  }
}

export function compactionLineOf({ status }: ContextCompaction): NoticeLine {
  // Statuses that are not in the map need no attention and count as resolved.
  const state = COMPACTION_STATES.get(status) ?? 'resolved'
  return { text: translate(`desktop.vnext.conversation.timeline.contextCompaction.${status}`), state }
}

/** Why a run has paused and waits for the user. */
export function runRecoveryReasonKind({ code = '' }: RunRecovery) {
  // Several codes share a reason because the user reads the same text for them. A missing code
  // becomes an empty string and ends in the default case.
  switch (code) {
    case 'credential_refresh_required':
    case 'unauthenticated':
      return 'credentials'
    case 'policy_denied':
    case 'participant_not_authorized':
      return 'permission'
    case 'content_unavailable':
      return 'content'
    case 'model_route_unavailable':
      return 'model'
    case 'model_request_rejected':
      return 'modelRequestRejected'
    case 'dependency_unavailable':
    case 'dependency_timeout':
    case 'capability_unavailable':
      return 'dependency'
    default:
      return runFailureReasonKey({ code }) === 'internalError' ? 'internalError' : 'unknown'
  }
}

/** How the run stands that an answer belongs to, below its last part. */
export function runLinesOf({ runRecovery, runRetry, runStatus, runWaitReason }: ConversationEntry) {
  // The three conditions are independent, so an answer can have several lines, in the order
  // recovery, retry, device, or none.
  const lines: Array<NoticeLine & { readonly id: 'recovery' | 'retry' | 'device' }> = []
  if (runRecovery) {
    const reason = runRecoveryReasonKind(runRecovery)
    const text = translate(`desktop.vnext.conversation.timeline.recoveryReasons.${reason}`)
    const retryLabel = translate('desktop.vnext.conversation.timeline.resumeRun')
    lines.push({ id: 'recovery', text, state: 'resolved', retryLabel })
  }
  if (runRetry) {
    const { failure, retryAt } = runRetry
    const text = translate(`desktop.vnext.conversation.timeline.retryReasons.${runRetryReasonKey(failure)}`)
    const reason = failure && reasonOf(failure)
    // With a time for the next try, the reason is worked into that sentence; without one, it
    // stands alone.
    const detail = retryAt ? nextTryText(retryAt, reason?.detail) : reason?.detail
    // The detail must come after `...reason`, which brings the bare reason under the same name and
    // would otherwise overwrite the time.
    lines.push({ id: 'retry', text, state: 'resolved', ...reason, ...(detail && { detail }) })
  }
  if (runStatus === 'waiting' && runWaitReason === 'device') {
    const text = translate('desktop.vnext.conversation.timeline.waitingDevice')
    lines.push({ id: 'device', text, state: 'resolved' })
  }
  return lines
}

const COMPACTION_STATES = new Map<ContextCompaction['status'], LineState>([
  ['running', 'active'],
  ['failed_stopped', 'failed'],
  ['indeterminate', 'failed'],
  ['retry_scheduled', 'warning'],
  ['failed_continued', 'warning'],
  ['interrupted', 'warning'],
])

function reasonOf({ code, safeMessage }: RunFailure): Pick<NoticeLine, 'detail' | 'keyLabel'> {
  const detail = runReasonText(safeMessage)
  // Only a missing sign-in can be mended by entering a key, so other failures get no `keyLabel`.
  if (code !== 'unauthenticated') return { detail }
  return { detail, keyLabel: translate('desktop.vnext.conversation.timeline.enterKey') }
}

/** Some pauses last for seconds, others for minutes. */
function nextTryText(retryAt: number, reason = ''): string {
  // `retryAt` is in milliseconds since the epoch, as the formatter takes it.
  const time = timeFormat({ hour: 'numeric', minute: '2-digit', second: '2-digit' }).format(retryAt)
  // An empty reason can leave a space at the end of the sentence, which the trim removes.
  return translate('desktop.vnext.conversation.timeline.nextTry', { time, reason }).trim()
}

function noticeText({ systemNotice, runFailure, runStatus, text, blocks = [] }: TimelineRow): string {
  // Of an agent that has said nothing, the row itself has no text.
  if (!systemNotice) return text || blocks.map((block) => block.text).join(' · ')
  // A known failure is named before the run's status is looked at. Without `runFailure`, a failed
  // run falls through to the general texts below.
  if (systemNotice === 'run.failed' && runFailure) {
    return translate(`desktop.vnext.conversation.timeline.runFailureReason.${runFailureReasonKey(runFailure)}`)
  }
  if (runStatus === 'interrupted') return translate('desktop.vnext.conversation.timeline.systemNotice.runCutOff')
  return translate(`desktop.vnext.conversation.timeline.systemNotice.${systemNoticeKey(systemNotice)}`)
}

function noticeState({ systemNotice, status }: ConversationEntry, hasFailed: boolean): LineState {
  // These two are still going on, so they stay active even when the row itself counts as failed.
  if (systemNotice === 'conversation.recalling' || systemNotice === 'run.cancelling') return 'active'
  if (hasFailed) return 'failed'
  return status === 'streaming' || status === 'pending' ? 'active' : 'resolved'
}
