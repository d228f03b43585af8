/*
 * Sends the commands about device tools over the desktop bridge. The update alone does more: it
 * gives its run an id, passes on the progress events that fit it, adds a closing one itself and
 * stops listening however it ends.
 */
import type { PayloadOf } from '@quillstead/types/desktop-commands'
import type { DeviceTool, DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import { askDesktop, listenDesktopEvent } from '../../shell/bridge/desktop-bridge.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { memberOf, messageOf } from '../../shell/diagnostics/thrown-values.ts'

/** How far an update is. The stages "complete", "activation_pending" and "failed" end it. */
export interface DeviceToolUpdateProgress {
  /**
   * Events without it are passed on too, to whichever updates are listening.
   */
  operationId?: string
  tool: DeviceTool
  stage: string
  /** In percent. */
  progress: number
  message: string
  loadedBytes?: number
  totalBytes?: number
}

export function getDeviceToolProviderStatus(
  request: PayloadOf<'device_tool_provider_status'>[0],
): Promise<DeviceToolProviderStatus> {
  return askDesktop('device_tool_provider_status', request)
}

export async function setDeviceToolProviderState(
  request: PayloadOf<'device_tool_provider_set_state'>[0],
): Promise<void> {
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
    // Listening is awaited before the command goes out, so that its first events aren't missed.
    if (onProgress) {
      stopListening = await listenDesktopEvent('device-tool-provider-update-progress', ({ payload }) => {
        const of = memberOf(payload, 'operationId')
        if (!of || of === operationId) onProgress(payload as DeviceToolUpdateProgress)
      })
    }
    const request = { tool, operationId }
    const status = await askDesktop('device_tool_provider_update', request)
    // The caller thus hears of the end at 100 percent even if the desktop sent no event for it. A
    // failed update doesn't get here, and is told by the rejection alone.
    onProgress?.({ ...request, progress: 100, ...lastStage(status) })
    return status
  } catch (error) {
    const text = messageOf(error) || String(error)
    getLogger('DeviceToolProviders').warn('device_tool_provider_update failed', { error: text })
    throw error
  } finally {
    // Also runs after an error. There is nothing to call if no callback was given or listening
    // itself failed.
    stopListening?.()
  }
}

function lastStage({ activation_pending: isPending }: DeviceToolProviderStatus) {
  return isPending
    ? { stage: 'activation_pending', message: 'Update installed and will activate when Agent Runtime is idle' }
    : { stage: 'complete', message: 'Update complete' }
}
