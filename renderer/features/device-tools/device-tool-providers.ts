import {
  askDesktop,
  invokeDesktopCommand,
  listenDesktopEvent,
  requireCommandResult,
} from '../../shell/bridge/desktop-bridge.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { memberOf, messageOf } from '../../shell/diagnostics/thrown-values.ts'

/** What lets the agent use something of this computer, each by a component of its own. */
export type DeviceTool = 'computer_use' | 'browser_use'

/** What the pages read of a component's state. Flags that are absent say nothing. */
export interface DeviceToolProviderStatus {
  /** False: it can't run on this device. */
  supported?: boolean
  installed?: boolean
  provisioned?: boolean
  enabled?: boolean
  compatible?: boolean
  activation_pending?: boolean
  /** A decimal text; who changes the state says which one they have seen. */
  configuration_revision?: string
  permission_ready?: boolean
  operation_ok?: boolean
  authorization_status_available?: boolean
  protocol_ready?: boolean
  host_identity_ready?: boolean
  /** Why it can't be used. */
  error?: string | null
  current_version?: string | null
  latest_version?: string | null
  latest_tag?: string | null
  checked_latest?: boolean
  update_available?: boolean
  blocked_update_required?: boolean
  update_check_error?: string | null
  /** Platform and architecture, joined by a hyphen. */
  native_target?: string | null
  native_material?: NativeMaterial | null
}

/** Which published component is installed. */
export interface NativeMaterial {
  readonly component_id: string
  readonly version: string
  readonly archive_sha256: string
}

/** How far an update is. The stages "complete", "activation_pending" and "failed" end it. */
export interface DeviceToolUpdateProgress {
  operationId?: string
  tool: DeviceTool
  stage: string
  /** In percent. */
  progress: number
  message: string
  loadedBytes?: number
  totalBytes?: number
}

export async function getDeviceToolProviderStatus(request: {
  tool: DeviceTool
  checkLatest: boolean
  verifyAuthorization?: boolean
}): Promise<DeviceToolProviderStatus> {
  const status = await invokeDesktopCommand<DeviceToolProviderStatus>('device_tool_provider_status', request)
  return requireCommandResult(status)
}

export async function setDeviceToolProviderState(request: {
  tool: DeviceTool
  operation: 'enable' | 'disable'
  expectedRevision?: string
}): Promise<void> {
  await askDesktop('device_tool_provider_set_state', request)
}

/** Installs the component, or its newest version. */
export async function updateDeviceToolProvider({
  tool,
  onProgress,
}: {
  tool: DeviceTool
  onProgress?: (progress: DeviceToolUpdateProgress) => void
}): Promise<DeviceToolProviderStatus> {
  const operationId = crypto.randomUUID()
  let stopListening: (() => void) | undefined
  try {
    if (onProgress) {
      stopListening = await listenDesktopEvent('device-tool-provider-update-progress', ({ payload }) => {
        const of = memberOf(payload, 'operationId')
        if (!of || of === operationId) onProgress(payload as DeviceToolUpdateProgress)
      })
    }
    const request = { tool, operationId }
    const status = await askDesktop<DeviceToolProviderStatus>('device_tool_provider_update', request)
    onProgress?.({ ...request, progress: 100, ...lastStage(status) })
    return status
  } catch (error) {
    const text = messageOf(error) || String(error)
    getLogger('DeviceToolProviders').warn('device_tool_provider_update failed', { error: text })
    throw error
  } finally {
    stopListening?.()
  }
}

function lastStage({ activation_pending: isPending }: DeviceToolProviderStatus) {
  return isPending
    ? { stage: 'activation_pending', message: 'Update installed and will activate when Agent Runtime is idle' }
    : { stage: 'complete', message: 'Update complete' }
}
