import { browserUseScopeId } from '@quillstead/types/device-surfaces'
import type { Router } from 'vue-router'
import type { acquireBrowserUseInteractiveLease } from '../bridge/browser-use-lease.ts'
import { listenDesktopEvent } from '../bridge/desktop-bridge.ts'
import { getLogger } from '../diagnostics/logger.ts'
import { memberOf } from '../diagnostics/thrown-values.ts'

/** The agent needs the browser of a conversation on the screen. */
export interface BrowserSurfaceActivation {
  conversationId: string
  runId?: string
  toolCallId?: string
}

const LEASE_MS = 10 * 60 * 1000

/** Shows the conversation with its browser, which belongs to the agent for a while. Never rejects. */
export async function activateAgentBrowserSurface(
  router: Pick<Router, 'replace'>,
  { conversationId, runId, toolCallId }: BrowserSurfaceActivation,
  acquireLease: typeof acquireBrowserUseInteractiveLease,
): Promise<void> {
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
    await router.replace({ path, query: { surface: 'browser' } })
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
    const [conversationId, runId, toolCallId] = ['conversationId', 'runId', 'toolCallId'].map((name) => {
      const value = memberOf(payload, name)
      return typeof value === 'string' ? value : undefined
    })
    if (conversationId) listener({ conversationId, runId, toolCallId })
  })
}

const logger = () => getLogger('ProductSurfaceActivation')
