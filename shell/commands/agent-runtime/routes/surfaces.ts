/*
 * Connects pages that publish their surfaces and capability selections with an agent that reads
 * them. Both are kept in registries outside these routes: writes carry the sending page's id, and
 * reads carry only the payload. Ensuring a browser first looks for one already shown, and
 * otherwise finds the conversation's page and sends it an activation event.
 */
import { randomUUID } from 'node:crypto'
import type { ProductCapabilitySelectionRegistry } from '@quillstead/native-device-host/surfaces/capability-selection-registry'
import type { ProductSurfaceRegistry } from '@quillstead/native-device-host/surfaces/product-surface-registry'
import type { ProductSurfaceContext } from '@quillstead/types/device-surfaces'
import { AgentRuntimeDeviceCommandError } from '../command-error.ts'
import type { Payload, Routes, SendToRenderer } from '../handler-state.ts'

export const AGENT_RUNTIME_PRODUCT_SURFACE_ACTIVATION_EVENT = 'agent-runtime-product-surface-activation'

export interface SurfaceRouteDependencies {
  productSurfaceRegistry: Pick<ProductSurfaceRegistry, 'publish' | 'clear' | 'get' | 'ensureBrowser'>
  productCapabilitySelectionRegistry: Pick<ProductCapabilitySelectionRegistry, 'set' | 'get'>
  /**
   * Null means that no page can show the conversation's surface, which makes ensuring a browser
   * fail.
   */
  surfaceRendererForConversation(conversationId: unknown): number | null
  sendToRenderer: SendToRenderer
}

/** Pages tell what they show and choose. The agent asks for it, and may have a page open a browser. */
export function surfaceRoutes(dependencies: SurfaceRouteDependencies): Routes {
  const { productSurfaceRegistry: surfaces, productCapabilitySelectionRegistry: selections } = dependencies
  const { surfaceRendererForConversation, sendToRenderer } = dependencies
  // The bridge has written it.
  const pageOf = ({ senderWebContentsId }: Payload) => senderWebContentsId as number

  // A browser already on show is returned at once, with no event and no search for a page. Another
  // kind of surface doesn't count, so the activation still goes ahead.
  async function ensureBrowser(payload: Payload): Promise<ProductSurfaceContext> {
    const shown = surfaces.get(payload)
    if (shown?.kind === 'browser') return shown
    const pageId = surfaceRendererForConversation(payload.conversationId)
    if (pageId === null) throw new AgentRuntimeDeviceCommandError('BROWSER_SURFACE_RENDERER_UNAVAILABLE')
    // `requestId` follows the spread, so a fresh id replaces any in the payload. The callback
    // sends to the same page id that the registry gets, so the activation goes to the page the
    // request is recorded for.
    return surfaces.ensureBrowser({ ...payload, requestId: randomUUID() }, pageId, (activation) =>
      sendToRenderer(pageId, AGENT_RUNTIME_PRODUCT_SURFACE_ACTIVATION_EVENT, activation),
    )
  }

  return {
    agent_runtime_product_surface_publish: (payload) => surfaces.publish(payload, pageOf(payload)),
    // Like publishing, clearing names the page, so the registry can tell whose surface is meant.
    agent_runtime_product_surface_clear: (payload) => surfaces.clear(payload, pageOf(payload)),
    agent_runtime_product_surface_get: (payload) => surfaces.get(payload),
    agent_runtime_product_surface_ensure_browser: ensureBrowser,
    agent_runtime_product_capability_selection_set: (payload) => selections.set(payload, pageOf(payload)),
    agent_runtime_product_capability_selection_get: (payload) => selections.get(payload),
  }
}
