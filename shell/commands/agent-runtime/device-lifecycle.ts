/*
 * Holds the commands that start and end the device or tell its state. Starts wait for each other
 * through `changes.inOrder`, while stop, retire and detach go ahead at once and mark the starts
 * before them as overtaken. A start therefore asks after its waits whether it is still wanted, and
 * gives up with a retryable error if not. The session, the background owners and what pages hold
 * have to follow the process, so both ways change them in a fixed order around it.
 */
import { deviceUnavailable } from '@quillstead/native-device-host/errors'
import type { DeviceRuntimeStatus } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { DesktopAgentRuntimeSession, ProductReadiness } from '@quillstead/types/agent-runtime-device'
import { inspectRuntimeProductReadiness } from '../../agent-runtime-device/product-port/runtime-product-port.ts'
import type { BackgroundOwners } from './background-owners.ts'
import { safeErrorCode } from './command-error.ts'
import type { DeviceChanges } from './device-changes.ts'
import { assertEmptyPayload } from './empty-payload.ts'
import type { ControlPlane, DeviceRuntime, Payload, Routes } from './handler-state.ts'

export interface DeviceLifecycleDependencies {
  runtime: DeviceRuntime
  controlPlane: ControlPlane
  owners: BackgroundOwners
  changes: DeviceChanges
  /** Ends what pages hold on the device. */
  releaseAll(reason: string): void
}

export function deviceLifecycleRoutes(dependencies: DeviceLifecycleDependencies): Routes {
  const { runtime, controlPlane, owners, changes, releaseAll } = dependencies

  function start(session: Payload): Promise<DeviceRuntimeStatus> {
    return changes.inOrder(async (isOvertaken) => {
      function assertWanted(): void {
        if (isOvertaken()) throw deviceUnavailable('The agent runtime was stopped meanwhile')
      }
      // A stop may have come while this start was still in the queue. It must give up before it
      // sets a session that nobody would clear.
      assertWanted()
      const before = runtime.status()
      // No device is ready, so whatever pages still hold belongs to a process that has ended.
      if (!before.ready) releaseAll('runtime_start')
      controlPlane.configureSession(session as unknown as DesktopAgentRuntimeSession)
      try {
        const status = await startWithLatestBootstrap(assertWanted)
        await controlPlane.configureHostedAccount(runtime.runtimeServiceClient())
        assertWanted()
        const instance = runtimeInstanceIdFromStatus(before)
        // A missing id before the start tells nothing and does not count as a change. From
        // `process-1` to `process-2` does, and so does a known id that is missing afterwards.
        const isReplaced = before.ready && instance !== null && runtimeInstanceIdFromStatus(status) !== instance
        if (isReplaced) releaseAll('runtime_generation_changed')
        // True asks for owners that fit a new process, either because none was ready before or
        // because it was replaced.
        await owners.ensure(!before.ready || isReplaced)
        assertWanted()
        return status
      } catch (error) {
        // Whoever has stopped the device tidies up, and the next session may be there already.
        assertWanted()
        // A device that was ready before is in use by other windows, so a failed start leaves
        // their session and background work alone.
        if (!before.ready) {
          await owners.drop()
          controlPlane.clearSession()
        }
        throw error
      }
    })
  }

  async function startWithLatestBootstrap(assertWanted: () => void): Promise<DeviceRuntimeStatus> {
    for (;;) {
      // The counts are copied, because `changes.bootstrap` may go up during the start. If
      // `needingProcess` goes from 0 to 1 the device is stopped and started again; if only `told`
      // goes up, the running process is told once more.
      const { told, needingProcess } = changes.bootstrap
      const status = await runtime.start()
      assertWanted()
      // A change that came during the start may have come too late for it.
      if (changes.bootstrap.needingProcess === needingProcess) {
        if (changes.bootstrap.told !== told) await runtime.renewBootstrap()
        return status
      }
      // The loop ends with the first start during which no change came that needs a new process.
      await runtime.stop()
      assertWanted()
    }
  }

  const end = (how: () => Promise<DeviceRuntimeStatus>) => (payload: Payload) => {
    // Checked before the overtaking, so that a refused payload neither stops the device nor
    // cancels a waiting start.
    assertEmptyPayload(payload)
    return changes.overtaking(async () => {
      releaseAll('runtime_stop')
      try {
        await owners.drop()
        return await how()
      } finally {
        // Runs even if dropping the owners or stopping the device fails, so a device that resists
        // does not keep the user signed in.
        await controlPlane.endSession()
      }
    })
  }

  function productReadiness(): ProductReadiness {
    const found: { runtimeClient?: object; productContext?: object } = {}
    try {
      found.runtimeClient = runtime.runtimeServiceClient()
      // If this one throws, the client found above is kept, and the report then lacks the context
      // alone.
      found.productContext = runtime.productContext()
    } catch (error) {
      // An error with another code is a real failure and goes to the caller.
      if (!NOT_READY.has(safeErrorCode(error))) throw error
    }
    return inspectRuntimeProductReadiness({ ...found, controlPlane })
  }

  const withoutPayload =
    <Answer>(answer: () => Answer) =>
    (payload: Payload) => {
      assertEmptyPayload(payload)
      return answer()
    }

  return {
    agent_runtime_device_start: start,
    agent_runtime_device_stop: end(() => runtime.stop()),
    agent_runtime_device_retire: end(() => runtime.retire()),
    agent_runtime_device_detach: end(() => runtime.detach()),
    agent_runtime_device_status: withoutPayload(() => runtime.status()),
    agent_runtime_device_diagnostics: withoutPayload(() => runtime.diagnosticsBundle()),
    agent_runtime_product_readiness: withoutPayload(productReadiness),
  }
}

const NOT_READY: ReadonlySet<string> = new Set(['RUNTIME_NOT_READY', 'PRODUCT_AUTHORITY_NOT_READY'])

/** Another one for each device process. */
function runtimeInstanceIdFromStatus({ process }: DeviceRuntimeStatus): string | null {
  // A blank id is treated like a missing one, since it could not tell two processes apart.
  return process.runtimeInstanceId?.trim() || null
}
