/*
 * Follows the snapshots of a conversation and opens the catalog item that a completed tool call of
 * the active run names. Every snapshot brings earlier calls again, so the ids of those already
 * handled are kept in a set for as long as the watcher lives.
 */
import { type Ref, watch } from 'vue'
import type { ConversationControllerSnapshot } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { isToolEntry, toToolCallView } from '../../../workbench-surfaces/tool-results/call-view.ts'
import { toolKey } from '../../../workbench-surfaces/tool-results/presentations.ts'

export interface TaskHubSourceInputs {
  snapshot: Readonly<Ref<Pick<ConversationControllerSnapshot, 'entries' | 'activeRun'> | undefined>>
  openSource: (catalogItemId: string, call: { toolCallId: string; runId: string }) => Promise<void>
}

/** Opens the sources of tasks that the agent wants to show, each call's once. Ends with the calling component. */
export function createTaskHubSourceIntentWatcher({ snapshot, openSource }: TaskHubSourceInputs): void {
  const handled = new Set<string>()
  // Runs within each assignment, so two snapshots in the same tick are both looked at.
  watch(snapshot, openNew, { immediate: true, flush: 'sync' })

  function openNew(): void {
    const { activeRun, entries = [] } = snapshot.value ?? {}
    if (!activeRun) return
    for (const entry of entries.flatMap((each) => each.blocks ?? [each])) {
      if (entry.runId !== activeRun.id || entry.status !== 'completed' || !isToolEntry(entry)) continue
      const call = toToolCallView(entry)
      if (toolKey(call) !== 'task_hub_open_source') continue
      // The second spelling counts only where the first is undefined. A null stays null and is
      // turned away below.
      const { catalog_item_id: itemId = call.arguments?.['catalogItemId'] } = call.arguments ?? {}
      const toolCallId = call.toolCallId ?? call.id
      if (typeof itemId !== 'string' || !itemId || handled.has(toolCallId)) continue
      // Noted before the opening starts, so one that fails is logged and not tried again with the
      // next snapshot.
      handled.add(toolCallId)
      openSource(itemId, { toolCallId, runId: activeRun.id }).catch((error: unknown) => {
        getLogger('TaskHubSource').error('Task Hub source intent failed', error, { toolCallId, catalogItemId: itemId })
      })
    }
  }
}
