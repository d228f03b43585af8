/*
 * Measures the command handler where it carries the most: a long stream of records to one page,
 * status commands during that stream, large terminal output, and a reload with thousands of
 * conversations. The handlers run on test devices in this process, and most measurements name a
 * peer that does the bare work alone, for comparison. The benchmarks run one after another,
 * because they share one thread and would otherwise slow each other down.
 */
import { openTestDevice, startConversation } from '@quillstead/agent-device/src/conversations.fixture'
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { LedgerRecordSchema } from '@quillstead/agent-protocol/records'
import { decodeRecord } from '@quillstead/agent-runtime-product-client/ledger-records'
import { encode } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { receivedBytes, type RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import { setTimeout as delay } from 'node:timers/promises'
import type { Measure } from '../../../scripts/bench/harness.ts'
import {
  CONVERSATION,
  CURSOR_TEXT,
  ledgerRecord,
  testControlPlane,
} from '../../agent-runtime-device/product-port/port.fixture.ts'
import {
  type AgentRuntimeDeviceCommandHandlerOptions,
  createAgentRuntimeDeviceCommandHandler,
} from './command-handler.ts'
import { createTestRuntime } from './device-runtime.fixture.ts'
import type { ControlPlane } from './handler-state.ts'
import { terminalRoutes } from './terminal-sessions.ts'

export default async function (measure: Measure) {
  await recordsToOnePage(measure)
  await terminalOutput(measure)
  await reloadWithManyConversations(measure)
}

const controlPlane = { ...testControlPlane(), clearSession() {}, async endSession() {} } as unknown as ControlPlane

/** On a device that runs. */
function createHandler(handlers: DeviceHandlers, options: Partial<AgentRuntimeDeviceCommandHandlerOptions> = {}) {
  const { runtime, process } = createTestRuntime(handlers)
  // Set before the handler is made, so that its commands meet a device that already runs.
  process.isRunning = true
  return createAgentRuntimeDeviceCommandHandler({ runtime, controlPlane, sendToRenderer: () => true, ...options })
}

async function recordsToOnePage(measure: Measure): Promise<void> {
  // Encoded once and yielded 100,000 times, so that encoding doesn't count towards the stream.
  const record = encode(LedgerRecordSchema, ledgerRecord(1n))
  const handlers: DeviceHandlers = {
    async *subscribeConversationRecords() {
      for (let sent = 0; sent < 100_000; sent++) yield record
    },
  }
  const client = inMemoryClient(handlers)
  // Each call of follow puts the resolver of its own promise here, and the payload of kind
  // 'closed' calls it. Two calls at once would overwrite each other's.
  let pageIsServed = () => {}
  const handler = createHandler(handlers, {
    sendToRenderer(_pageId, _event, payload) {
      if ((payload as { kind: string }).kind === 'closed') pageIsServed()
      return true
    },
  })
  const page = { senderWebContentsId: 1 }

  async function follow(): Promise<void> {
    // Made before the subscription, so that the closing event can't come before somebody waits for
    // it.
    const served = new Promise<void>((resolve) => (pageIsServed = resolve))
    const subscribe = 'agent_runtime_product_subscribe_records'
    const wanted = { conversationId: CONVERSATION, cursor: CURSOR_TEXT }
    const { value } = await handler.handleCommand(subscribe, { ...page, ...wanted })
    const activate = 'agent_runtime_product_activate_records_subscription'
    // What the subscribe command returned is handed back here to name the subscription to
    // activate.
    await handler.handleCommand(activate, { ...page, ...(value as object) })
    await served
  }

  await measure({
    name: '100,000 records to one page',
    rounds: 5,
    run: follow,
    peer: {
      name: "the client's stream, decoded",
      async run() {
        for await (const message of client.subscribeConversationRecords({})) decodeRecord(receivedBytes(message)!)
      },
    },
    limit: { ratio: 1.2 },
  })
  await measure({
    name: 'The slowest status command meanwhile',
    rounds: 5,
    async run() {
      let slowest = 0
      let isServed = false
      const served = follow().then(() => void (isServed = true))
      while (!isServed) {
        // The timer is part of the measurement: if the stream holds the thread for 30 ms when the
        // 10 ms are over, the command starts late and the wait counts, not just its own run.
        const start = performance.now()
        await delay(10)
        await handler.handleCommand('agent_runtime_device_status')
        slowest = Math.max(slowest, performance.now() - start - 10)
      }
      await served
      // A round gives its longest delay, not the time that the whole stream took.
      return slowest
    },
    limit: { longest: 50 },
  })
}

async function terminalOutput(measure: Measure): Promise<void> {
  const data = Buffer.alloc(1_000_000, 'a line of output\r\n')
  // All 50 chunks share one buffer of 1,000,000 bytes, so 50 MB are encoded while only one is
  // held.
  const chunks = Array.from({ length: 50 }, (_, index) => ({ cursor: BigInt(index), data }))
  const client = { terminalRead: async () => ({ chunks }) } as unknown as RuntimeServiceClient
  const peer = { name: 'its base64 alone', run: () => void chunks.map((chunk) => chunk.data.toString('base64')) }
  for (const enabled of [false, true]) {
    // The routes are called directly, without the command handler, so that only the work of
    // reading and encoding is measured.
    const routes = new Map<string, (payload: object) => unknown>(
      Object.entries(
        terminalRoutes({
          runtime: { runtimeServiceClient: () => client },
          terminalDiagnostics: { enabled, record() {} },
        }),
      ),
    )
    const read = routes.get('agent_runtime_terminal_session_read')!
    await measure({
      name: `50 MB of terminal output${enabled ? ', recorded' : ''}`,
      run: async () => void (await read!({ request: {} })),
      peer,
      // Only developers have a record made, and it looks at every byte.
      limit: enabled ? { added: 150 } : { ratio: 3 },
    })
  }
}

/** Pages are refused from the beginning of a reload on. */
async function reloadWithManyConversations(measure: Measure): Promise<void> {
  const device = openTestDevice()
  for (let index = 0; index < 5000; index++) await startConversation(device.port)
  const handler = createHandler(
    { automationClaimDue: () => ({}), ...device.handlers },
    // It would offer them all to the cloud, on the same processor.
    { conversationProvisioningReconcilerFactory: () => ({ start() {}, stop() {}, enqueue() {} }) as never },
  )
  await measure({
    name: 'From the beginning of a reload to its change, with 5,000 conversations',
    rounds: 5,
    async run() {
      const start = performance.now()
      let changedAt = 0
      // The callback marks the moment of the change. What the reload does afterwards is awaited,
      // so that it can't run into the next round, but isn't counted.
      await handler.mutateDeviceProcessBootstrap(() => void (changedAt = performance.now()))
      return changedAt - start
    },
    peer: {
      name: 'listing them',
      async run() {
        let after: object | undefined
        // Follows the cursor until there is none; at 100 to a page, 5,000 conversations take at
        // least 50 requests.
        do {
          const options = { lifecycle: 'active', page_size: 100, ...(after && { after }) }
          after = (await device.port.listConversations(options)).next_cursor
        } while (after)
      },
    },
    limit: { ratio: 1.2 },
  })
  // The handler stops its device work before the device that serves it is closed.
  await handler.handleCommand('agent_runtime_device_stop')
  device.close()
}
