import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import type { BackgroundDeviceRuntime } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'
import { AgentRuntimeDeviceCommandError } from './command-error.ts'
import type { Payload, Routes } from './handler-state.ts'
import { normalizedSenderId } from './sender-id.ts'

export interface VaultAuthorization {
  readonly routes: Routes
  /** Withdraws what the page has asked for. */
  releaseSender(pageId: number): Promise<unknown>
}

/** The user's consent to open the vault of keys. The system can ask for it once at a time, on behalf of one page. */
export function createVaultAuthorization({
  runtime,
  controlPlane,
}: {
  runtime: Pick<BackgroundDeviceRuntime, 'authorizeVaultAccess' | 'cancelVaultAccess'>
  controlPlane: Pick<DeviceProductControlPlane, 'configureSession'>
}): VaultAuthorization {
  let pending: VaultRequest | null = null

  function authorize(payload: Payload): Promise<object> {
    const pageId = normalizedSenderId(payload.senderWebContentsId)
    if (pending) {
      const isOwn = pending.pageId === pageId && !pending.isRetired
      if (!isOwn) throw new AgentRuntimeDeviceCommandError('VAULT_AUTHORIZATION_BUSY')
      return pending.outcome
    }
    const request: VaultRequest = { pageId, isRetired: false, outcome: Promise.resolve().then(ask) }
    pending = request
    return request.outcome

    async function ask(): Promise<object> {
      try {
        controlPlane.configureSession(payload as unknown as DesktopAgentRuntimeSession)
        const result = await runtime.authorizeVaultAccess()
        if (request.isRetired) throw new AgentRuntimeDeviceCommandError('DEVICE_IDENTITY_HELPER_CANCELLED')
        return result
      } finally {
        pending = null
      }
    }
  }

  async function withdraw(request: VaultRequest): Promise<object> {
    request.isRetired = true
    return runtime.cancelVaultAccess()
  }

  return {
    routes: {
      agent_runtime_device_authorize_vault: authorize,
      agent_runtime_device_cancel_vault_authorization: async (payload) => {
        const pageId = normalizedSenderId(payload.senderWebContentsId)
        if (!pending) return undefined
        if (pending.pageId !== pageId) throw new AgentRuntimeDeviceCommandError('VAULT_AUTHORIZATION_NOT_OWNED')
        return withdraw(pending)
      },
    },
    releaseSender: async (pageId) => (pending?.pageId === pageId ? withdraw(pending) : undefined),
  }
}

interface VaultRequest {
  pageId: number
  /** Its page doesn't want the answer any more. */
  isRetired: boolean
  outcome: Promise<object>
}
