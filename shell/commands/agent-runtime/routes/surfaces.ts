import { randomUUID } from 'node:crypto'
import type { ProductCapabilitySelectionRegistry } from '@quillstead/native-device-host/surfaces/capability-selection-registry'
import type { ProductSurfaceRegistry } from '@quillstead/native-device-host/surfaces/product-surface-registry'
import { AgentRuntimeDeviceCommandError } from '../command-error.ts'
import { COMMANDS } from '../command-names.ts'
import type { Payload, Routes, SendToRenderer } from '../handler-state.ts'

export const AGENT_RUNTIME_PRODUCT_SURFACE_ACTIVATION_EVENT = 'agent-runtime-product-surface-activation'

export interface SurfaceRouteDependencies {
  productSurfaceRegistry: Pick<ProductSurfaceRegistry, 'publish' | 'clear' | 'get' | 'ensureBrowser'>
  productCapabilitySelectionRegistry: Pick<ProductCapabilitySelectionRegistry, 'set' | 'get'>
  surfaceRendererForConversation(conversationId: unknown): number | null
  sendToRenderer: SendToRenderer
}

/** Pages tell what they show and choose. The agent asks for it, and may have a page open a browser. */
export function surfaceRoutes(dependencies: SurfaceRouteDependencies): Routes {
  const { productSurfaceRegistry: surfaces, productCapabilitySelectionRegistry: selections } = dependencies
  const { surfaceRendererForConversation, sendToRenderer } = dependencies
  // The bridge has written it.
  const pageOf = ({ senderWebContentsId }: Payload) => senderWebContentsId as number

  async function ensureBrowser(payload: Payload): Promise<unknown> {
    const shown = surfaces.get(payload)
    if (shown?.kind === 'browser') return shown
    const pageId = surfaceRendererForConversation(payload.conversationId)
    if (pageId === null) throw new AgentRuntimeDeviceCommandError('BROWSER_SURFACE_RENDERER_UNAVAILABLE')
    return surfaces.ensureBrowser({ ...payload, requestId: randomUUID() }, pageId, (activation) =>
      sendToRenderer(pageId, AGENT_RUNTIME_PRODUCT_SURFACE_ACTIVATION_EVENT, activation),
    )
  }

  return [
    [COMMANDS.PRODUCT_SURFACE_PUBLISH, (payload) => surfaces.publish(payload, pageOf(payload))],
    [COMMANDS.PRODUCT_SURFACE_CLEAR, (payload) => surfaces.clear(payload, pageOf(payload))],
    [COMMANDS.PRODUCT_SURFACE_GET, (payload) => surfaces.get(payload)],
    [COMMANDS.PRODUCT_SURFACE_ENSURE_BROWSER, ensureBrowser],
    [COMMANDS.PRODUCT_CAPABILITY_SELECTION_SET, (payload) => selections.set(payload, pageOf(payload))],
    [COMMANDS.PRODUCT_CAPABILITY_SELECTION_GET, (payload) => selections.get(payload)],
  ]
}
