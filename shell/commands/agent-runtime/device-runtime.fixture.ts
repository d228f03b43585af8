/*
 * Stands in for the device runtime in tests, with a plain `process` object in place of a real
 * process. Tests read its counters, set `isRunning` to let it die, and replace `wait` to stretch a
 * start or a stop. Starts and stops run one after the other, and the state that the other methods
 * report is read from the same object at the time of the call.
 */
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { DeviceHostError, deviceUnavailable } from '@quillstead/native-device-host/errors'
import type { DeviceRuntimeStatus } from '@quillstead/native-device-host/runtime/background-device-runtime'
import { PRODUCT_CONTEXT } from '../../agent-runtime-device/product-port/port.fixture.ts'
import type { DeviceRuntime } from './handler-state.ts'

/** A device process that starts at once, unless a test replaces the step. */
export function createTestRuntime(handlers: DeviceHandlers) {
  // One client serves all the processes of a test, so a restart does not give it a new one.
  const client = inMemoryClient(handlers, () => {})
  const process = { isRunning: false, starts: 0, stops: 0, renewals: 0, wait: async () => {} }
  const notReady = (code: string) => new DeviceHostError(code, 'The agent runtime is not running', { retryable: true })

  // Built anew on each call, so a process that a test lets die shows as stopped at once. The
  // instance id comes from the count of starts: `process-1` at first, `process-2` after a restart.
  const status = (): DeviceRuntimeStatus => ({
    phase: process.isRunning ? 'ready' : 'stopped',
    ready: process.isRunning,
    startupTimingsMs: {},
    startupProgress: null,
    lastFailure: null,
    vaultAuthorization: null,
    process: {
      ready: process.isRunning,
      pid: 1,
      restartCount: 0,
      localCoreDurationMs: 1,
      productBootstrapSchema: null,
      runtimeInstanceId: process.isRunning ? `process-${process.starts}` : null,
      channelConfigurationApplied: process.isRunning,
      channelRuntimeState: 'disabled',
    },
  })
  // Like the real one it changes in order, and a stop ends the starts before it.
  let earlier: Promise<unknown> = Promise.resolve()
  // Raised when a stop is called, not when its turn comes, so that starts still in the queue can
  // see it.
  let stopCalls = 0
  // The status is taken after the change. A change that fails rejects for its caller but does not
  // hold up the next one.
  function inOrder(change: () => Promise<void>): Promise<DeviceRuntimeStatus> {
    const changed = earlier.then(change).then(status)
    earlier = changed.catch(() => {})
    return changed
  }
  const runtime: DeviceRuntime = {
    status,
    start() {
      const stopsBefore = stopCalls
      return inOrder(async () => {
        await process.wait()
        // Checked after the wait, so a stop that is called during it ends this start too.
        if (stopCalls !== stopsBefore) throw deviceUnavailable('The agent runtime was stopped meanwhile')
        // Starting a running process is no new start, so the count and the instance id stay the
        // same.
        if (!process.isRunning) process.starts += 1
        process.isRunning = true
      })
    },
    stop() {
      stopCalls += 1
      return inOrder(async () => {
        await process.wait()
        // Stopping what does not run succeeds but is not counted.
        if (process.isRunning) process.stops += 1
        process.isRunning = false
      })
    },
    // Retire and detach act as plain stops here, so they raise the same counter and overtake
    // starts as well.
    retire: () => runtime.stop(),
    detach: () => runtime.stop(),
    startLocalCore: () => runtime.start(),
    // Nothing is ever reported to a listener; the function returned for unsubscribing does
    // nothing.
    on: () => () => {},
    runtimeServiceClient() {
      if (process.isRunning) return client
      throw notReady('RUNTIME_NOT_READY')
    },
    productContext() {
      if (process.isRunning) return PRODUCT_CONTEXT
      throw notReady('PRODUCT_AUTHORITY_NOT_READY')
    },
    lastFailure: () => null,
    diagnosticsBundle: async () => ({ status: status() }),
    authorizeVaultAccess: async () => ({ authorized: true }),
    cancelVaultAccess: async () => ({ cancelled: true }),
    activateDeviceProviderGeneration: async () => {},
    async renewBootstrap() {
      if (process.isRunning) process.renewals += 1
      // Tells whether a process was there to take up the change.
      return process.isRunning
    },
    previewPresentation: async () => ({}),
  }
  return { runtime, process }
}
