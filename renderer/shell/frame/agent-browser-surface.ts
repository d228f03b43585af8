import { browserUseScopeId } from '@quillstead/types/device-surfaces'
import type { Router } from 'vue-router'
import type { acquireBrowserUseInteractiveLease } from '../bridge/browser-use-lease.ts'
import { invokeDesktopCommand, listenDesktopEvent } from '../bridge/desktop-bridge.ts'
import { getLogger } from '../diagnostics/logger.ts'
import { memberOf } from '../diagnostics/thrown-values.ts'
import { hasPanelRoom } from '../state/panel-room.ts'

/** The agent needs the browser of a conversation on the screen. */
export interface BrowserSurfaceActivation {
  requestId?: string
  conversationId: string
  runId?: string
  toolCallId?: string
}

const LEASE_MS = 10 * 60 * 1000

/**
 * Shows the browser beside its conversation, where it belongs to the agent for a while. Whoever is elsewhere, has opened
 * something else there, or would have it over their words isn't interrupted: then the agent hears at once that nobody
 * watches. Never rejects.
 */
export async function activateAgentBrowserSurface(
  router: Pick<Router, 'replace' | 'currentRoute'>,
  { requestId, conversationId, runId, toolCallId }: BrowserSurfaceActivation,
  acquireLease: typeof acquireBrowserUseInteractiveLease,
): Promise<void> {
  const { params, query } = router.currentRoute.value
  // The address names what the user has opened.
  const shown = query['surface']?.toString()
  const isFree = !params['activityId'] && (shown === 'browser' || (shown === undefined && hasPanelRoom.value))
  if (params['conversationId'] !== conversationId || !isFree) return refuse(conversationId, requestId)
  acquireLease({
    scopeId: browserUseScopeId(conversationId),
    owner: 'agent',
    runId,
    toolCallId,
    phase: 'hard',
    mode: 'write',
    reason: 'browser_runtime_activation',
    ttlMs: LEASE_MS,
  })
  try {
    const path = `/workbench/conversations/${encodeURIComponent(conversationId)}`
    await router.replace({ path, query: { ...query, surface: 'browser' } })
  } catch (error) {
    const conversation = { conversationId, runId }
    logger().warn('Failed to navigate to an Agent-activated Browser Surface', { ...conversation, error })
  }
}

/** Answers how to stop. */
export function onBrowserSurfaceActivation(
  listener: (activation: BrowserSurfaceActivation) => void,
): Promise<() => void> {
  return listenDesktopEvent('agent-runtime-product-surface-activation', ({ payload }) => {
    const members = ['requestId', 'conversationId', 'runId', 'toolCallId'] as const
    const [requestId, conversationId, runId, toolCallId] = members.map((name) => {
      const value = memberOf(payload, name)
      return typeof value === 'string' ? value : undefined
    })
    if (conversationId) listener({ requestId, conversationId, runId, toolCallId })
  })
}

/** A request that is taken back counts as one that no page can meet. */
async function refuse(conversationId: string, publicationId = ''): Promise<void> {
  try {
    await invokeDesktopCommand('agent_runtime_product_surface_clear', { conversationId, publicationId })
  } catch (error) {
    logger().warn('The agent goes on waiting for its browser', { conversationId, error })
  }
}

const logger = () => getLogger('ProductSurfaceActivation')
