import { browserUseScopeId } from '@quillstead/types/device-surfaces'
import { onScopeDispose, type Ref, watch } from 'vue'
import type { ConversationControllerSnapshot } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import {
  acquireBrowserUseInteractiveLease,
  releaseBrowserUseInteractiveLease,
} from '../../../shell/bridge/browser-use-lease.ts'
import type { useConversationSurfaces } from '../../../workbench-surfaces/surfaces/use-conversation-surfaces.ts'
import {
  type RunSurfaceIntent,
  subagentSurfaceIntents,
  toolSurfaceIntents,
  type ToolSurfaceIntent,
} from './run-intents.ts'

export interface RunSurfaceActivationInputs {
  /** Empty while the conversation isn't there yet. */
  conversationId: Readonly<Ref<string>>
  snapshot: Readonly<Ref<ConversationControllerSnapshot | undefined>>
  revealSurface: ReturnType<typeof useConversationSurfaces>['revealSurface']
}

/**
 * Brings up the panel in which the agent has begun to work: its browser, the computer, or a sub-agent. While it works in
 * the browser, nothing that the user does there takes it over. Ends with the calling component.
 */
export function createRunSurfaceAutoActivation({
  conversationId,
  snapshot,
  revealSurface,
}: RunSurfaceActivationInputs): void {
  const revealed = new Set<string>()
  /** The calls that hold the browser. */
  const browsing = new Map<string, ToolSurfaceIntent>()
  let current = ''

  // A call may begin and end between two drawings of the page.
  watch([conversationId, snapshot], activate, { immediate: true, flush: 'sync' })
  onScopeDispose(leave)

  function activate(): void {
    const id = conversationId.value.trim()
    if (id !== current) {
      leave()
      current = id
    }
    for (const intent of toolSurfaceIntents('computer', snapshot.value, id)) reveal('computer', undefined, intent)
    for (const intent of subagentSurfaceIntents(snapshot.value, id)) reveal('subagent', intent.activityId, intent)
    followBrowser(toolSurfaceIntents('browser', snapshot.value, id))
  }

  function reveal(
    kind: 'computer' | 'subagent' | 'browser',
    resourceId: string | undefined,
    { id: intentId, conversationId: owner, runId }: RunSurfaceIntent,
  ): void {
    if (revealed.has(intentId)) return
    revealed.add(intentId)
    void revealSurface(kind, resourceId, { intentId, scopeId: `${owner}:${kind}:run:${runId}` })
  }

  function followBrowser(intents: readonly ToolSurfaceIntent[]): void {
    for (const intent of browsing.values()) if (!intents.some(({ id }) => id === intent.id)) release(intent)
    for (const intent of intents) {
      if (browsing.has(intent.id)) continue
      browsing.set(intent.id, intent)
      const { runId, toolCallId, toolName: reason } = intent
      const scopeId = browserUseScopeId(current)
      acquireBrowserUseInteractiveLease({
        scopeId,
        owner: 'agent',
        runId,
        toolCallId,
        phase: 'hard',
        mode: 'write',
        reason,
      })
      reveal('browser', undefined, intent)
    }
  }

  function release({ id, runId, toolCallId }: ToolSurfaceIntent): void {
    browsing.delete(id)
    releaseBrowserUseInteractiveLease({ scopeId: browserUseScopeId(current), runId, toolCallId })
  }

  function leave(): void {
    for (const intent of browsing.values()) release(intent)
    revealed.clear()
    if (current) releaseBrowserUseInteractiveLease({ scopeId: browserUseScopeId(current) })
  }
}
