import type {
  AgentRuntimeDeviceStatus,
  DesktopAgentRuntimeSession,
  ProductReadiness,
} from '@quillstead/types/agent-runtime-device'
import type { AnswerOf, PayloadOf } from '@quillstead/types/desktop-commands'
import type { AgentCommands } from '@quillstead/types/desktop-commands/agent'
import { AgentRuntimeProductVerticalUnavailableError } from './errors.ts'

/** Sends a command to the shell. A failure rejects, and carries the shell's code. */
export type InvokeCommand = <Name extends keyof AgentCommands>(
  command: Name,
  ...payload: PayloadOf<Name>
) => Promise<AnswerOf<Name>>

/** Starts and ends the agent's device, and asks how it is doing. */
export interface DeviceCommands {
  /** Makes the device work for the session's account. */
  start(session: DesktopAgentRuntimeSession): Promise<AgentRuntimeDeviceStatus>
  /** Has the system ask the user whether the device may open its vault. */
  authorizeVaultAccess(session: DesktopAgentRuntimeSession): Promise<void>
  cancelVaultAccess(): Promise<void>
  status(): Promise<AgentRuntimeDeviceStatus>
  stop(): Promise<AgentRuntimeDeviceStatus>
  /** Lets go of the device, which goes on with what it does. */
  detach(): Promise<AgentRuntimeDeviceStatus>
  diagnostics(): Promise<object>
  productReadiness(): Promise<ProductReadiness>
  /** Rejects with what is missing unless the agent takes product requests. */
  requireProductVertical(): Promise<ProductReadiness>
}

export function createDeviceCommands(invoke: InvokeCommand): DeviceCommands {
  const productReadiness = () => invoke('agent_runtime_product_readiness')
  return {
    start: (session) => invoke('agent_runtime_device_start', session),
    async authorizeVaultAccess(session) {
      await invoke('agent_runtime_device_authorize_vault', session)
    },
    async cancelVaultAccess() {
      await invoke('agent_runtime_device_cancel_vault_authorization')
    },
    status: () => invoke('agent_runtime_device_status'),
    stop: () => invoke('agent_runtime_device_stop'),
    detach: () => invoke('agent_runtime_device_detach'),
    diagnostics: () => invoke('agent_runtime_device_diagnostics'),
    productReadiness,
    async requireProductVertical() {
      const readiness = await productReadiness()
      if (!readiness.ready) throw new AgentRuntimeProductVerticalUnavailableError(readiness)
      return readiness
    },
  }
}
