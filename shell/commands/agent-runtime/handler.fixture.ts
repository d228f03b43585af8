import { openTestDevice } from '@quillstead/agent-device/src/conversations.fixture'
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { DeviceHostError } from '@quillstead/native-device-host/errors'
import type { DeviceRuntimeStatus } from '@quillstead/native-device-host/runtime/background-device-runtime'
import { onTestFinished, vi } from 'vitest'
import { PRODUCT_CONTEXT, testControlPlane } from '../../agent-runtime-device/product-port/port.fixture.ts'
import {
  type AgentRuntimeDeviceCommandHandlerOptions, createAgentRuntimeDeviceCommandHandler,
} from './command-handler.ts'
import type { ControlPlane, DeviceRuntime } from './handler-state.ts'

export const SESSION = {
  schemaVersion: 'quillstead.desktop.agent-runtime-session.v1',
  apiOrigin: 'https://cloud.example',
  accessToken: 'a',
  refreshToken: 'r',
}

export interface SentEvent {
  pageId: number
  event: string
  payload: Record<string, unknown>
}

/**
 * The whole handler over a device in memory: its ledger is real, its process only counts. `handlers` play whatever the
 * ledger doesn't answer.
 */
export function createTestHandler({
  handlers = {},
  ...options
}: { handlers?: DeviceHandlers } & Partial<AgentRuntimeDeviceCommandHandlerOptions> = {}) {
  const device = openTestDevice()
  onTestFinished(() => device.close())
  const { runtime, process } = createTestRuntime({ ...IDLE_DEVICE, ...device.handlers, ...handlers })
  const sessions: unknown[] = []
  const controlPlane = {
    ...testControlPlane(),
    configureSession: vi.fn((session: unknown) => void sessions.push(session)),
    clearSession: vi.fn(() => void (sessions.length = 0)),
    configureHostedAccount: vi.fn(async () => {}),
    configureHostedResident: vi.fn(async () => ({ enabled: true })),
  } as unknown as ControlPlane
  const events: SentEvent[] = []
  const gonePages = new Set<number>()
  const logger = { warn: vi.fn(), error: vi.fn() }

  const handler = createAgentRuntimeDeviceCommandHandler({
    runtime,
    controlPlane,
    logger,
    sendToRenderer(pageId, event, payload) {
      if (gonePages.has(pageId)) return false
      events.push({ pageId, event, payload: payload as SentEvent['payload'] })
      return true
    },
    ...options,
  })
  onTestFinished(async () => void (await handler.handleCommand('agent_runtime_device_stop')))

  return {
    handler,
    runtime,
    process,
    controlPlane,
    device,
    logger,
    events,
    gonePages,
    /** Whose session is configured. */
    session: () => sessions.at(-1) ?? null,
    async call(command: string, payload?: object): Promise<unknown> {
      return (await handler.handleCommand(`agent_runtime_${command}`, payload)).value
    },
  }
}

const IDLE_DEVICE: DeviceHandlers = {
  automationClaimDue: () => ({}),
}

/** A device process that starts at once, unless a test replaces the step. */
function createTestRuntime(handlers: DeviceHandlers) {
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
