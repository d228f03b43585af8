import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { DeviceHostError } from '@quillstead/native-device-host/errors'
import type { DeviceRuntimeStatus } from '@quillstead/native-device-host/runtime/background-device-runtime'
import { PRODUCT_CONTEXT } from '../../agent-runtime-device/product-port/port.fixture.ts'
import type { DeviceRuntime } from './handler-state.ts'

/** A device process that starts at once, unless a test replaces the step. */
export function createTestRuntime(handlers: DeviceHandlers) {
  const client = inMemoryClient(handlers, () => {})
  const process = { isRunning: false, starts: 0, stops: 0, wait: async () => {} }
  const notReady = (code: string) => new DeviceHostError(code, 'The agent runtime is not running', { retryable: true })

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
  const runtime: DeviceRuntime = {
    status,
    async start() {
      await process.wait()
      if (!process.isRunning) process.starts += 1
      process.isRunning = true
      return status()
    },
    async stop() {
      await process.wait()
      if (process.isRunning) process.stops += 1
      process.isRunning = false
      return status()
    },
    detach: () => runtime.stop(),
    startLocalCore: () => runtime.start(),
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
    previewPresentation: async () => ({}),
  }
  return { runtime, process }
}
