/*
 * Derives from a conversation snapshot which calls and sub-agent activities are under way and
 * could be shown in a panel. Both exported functions start from callsUnderWay, which checks that
 * the snapshot belongs to the conversation and keeps tool calls in progress whose run is active.
 * One then filters by the kind of panel, the other gathers by activity. Nothing is remembered here
 * about what was shown: callers compare the ids, which come out the same for the same work in each
 * new snapshot.
 */
import type { ConversationControllerSnapshot } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import { isToolEntry, type ToolEntry } from '../../../workbench-surfaces/tool-results/call-view.ts'
import { resolveToolPresentation, toolWireName } from '../../../workbench-surfaces/tool-results/presentations.ts'
import type { ToolSurfaceKind } from '../../../workbench-surfaces/tool-results/types/calls.ts'
import type { ConversationEntry } from '../../domain/entry.ts'
import { oncePer } from '../../domain/stable-results.ts'
import { isEntryInProgress, isRunActiveStatus } from '../../domain/status-tests.ts'

/** What the agent is doing that a panel can show, under an id that stays. */
export interface RunSurfaceIntent {
  readonly id: string
  readonly conversationId: string
  readonly runId: string
}

export interface ToolSurfaceIntent extends RunSurfaceIntent {
  readonly toolCallId: string
  readonly toolName: string
}

export interface SubagentSurfaceIntent extends RunSurfaceIntent {
  readonly activityId: string
}

type Snapshot = Pick<ConversationControllerSnapshot, 'conversation' | 'entries' | 'activeRun'>

/** The calls under way of tools that work in that kind of panel. */
export function toolSurfaceIntents(
  kind: ToolSurfaceKind,
  snapshot: Snapshot | undefined,
  conversationId: string,
): ToolSurfaceIntent[] {
  return callsUnderWay(snapshot, conversationId).flatMap(({ id: entryId, runId, tool }) => {
    // A call without an id of its own goes by the id of its entry, so the intent still has a
    // stable key.
    const { name, presentationAlias, toolCallId = entryId } = tool
    // A tool for which no presentation is found yields undefined here, which matches no kind, and
    // is left out.
    if (resolveToolPresentation(name, presentationAlias)?.surfaceKind !== kind) return []
    const toolName = toolWireName({ name, ...(presentationAlias && { presentationAlias }) })
    // Call b of run r in conversation c becomes c:r:b.
    return { id: `${conversationId}:${runId}:${toolCallId}`, conversationId, runId, toolCallId, toolName }
  })
}

/** The activities that sub-agents work on, each once. */
export function subagentSurfaceIntents(
  snapshot: Snapshot | undefined,
  conversationId: string,
): SubagentSurfaceIntent[] {
  // The first call for an activity wins, and its run is the one reported. The map also keeps the
  // order in which activities first appear.
  const intents = new Map<string, SubagentSurfaceIntent>()
  for (const { runId, tool } of callsUnderWay(snapshot, conversationId)) {
    const activityId = tool.dispatchActivityId?.trim()
    if (!activityId || intents.has(activityId)) continue
    // The run is not part of this id, so the same activity taken up in a later run counts as the
    // same intent.
    intents.set(activityId, { id: `${conversationId}:subagent:${activityId}`, conversationId, runId, activityId })
  }
  return [...intents.values()]
}

type CallUnderWay = ToolEntry & { readonly runId: string }

function callsUnderWay(snapshot: Snapshot | undefined, conversationId: string): readonly CallUnderWay[] {
  // The conversation id and the snapshot can change one after the other. A snapshot of the
  // previous conversation must yield nothing under the new id.
  if (!snapshot || !conversationId || snapshot.conversation.conversation.id !== conversationId) return []
  const { activeRun } = snapshot
  return callsInProgress(snapshot.entries).flatMap((entry) => {
    const { runId, runStatus, runWaitReason } = entry
    // Without an active run, an entry without a run id would match here as undefined equals
    // undefined. The check of runId below keeps such an entry out.
    const isRunActive = runId === activeRun?.id || isRunActiveStatus(runStatus, runWaitReason)
    return runId && isRunActive ? { ...entry, runId } : []
  })
}

/**
 * An entry with blocks is replaced by its blocks, so their own status and tool count, not those of
 * the entry around them. An empty list of blocks therefore yields nothing.
 */
const callsInProgress = oncePer((entries: readonly ConversationEntry[]) =>
  entries
    .flatMap((entry) => entry.blocks ?? entry)
    .filter(({ status }) => isEntryInProgress(status))
    .filter(isToolEntry),
)
