import type { ChannelHome } from '@quillstead/cloud/families/channels'
import { Refusal } from '@quillstead/cloud/reply'
import type { BackgroundDeviceRuntime } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { ChannelRefusal } from '@quillstead/types/channel-records'

export interface ChannelHomeDependencies {
  runtime: Pick<BackgroundDeviceRuntime, 'status' | 'productContext' | 'runtimeServiceClient' | 'on'>
  emitToRenderer(event: string, payload: unknown): unknown
}

/** The running device keeps the messaging channels of its account, and of nobody else. Pages hear of each change. */
export function createChannelHome({ runtime, emitToRenderer }: ChannelHomeDependencies): ChannelHome {
  runtime.on('channels', () => emitToRenderer('agent-runtime-channels', null))

  function clientFor(accountId: string): RuntimeServiceClient {
    const isTheirs = runtime.status().ready && runtime.productContext().actor.principalId === accountId
    if (!isTheirs) throw new Refusal('channel_unavailable')
    return runtime.runtimeServiceClient()
  }

  return {
    async ask(accountId, operation, request) {
      const question = { operation, requestJson: JSON.stringify(request) }
      const { answer } = await clientFor(accountId)
        .askChannels(question)
        .catch((error: unknown) => {
          // It ended meanwhile, or waits for a messenger that doesn't answer.
          if (error instanceof Error && 'retryable' in error && error.retryable)
            throw new Refusal('channel_unavailable')
          throw error
        })
      if (answer.case !== 'recordJson') throw new Refusal(answer.value as ChannelRefusal)
      return JSON.parse(answer.value) as never
    },
  }
}
