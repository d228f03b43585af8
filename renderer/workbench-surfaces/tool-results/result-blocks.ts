/*
 * Turns what came of a tool call into the blocks of its unfolded step. Some tools build their
 * blocks whether or not there is a result, and their answer is final. For the others the result is
 * offered to one family after another until one takes it; failing that, plain text is shown, and
 * then the summary. The reason of a failed call is added at the end unless it has been said.
 * Whether there are blocks at all is remembered for each call object, so drawing a closed step
 * doesn't build them again.
 */
import { asyncDispatchBlocks } from './families/async-dispatch.ts'
import { audioResultBlocks } from './families/audio.ts'
import { browserToolBlocks } from './families/browser.ts'
import { diffBlock, resultDiffBlocks } from './families/changes.ts'
import { clarifyBlocks } from './families/clarify.ts'
import { commandOutputBlocks } from './families/commands.ts'
import { computerUseResultBlocks } from './families/computer.ts'
import { projectFileResultBlocks } from './families/conversation-files.ts'
import { decisionEvaluationBlock, isDecisionEvaluateTool } from './families/decisions.ts'
import { delegationBlocks } from './families/delegations.ts'
import { runtimeEventResultBlocks } from './families/events.ts'
import { fileToolBlocks } from './families/file-tools.ts'
import { genericActionBlocks } from './families/generic-rows.ts'
import { buildGenericResultSections } from './families/generic-sections.ts'
import { buildInlineToolResultBlocks } from './families/inline.ts'
import { memoryToolBlocks } from './families/memory.ts'
import { noteBlocks } from './families/notes.ts'
import { buildOrvandelResultBlocks } from './families/orvandel.ts'
import { buildPresentationOperationModel, isPresentationAuthoringTool } from './families/presentation-authoring.ts'
import { isPythonRunTool } from './families/python-run.ts'
import { sandboxResultBlocks } from './families/sandbox.ts'
import { fileSearchBlocks, webSearchBlocks } from './families/searches.ts'
import { skillResourceResultBlocks } from './families/skill-resources.ts'
import { skillToolBlocks } from './families/skills.ts'
import { taskListBlocks } from './families/task-lists.ts'
import { teamMissionBlocks } from './families/teams.ts'
import { visionResultBlocks } from './families/vision.ts'
import { webDocumentBlocks } from './families/web-documents.ts'
import { workspaceFileResultBlocks } from './families/workspace-files.ts'
import { runReasonText } from './run-reasons.ts'
import type { Family, ToolResultBlock } from './types/blocks.ts'
import type { ToolCallView } from './types/calls.ts'
import type { ToolResultBlocks } from './types/results.ts'
import { looksStructured, toolResultValue } from './values/json.ts'
import { looseScalarText } from './values/readers.ts'
import { textBlocks } from './values/tones-and-rows.ts'

/** All that is shown of what came of a call, or nothing. Built anew each time: only unfolded steps need it. */
export function buildToolResultBlocks(call: ToolCallView): ToolResultBlocks | undefined {
  if (call.name === 'delegate_task') return undefined
  // An empty list from `ownBlocks` is an answer as well: with `??` it stops here, and neither the
  // result nor the reason of a failure is added.
  const blocks = ownBlocks(call) ?? withReason(call, resultBlocks(call))
  return blocks.length > 0 ? { blocks } : undefined
}

/** Whether a step can be unfolded, which each one asks whenever it is drawn. */
export function hasToolResultBlocks(call: ToolCallView): boolean {
  let answer = answers.get(call)
  // A stored false is an answer too, so only undefined leads to building the blocks.
  if (answer === undefined) {
    answer = buildToolResultBlocks(call) !== undefined
    answers.set(call, answer)
  }
  return answer
}

/**
 * Goes by the identity of the call object: a call that has changed must come as a new object, or
 * the old answer stands. As the keys are held weakly, an answer goes when its call does.
 */
const answers = new WeakMap<ToolCallView, boolean>()

/** These show something before there is a result, and say themselves why there is none. */
function ownBlocks(call: ToolCallView): ToolResultBlock[] | undefined {
  // Asked before all others and given the value even if there is none; anything but null or
  // undefined ends the search, an empty list included.
  const coins = buildOrvandelResultBlocks(call, toolResultValue(call).value)
  if (coins) return coins
  if (isDecisionEvaluateTool(call)) return [decisionEvaluationBlock(call, toolResultValue(call).value)]
  if (isPresentationAuthoringTool(call)) {
    const model = buildPresentationOperationModel(call)
    // The empty list keeps the general families from showing the raw result: an authoring call
    // with the result `{}` and the summary "a" shows nothing.
    return model?.hasDetails ? [model] : []
  }
  // A diff of white space only counts as none, and the call goes on to the families.
  return call.inlineDiff?.trim() ? [diffBlock(call, call.inlineDiff)] : undefined
}

interface FamilyRow {
  /**
   * Null or undefined says that the call is not the family's own; an empty list says that it is,
   * but there is nothing to show.
   */
  of: Family
  /** What follows when the family knows the call, but has nothing to show. */
  whenEmpty: 'end' | 'pass'
}

/** In this order they are asked whose the result is. */
const FAMILIES: readonly FamilyRow[] = [
  { of: sandboxResultBlocks, whenEmpty: 'pass' },
  { of: skillResourceResultBlocks, whenEmpty: 'end' },
  { of: projectFileResultBlocks, whenEmpty: 'end' },
  { of: workspaceFileResultBlocks, whenEmpty: 'end' },
  { of: resultDiffBlocks, whenEmpty: 'pass' },
  { of: taskListBlocks, whenEmpty: 'pass' },
  { of: runtimeEventResultBlocks, whenEmpty: 'pass' },
  { of: skillToolBlocks, whenEmpty: 'pass' },
  { of: fileToolBlocks, whenEmpty: 'pass' },
  { of: memoryToolBlocks, whenEmpty: 'pass' },
  { of: audioResultBlocks, whenEmpty: 'pass' },
  { of: browserToolBlocks, whenEmpty: 'pass' },
  { of: computerUseResultBlocks, whenEmpty: 'pass' },
  { of: visionResultBlocks, whenEmpty: 'pass' },
  { of: clarifyBlocks, whenEmpty: 'pass' },
  { of: webSearchBlocks, whenEmpty: 'pass' },
  { of: fileSearchBlocks, whenEmpty: 'pass' },
  { of: webDocumentBlocks, whenEmpty: 'pass' },
  { of: teamMissionBlocks, whenEmpty: 'pass' },
  { of: asyncDispatchBlocks, whenEmpty: 'pass' },
  { of: delegationBlocks, whenEmpty: 'pass' },
  { of: noteBlocks, whenEmpty: 'pass' },
  { of: (call, value) => (isPythonRunTool(call) ? buildInlineToolResultBlocks(call, value) : null), whenEmpty: 'end' },
  { of: commandOutputBlocks, whenEmpty: 'pass' },
  { of: genericActionBlocks, whenEmpty: 'pass' },
  { of: buildInlineToolResultBlocks, whenEmpty: 'end' },
  { of: buildGenericResultSections, whenEmpty: 'pass' },
]

function resultBlocks(call: ToolCallView): ToolResultBlock[] {
  const { hasValue, value } = toolResultValue(call)
  // Without a value no family is asked, and the summary is all that can be shown.
  for (const { of, whenEmpty } of hasValue ? FAMILIES : []) {
    const blocks = of(call, value)
    // An empty list ends the search only for families marked "end". With "pass" a later family may
    // still find something, so moving a row can change what is shown.
    if (blocks && (blocks.length > 0 || whenEmpty === 'end')) return blocks
  }
  // Reached when no family took the value. The number 42 becomes "42", and "a\nb" is marked as
  // preformatted so that its line break survives. Where the text is not structured, spreading
  // false adds no key at all.
  const text = looseScalarText(value)
  if (text) return [{ kind: 'text', text, ...(looksStructured(text) && { preformatted: true }) }]
  // The last resort, trimmed: " done " is shown as "done". A missing or blank summary gives no
  // block.
  return textBlocks(call.summary?.trim() ?? '')
}

/** Whoever unfolds a step that has failed wants to know why. */
function withReason(call: ToolCallView, blocks: ToolResultBlock[]): ToolResultBlock[] {
  // Only `executionStatus` decides here, not the `error` flag. The detail is put into the user's
  // language before it is looked for, so a block counts as saying it only if it holds the
  // translated words.
  const reason = call.executionStatus === 'failed' ? runReasonText(call.detail?.trim() ?? '') : ''
  // Only text blocks are searched. A failed `ls` whose command stands in a code block gets the
  // reason as a second block after it. Without a reason the outcome is the same either way, as the
  // empty text adds no block.
  const isSaid = blocks.some((block) => block.kind === 'text' && block.text.includes(reason))
  return isSaid ? blocks : [...blocks, ...textBlocks(reason, 'error')]
}
