/*
 * Builds a real command handler over an in-memory device, with a control plane whose session calls
 * are mocks. What the handler does can be read back: messages to pages land in `events`, sessions
 * in a list behind `session()`, running supervisors in a set. Caller options are spread last and
 * replace any of these dependencies. It must be called inside a running test, because clean-up is
 * registered with `onTestFinished`.
 */
import { openTestDevice } from '@quillstead/agent-device/src/conversations.fixture'
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { onTestFinished, vi } from 'vitest'
import { AutomationSupervisor } from '../../agent-runtime-device/automation-supervisor.ts'
import { testControlPlane } from '../../agent-runtime-device/product-port/port.fixture.ts'
import {
  type AgentRuntimeDeviceCommandHandlerOptions,
  createAgentRuntimeDeviceCommandHandler,
} from './command-handler.ts'
import { createTestRuntime } from './device-runtime.fixture.ts'
import type { ControlPlane } from './handler-state.ts'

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
  // Later spreads win: a test's own `handlers` replace the ledger's answer of the same name, and
  // both replace the idle default.
  const { runtime, process } = createTestRuntime({ ...IDLE_DEVICE, ...device.handlers, ...handlers })
  const sessions: unknown[] = []
  const controlPlane = {
    ...testControlPlane(),
    configureSession: vi.fn((session: unknown) => void sessions.push(session)),
    clearSession: vi.fn(() => void (sessions.length = 0)),
    endSession: vi.fn(async () => void (sessions.length = 0)),
    configureHostedAccount: vi.fn(async () => {}),
    configureHostedResident: vi.fn(async () => ({ enabled: true })),
  } as unknown as ControlPlane
  const events: SentEvent[] = []
  // A test adds a page id here to play a closed page: sending then returns false and records
  // nothing.
  const gonePages = new Set<number>()
  const logger = { warn: vi.fn(), error: vi.fn() }
  const supervisors = new Set<AutomationSupervisor>()

  const handler = createAgentRuntimeDeviceCommandHandler({
    runtime,
    controlPlane,
    logger,
    sendToRenderer(pageId, event, payload) {
      if (gonePages.has(pageId)) return false
      events.push({ pageId, event, payload: payload as SentEvent['payload'] })
      return true
    },
    // Wraps the real supervisor so that the set follows start and stop. `stopAndDrain` takes it
    // out at once, before the draining is over.
    automationSupervisorFactory(supervisorOptions) {
      const supervisor = new AutomationSupervisor(supervisorOptions)
      return {
        start: () => void (supervisors.add(supervisor), supervisor.start()),
        stop: () => void (supervisors.delete(supervisor), supervisor.stop()),
        stopAndDrain: () => (supervisors.delete(supervisor), supervisor.stopAndDrain()),
        wake: () => supervisor.wake(),
      }
    },
    ...options,
  })
  // Vitest runs these callbacks in reverse order, so the handler stops while the device registered
  // above is still open.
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
    /** Those that run. */
    supervisors,
    /** Whose session is configured. */
    session: () => sessions.at(-1) ?? null,
    async call(command: string, payload?: object): Promise<unknown> {
      return (await handler.handleCommand(`agent_runtime_${command}`, payload)).value
    },
  }
}

/**
 * The empty answer to a claim means that no automation is handed out unless a test overrides it.
 */
const IDLE_DEVICE: DeviceHandlers = {
  automationClaimDue: () => ({}),
}
