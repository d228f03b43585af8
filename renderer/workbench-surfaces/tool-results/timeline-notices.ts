import type { ConversationEntry, SystemNotice } from '../../conversation/domain/entry.ts'
import type { RunFailure } from '../../conversation/domain/snapshot.ts'
import { isEntryInProgress } from '../../conversation/domain/status-tests.ts'

// What the timeline says of runs and messages. Keys name texts below "desktop.vnext.conversation.timeline."

const FAILURE_REASONS = {
  tool_not_exposed: 'toolUnavailable',
  invalid_command: 'invalidArguments',
  model_route_unavailable: 'modelUnavailable',
  model_response_invalid: 'modelResponseInvalid',
  model_response_broken_off: 'modelResponseBrokenOff',
  model_request_rejected: 'modelRequestRejected',
  capability_unavailable: 'capabilityUnavailable',
  dependency_unavailable: 'dependencyUnavailable',
  credential_refresh_required: 'credentialRefreshRequired',
  content_unavailable: 'contentUnavailable',
  dependency_timeout: 'timeout',
  policy_denied: 'permissionDenied',
  participant_not_authorized: 'permissionDenied',
  unauthenticated: 'unauthenticated',
  model_payment_required: 'modelPaymentRequired',
  model_context_exceeded: 'contextExceeded',
  quota_exceeded: 'quotaExceeded',
  run_goes_in_circles: 'runGoesInCircles',
  run_transition_invalid: 'internalError',
  internal_invariant_violated: 'internalError',
  runtime_snapshot_invalid: 'internalError',
  content_integrity_failed: 'internalError',
} as const

type FailureCode = keyof typeof FAILURE_REASONS

/** Why a run has failed: a text of the group "runFailureReason". */
export function runFailureReasonKey({
  code,
}: Pick<RunFailure, 'code'>): (typeof FAILURE_REASONS)[FailureCode] | 'unknown' {
  return isKnown(code) ? FAILURE_REASONS[code] : 'unknown'
}

/** For whoever looks into the failure: its code, and where it is written down. */
export function runFailureTitle({ code, diagnosticRef, ledgerRecordId }: RunFailure): string {
  const reference = diagnosticRef ?? ledgerRecordId
  const title = isKnown(code) ? code : 'unknown'
  return /^[\w.:-]{1,128}$/.test(reference) ? `${title}\n${reference}` : title
}

/** Why a run is going to be repeated: a text of the group "retryReasons". */
export function runRetryReasonKey(failure: Pick<RunFailure, 'code'> | undefined) {
  return (RETRY_REASONS as ReadonlyMap<string | undefined, RetryReason>).get(failure?.code) ?? 'dependencyUnavailable'
}

type RetryReason = 'contextCompaction' | 'credentialRefresh' | 'contentUnavailable' | 'timeout'

const RETRY_REASONS: ReadonlyMap<string, RetryReason> = new Map([
  ['model_context_exceeded', 'contextCompaction'],
  ['credential_refresh_required', 'credentialRefresh'],
  ['content_unavailable', 'contentUnavailable'],
  ['dependency_timeout', 'timeout'],
])

/** A text of the group "systemNotice". */
export function systemNoticeKey(notice: SystemNotice) {
  return SYSTEM_NOTICES[notice]
}

const SYSTEM_NOTICES = {
  'conversation.recalled': 'recalled',
  'conversation.recalling': 'recalling',
  'run.cancelling': 'runCancelling',
  'run.failed': 'runFailed',
  'run.interrupted': 'runInterrupted',
} as const satisfies Record<SystemNotice, string>

/** Whether there is something to copy that won't change any more. */
export function isSettledMessageWithText({ kind, text, status, runStatus }: ConversationEntry): boolean {
  return kind === 'message' && text !== '' && !isEntryInProgress(status, runStatus)
}

/** With the name of the tool that the user has chosen for the message. */
export function messageTextWithToolSelection({ text, operationToolSelection }: ConversationEntry): string {
  return operationToolSelection ? `【${operationToolSelection.label}】${text}` : text
}

function isKnown(code: string): code is FailureCode {
  return Object.hasOwn(FAILURE_REASONS, code)
}
