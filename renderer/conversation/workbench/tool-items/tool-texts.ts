/*
 * Finds the words and the icon for a single step. Special cases are tried first, and the general
 * label or detail of the call is what remains. `toolGroupTypeLabel` falls back on
 * `toolTimelineTitle`, so a change to a title can also change which steps count as one kind.
 */
import type { LucideIcon } from '@lucide/vue'
import { translate } from '../../../shell/text/translate.ts'
import { isCompletedToolCall, toolCallStatus } from '../../../workbench-surfaces/tool-results/call-view.ts'
import { toolCallDetailText } from '../../../workbench-surfaces/tool-results/detail.ts'
import { isDecisionEvaluateTool } from '../../../workbench-surfaces/tool-results/families/decisions.ts'
import { toolCallLabel, toolIconKind, toolNameLabel } from '../../../workbench-surfaces/tool-results/labels.ts'
import { resolveToolPresentation } from '../../../workbench-surfaces/tool-results/presentations.ts'
import { hasToolResultBlocks } from '../../../workbench-surfaces/tool-results/result-blocks.ts'
import {
  surfaceTargetTitle,
  toolOutputArtifactTarget,
  toolSurfaceTarget,
} from '../../../workbench-surfaces/tool-results/targets.ts'
import { toolIconComponent } from '../../../workbench-surfaces/tool-results/tool-icon.ts'
import type { ToolCallView } from '../../../workbench-surfaces/tool-results/types/calls.ts'

/** What a step is called in the timeline. */
export function toolTimelineTitle(tool: ToolCallView | string): string {
  // A bare name has neither status nor target, so it gets only a general label.
  const name = typeof tool === 'string' ? tool : tool.name
  if (name === 'delegate_task') return translate('desktop.toolResults.steps.team')
  if (typeof tool === 'string') return toolNameLabel(name)
  // Both must hold: the presentation opens in a surface, and the target is a file. Such a title
  // changes with the progress of the call.
  const isRead =
    resolveToolPresentation(name, tool.presentationAlias)?.timelineMode === 'surface' &&
    toolSurfaceTarget(tool)?.kind === 'files'
  return isRead ? translate(`desktop.toolResults.steps.${readState(tool)}`) : toolCallLabel(tool)
}

/** What a step is about. */
export function toolTimelineDetail(call: ToolCallView): string {
  const output = toolOutputArtifactTarget(call)
  const title = output && surfaceTargetTitle(output)
  // A title that merely repeats the id of the resource tells nothing, so the detail of the call is
  // shown instead.
  return title && title !== output.resourceId ? title : toolCallDetailText(call)
}

/** What several steps of one kind are called together. */
export function toolGroupTypeLabel(call: ToolCallView): string {
  if (isDecisionEvaluateTool(call)) return translate('desktop.toolResults.stepKinds.decision')
  if (toolIconKind(call) === 'presentation') return translate('desktop.toolResults.stepKinds.presentation')
  // Calls with the same template share one label, whatever their tools are called.
  const template = resolveToolPresentation(call.name, call.presentationAlias)?.templateId
  return template ? translate(`desktop.toolResults.stepKinds.${template}`) : toolTimelineTitle(call)
}

export function isToolResultExpandable(call: ToolCallView): boolean {
  return isCompletedToolCall(call) && hasToolResultBlocks(call)
}

/**
 * Below a second it counts in milliseconds, and from ten seconds on without decimals: 0.4 gives
 * '400ms', 3.24 gives '3.2s' and 42.6 gives '43s'.
 */
export function formatToolDuration(seconds: number | undefined): string {
  if (seconds === undefined || !Number.isFinite(seconds)) return ''
  if (seconds < 1) return `${Math.round(seconds * 1000)}ms`
  return seconds < 10 ? `${seconds.toFixed(1)}s` : `${Math.round(seconds)}s`
}

export function toolIconComponentOf(call: ToolCallView): LucideIcon {
  return toolIconComponent(toolIconKind(call))
}

function readState(call: ToolCallView) {
  switch (toolCallStatus(call)) {
    case 'failed':
      return 'readFailed'
    case 'paused':
      return 'readPaused'
    case 'canceled':
      return 'readCanceled'
    case 'awaiting':
    case 'unknown':
      return 'readWaiting'
    default:
      // The status alone doesn't settle it: until the phase is complete, the step still says that
      // it is reading.
      return call.phase === 'complete' ? 'read' : 'reading'
  }
}
