import type { ChannelHome } from '@quillstead/cloud/families/channels'
import type { BackgroundDeviceRuntime } from '@quillstead/native-device-host/runtime/background-device-runtime'
import { type AccountDevice, askDeviceOf } from './account-device.ts'

export interface ChannelHomeDependencies {
  runtime: AccountDevice & Pick<BackgroundDeviceRuntime, 'on'>
  emitToRenderer(event: string, payload: unknown): unknown
}

/** The running device keeps the messaging channels of its account, and of nobody else. Pages hear of each change. */
export function createChannelHome({ runtime, emitToRenderer }: ChannelHomeDependencies): ChannelHome {
  runtime.on('channels', () => emitToRenderer('agent-runtime-channels', null))
  return {
    ask: (accountId, operation, request) =>
      askDeviceOf(runtime, accountId, 'channel_unavailable', (client) =>
        client.askChannels({ operation, requestJson: JSON.stringify(request) }),
      ),
  }
}
