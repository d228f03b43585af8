import type { ProductConversationPage } from '@quillstead/types/conversations'
import type { DesktopAgentRuntimeClient } from '../../../agent-runtime/port/desktop-client.ts'
import type { DesktopSessionRuntime } from '../../../agent-runtime/readiness/session-runtime.ts'
import type { RemoteConnectionSessionGuard } from './sign-in-guard.ts'

/** What the page asks this device itself, as long as its sign-in lasts. */
export interface ChannelDeviceFunctions {
  /** How the program is that reaches the messengers. */
  readChannelRuntimeState(): Promise<string>
  requireCurrentDeviceId(): Promise<string>
  listConversations: DesktopAgentRuntimeClient['listConversations']
  getConversation: DesktopAgentRuntimeClient['getConversation']
}

export interface ChannelDevice {
  client: Pick<DesktopAgentRuntimeClient, 'status' | 'requireProductVertical' | 'listConversations' | 'getConversation'>
  runtime: Pick<DesktopSessionRuntime, 'ensureControlPlaneReadyForRead'>
}

export function createChannelDeviceFunctions(
  { client, runtime }: ChannelDevice,
  guard: Pick<RemoteConnectionSessionGuard, 'during'>,
): ChannelDeviceFunctions {
  return {
    async readChannelRuntimeState() {
      const { ready, process } = await guard.during(() => client.status())
      if (!ready) return 'unavailable'
      return process.channelConfigurationApplied === false ? 'starting' : (process.channelRuntimeState ?? 'unknown')
    },
    async requireCurrentDeviceId() {
      const { identity } = await guard.during(async () => {
        await runtime.ensureControlPlaneReadyForRead('channel_device_placement')
        return client.requireProductVertical()
      })
      if (!identity?.deviceId) throw new Error('Agent Runtime Device identity is unavailable')
      return identity.deviceId
    },
    listConversations: (options) => guard.during(() => client.listConversations(options)),
    getConversation: (id, options) => guard.during(() => client.getConversation(id, options)),
  }
}

export interface ActiveDeviceConversation {
  conversationId: string
  title: string
  updatedAt: string
}

/** Every conversation of this device that isn't archived. */
export async function listActiveDeviceConversations({
  listConversations,
}: Pick<ChannelDeviceFunctions, 'listConversations'>): Promise<ActiveDeviceConversation[]> {
  const found: ActiveDeviceConversation[] = []
  const seen = new Set<string>()
  let after: ProductConversationPage['next_cursor']
  do {
    const page = await listConversations({ lifecycle: 'active', page_size: 100, ...(after && { after }) })
    for (const { conversation_id: conversationId, title, updated_at: updatedAt } of page.conversations) {
      found.push({ conversationId, title, updatedAt })
    }
    after = page.next_cursor
    const key = after && `${after.updated_at}:${after.conversation_id}`
    if (key && seen.has(key)) throw new Error('Device Conversation catalog cursor did not advance')
    if (key) seen.add(key)
  } while (after)
  return found
}
