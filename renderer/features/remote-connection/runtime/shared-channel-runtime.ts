import { httpClient } from '../../../shell/http/http-client.ts'
import { createChannelControlClient } from '../records/channel-control-client.ts'
import { type AgentRuntimeChannelRuntime, createAgentRuntimeChannelRuntime } from './channel-runtime.ts'
import { createDeviceChannelBinding } from './device-channel-binding.ts'

let shared: AgentRuntimeChannelRuntime | undefined

/** The channels of whoever is signed in at the moment. A page has a runtime of its own, which ends with the sign-in. */
export function sharedChannelRuntime(): AgentRuntimeChannelRuntime {
  return (shared ??= createAgentRuntimeChannelRuntime({
    control: createChannelControlClient(httpClient),
    createBinding: (input) => createDeviceChannelBinding(input),
  }))
}
