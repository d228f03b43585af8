import { createStandingGoalPort } from '../../renderer/agent-runtime/goals/product-standing-goal.ts'
import {
  createStandingGoalOperations,
  type StandingGoalOperations,
} from '../../renderer/agent-runtime/goals/standing-goal-client.ts'
import {
  createDesktopAgentRuntimeClient,
  type DesktopAgentRuntimeClient,
} from '../../renderer/agent-runtime/port/desktop-client.ts'
import type { InvokeCommand } from '../../renderer/agent-runtime/port/device-commands.ts'
import { createTestHandler, SESSION } from '../../shell/commands/agent-runtime/handler.fixture.ts'

export interface PageClient {
  client: DesktopAgentRuntimeClient
  goals: StandingGoalOperations
  device: ReturnType<typeof createTestHandler>['device']
  /** All commands that the page has sent, without their common beginning. */
  sent: string[]
  /** Runs when the page sends that command, before the shell gets it. */
  before: Map<string, () => unknown>
  /** As after a crash: whoever follows something has to begin anew. */
  restartDevice(): Promise<void>
}

/** The page's client with the shell's real commands behind it, and a device in memory. */
export async function connectPage(): Promise<PageClient> {
  const listeners = new Map<string, Set<(event: { event: string; payload: unknown }) => void>>()
  const { call, device } = createTestHandler({
    sendToRenderer(_page, event, payload) {
      for (const listener of listeners.get(event) ?? []) listener({ event, payload })
      return true
    },
  })
  const sent: string[] = []
  const before: PageClient['before'] = new Map()

  const invoke = async (command: string, payload?: unknown) => {
    const name = command.replace(/^agent_runtime_(product_)?/, '')
    sent.push(name)
    await before.get(name)?.()
    return call(command.replace('agent_runtime_', ''), { ...(payload as object), senderWebContentsId: 1 })
  }
  const runtime = { getSnapshot: () => ({ state: 'ready', reason: '', status: null }) as const }
  const goals = createStandingGoalOperations({
    invoke: invoke as InvokeCommand,
    runtime: { ...runtime, ensureControlPlaneReadyForRead: () => Promise.reject(new Error('It is ready')) },
  })
  const client = createDesktopAgentRuntimeClient({
    invoke: invoke as InvokeCommand,
    async listen(event, listener) {
      const others = listeners.get(event) ?? new Set()
      listeners.set(event, others.add(listener))
      return () => void others.delete(listener)
    },
    standingGoals: createStandingGoalPort(goals),
  })
  await call('device_start', SESSION)
  return {
    client,
    goals,
    device,
    sent,
    before,
    async restartDevice() {
      await call('device_stop')
      await call('device_start', SESSION)
    },
  }
}
