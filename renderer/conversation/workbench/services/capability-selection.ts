/*
 * Reads and writes a conversation's capability list through desktop commands, behind a port that
 * lets its users work without knowing the bridge. Neither method catches, so a failed command
 * rejects to the caller.
 */
import {
  PRODUCT_CAPABILITY_SELECTION_VERSION,
  type ProductCapabilitySelection,
} from '@quillstead/types/device-surfaces'
import { invokeDesktopCommand } from '../../../shell/bridge/desktop-bridge.ts'

/** Keeps what the user lets the agent use in each conversation, where the agent can ask for it. */
export interface CapabilitySelectionPort {
  read(conversationId: string): Promise<readonly string[]>
  /**
   * Takes the full list, not a change to it: the implementation below sends exactly what it is
   * given, without reading first.
   */
  write(conversationId: string, capabilities: readonly string[]): Promise<void>
}

export const desktopCapabilitySelection: CapabilitySelectionPort = {
  async read(conversationId) {
    const command = 'agent_runtime_product_capability_selection_get'
    const { capabilities } = await invokeDesktopCommand(command, { conversationId })
    return capabilities
  },
  async write(conversationId, capabilities) {
    const schemaVersion = PRODUCT_CAPABILITY_SELECTION_VERSION
    const selection: ProductCapabilitySelection = { schemaVersion, conversationId, capabilities }
    await invokeDesktopCommand('agent_runtime_product_capability_selection_set', { ...selection })
  },
}
