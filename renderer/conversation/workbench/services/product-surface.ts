import type { ProductSurfaceContext } from '@quillstead/types/device-surfaces'
import { invokeDesktopCommand } from '../../../shell/bridge/desktop-bridge.ts'

/** Tells the agent what the user looks at beside the conversation. */
export async function publishProductSurface(context: ProductSurfaceContext): Promise<void> {
  await invokeDesktopCommand('agent_runtime_product_surface_publish', { context })
}

export async function clearProductSurface(
  publication: Pick<ProductSurfaceContext, 'conversationId' | 'publicationId'>,
): Promise<void> {
  await invokeDesktopCommand('agent_runtime_product_surface_clear', publication)
}
