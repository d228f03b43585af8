/*
 * Boils the statuses of several calls down to one set of flags, and derives the texts and the
 * indicator from them. The statuses are read once. What runs is told from the calls before the
 * first one that waits, while the other flags look at the whole run. The flags can hold side by
 * side, so `statusText` and `indicator` each go through them in an order of their own, and moving
 * a line there changes what wins.
 */
import type { translate } from '../../../shell/text/translate.ts'
import { toolCallStatus } from '../../../workbench-surfaces/tool-results/call-view.ts'
import {
  isDecisionEvaluateTool,
  toolQuestionCount,
} from '../../../workbench-surfaces/tool-results/families/decisions.ts'
import {
  buildPresentationOperationModel,
  presentationReadGroupLabel,
} from '../../../workbench-surfaces/tool-results/families/presentation-authoring.ts'
import { fileReadSequenceSummary, toolIconKind } from '../../../workbench-surfaces/tool-results/labels.ts'
import type { ToolCallView, ToolExecutionStatus } from '../../../workbench-surfaces/tool-results/types/calls.ts'
import { toolGroupTypeLabel, toolTimelineDetail, toolTimelineTitle } from './tool-texts.ts'

/** A run of steps in one line. */
export interface ToolSequenceSummary {
  readonly collapsible: boolean
  /**
   * False for a group of presentation reads, which has a label and a summary of its own.
   */
  readonly canExpand: boolean
  /**
   * Leaves out calls that come after one that waits for the user.
   */
  readonly running: boolean
  readonly awaiting: boolean
  readonly paused: boolean
  readonly unknown: boolean
  /**
   * One failed call is enough, even while another one runs.
   */
  readonly failed: boolean
  /** All of them. */
  readonly canceled: boolean
  /**
   * Holds only when nothing runs or waits, and looks at the current tool alone.
   */
  readonly needsAttention: boolean
  readonly indicator: 'running' | 'attention' | 'failed' | 'canceled' | 'complete'
  readonly currentTool: ToolCallView
  readonly currentIconKind: ReturnType<typeof toolIconKind>
  readonly preview: string
  readonly stepRange: string
  readonly countText: string
  readonly statusText: string
  readonly showStatusText: boolean
}

/**
 * Without `lastStep` the range follows from the number of calls: from step 9, two calls end at 9 +
 * 2 - 1 = 10.
 */
export interface SequenceOptions {
  readonly firstStep?: number
  readonly lastStep?: number
  /**
   * Serves the group texts only. The titles and labels from `tool-texts.ts` are translated there.
   */
  readonly translate: typeof translate
}

/**
 * The type asks for at least one call. With none, 0 of 0 would count as all canceled, and there
 * would be no current tool.
 */
export function summarizeToolSequence(
  calls: readonly [ToolCallView, ...ToolCallView[]],
  { firstStep = 1, lastStep = firstStep + calls.length - 1, translate }: SequenceOptions,
): ToolSequenceSummary {
  const statuses = calls.map(toolCallStatus)
  const count = (status: ToolExecutionStatus) => statuses.filter((each) => each === status).length
  const has = (status: ToolExecutionStatus) => statuses.includes(status)
  // What comes after a call that waits for the user hasn't begun.
  const begun = has('awaiting') ? statuses.slice(0, statuses.indexOf('awaiting')) : statuses
  const running = begun.includes('running')
  // A call that runs before the waiting one goes first, so both flags are never true together.
  const awaiting = !running && has('awaiting')
  const [paused, unknown, failed] = [has('paused'), has('unknown'), has('failed')]
  const canceledCount = count('canceled')
  const canceled = canceledCount === calls.length

  // The last call that runs is shown, else the last that waits, else the last of all. Past the end
  // of `begun` the index gives undefined, so a call after the waiting one isn't taken for running.
  const currentTool =
    calls.findLast((_, index) => begun[index] === 'running') ??
    calls.findLast((_, index) => statuses[index] === 'awaiting') ??
    calls.at(-1)!
  const reason = attentionReason(currentTool)
  const needsAttention = reason !== undefined && !running && !awaiting
  const readGroup = presentationReadGroupLabel(calls)
  const isAllDecisions = calls.every(isDecisionEvaluateTool)

  const say = (key: GroupText, params?: Record<string, unknown>) =>
    translate(`desktop.chat.timeline.toolGroup.${key}`, params)

  function countText(): string {
    if (isAllDecisions) {
      const questions = calls.map(toolQuestionCount)
      // If the questions of a single call aren't known, the sum is left out, as it would be too
      // low.
      const isKnown = questions.every((each) => each !== undefined)
      const total = questions.reduce<number>((sum, each) => sum + (each ?? 0), 0)
      return say('decisionCount', { count: calls.length }) + (isKnown ? say('decisionQuestions', { count: total }) : '')
    }
    if (readGroup) return readGroup.label
    // Kinds are told apart by their labels, so different tools with the same label still count as
    // one kind.
    const [name, ...others] = new Set(calls.map(toolGroupTypeLabel))
    if (others.length === 0) return say('sameTypeCount', { count: calls.length, name })
    return say('count', { count: calls.length })
  }

  function statusText(): string {
    // One completed, one failed and one canceled assessment are counted out here. If all were
    // canceled, the plain text further down says so.
    if (isAllDecisions && !running && !paused && !awaiting && !unknown && !canceled) {
      const ends = { completed: count('complete'), failed: count('failed'), canceled: canceledCount }
      if (canceledCount > 0) return say('decisionSummaryWithCancellations', ends)
      return failed ? say('decisionSummary', ends) : say('decisionCompleted')
    }
    if (paused && !running) return say('paused')
    if (awaiting) return say('awaitingConfirmation')
    if (running) return say('runningTool', { name: toolTimelineTitle(currentTool) })
    if (unknown) return say('unknown')
    if (failed) return say('completedWithErrors')
    // Nothing runs or waits at this point, so the reason is shown just where `needsAttention`
    // holds, unless something above went first.
    if (reason) return say(reason)
    if (canceled) return say('canceled')
    return say(canceledCount > 0 ? 'completedWithCancellations' : 'completed')
  }

  // Something that runs hides all else. Then comes what is held up, and a failure goes before a
  // result that needs attention.
  function indicator(): ToolSequenceSummary['indicator'] {
    if (running) return 'running'
    if (paused || awaiting || unknown) return 'attention'
    if (failed) return 'failed'
    if (needsAttention) return 'attention'
    return canceledCount > 0 ? 'canceled' : 'complete'
  }

  // A run that simply completed needs no words, except for assessments.
  const isNoteworthy =
    isAllDecisions || running || awaiting || paused || unknown || failed || needsAttention || canceledCount > 0
  return {
    collapsible: calls.length > 1,
    canExpand: !readGroup,
    running,
    awaiting,
    paused,
    unknown,
    failed,
    canceled,
    needsAttention,
    indicator: indicator(),
    currentTool,
    currentIconKind: toolIconKind(currentTool),
    preview: readGroup?.summary ?? fileReadSequenceSummary(calls) ?? toolTimelineDetail(currentTool),
    stepRange: `${twoDigits(firstStep)}–${twoDigits(lastStep)}`,
    countText: countText(),
    statusText: statusText(),
    showStatusText: !readGroup && isNoteworthy,
  }
}

/**
 * Longer numbers aren't cut: 9 gives '09', and 120 stays '120'.
 */
export function twoDigits(step: number): string {
  return String(step).padStart(2, '0')
}

/**
 * The state goes before the outcome. A call without such a model gives no reason.
 */
function attentionReason(call: ToolCallView): 'needsRevision' | 'reviewPending' | 'readPartial' | undefined {
  const { state, outcome } = buildPresentationOperationModel(call) ?? {}
  if (state === 'needs-revision') return 'needsRevision'
  if (outcome === 'review-pending') return 'reviewPending'
  return outcome === 'read-partial' ? 'readPartial' : undefined
}

type GroupText =
  | 'count'
  | 'sameTypeCount'
  | 'runningTool'
  | 'unknown'
  | 'paused'
  | 'awaitingConfirmation'
  | 'completed'
  | 'completedWithErrors'
  | 'completedWithCancellations'
  | 'decisionCount'
  | 'decisionQuestions'
  | 'decisionCompleted'
  | 'decisionSummary'
  | 'decisionSummaryWithCancellations'
  | 'needsRevision'
  | 'reviewPending'
  | 'readPartial'
  | 'canceled'
