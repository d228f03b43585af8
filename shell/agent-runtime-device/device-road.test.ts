import { AutomationGoalStatus, AutomationOccurrenceStatus as Status } from '@quillstead/agent-protocol/local_runtime'
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { automationsOf } from '@quillstead/agent-device/src/automations/automations.fixture'
import { openTestDevice, startConversation, type TestDevice } from '@quillstead/agent-device/src/conversations.fixture'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { expect, onTestFinished, test, vi } from 'vitest'
import { AutomationSupervisor } from './automation-supervisor.ts'
import { DeviceConversationProvisioningReconciler } from './conversation-provisioning-reconciler.ts'

/** Over the device's real ledger. */
function openDevice(now?: () => number) {
  const device = openTestDevice({ now })
  onTestFinished(() => device.close())
  return device
}

test('private conversations are found and registered, automations left out', async () => {
  const { port } = openDevice()
  const first = await startConversation(port)
  const second = await startConversation(port, { title: 'Plans' })
  await second.say('Hello')
  await port.createConversation(
    { schema_version: 'quillstead.product.agent.v1', conversation_id: uuid(70), kind: 'automation', title: 'Daily' },
    'key',
  )
  const warn = vi.fn()
  const reconcile = vi.spyOn(port, 'reconcileDesktopConversationProvisioning')
  const reconciler = new DeviceConversationProvisioningReconciler({ productPort: port, logger: { warn } })
  reconciler.start()
  await vi.waitFor(() => expect(reconciler.status()).toMatchObject({ resolvedConversationCount: 2, running: false }))
  expect(warn).not.toHaveBeenCalled()
  expect(new Set(reconcile.mock.calls.flat())).toEqual(new Set([first.id, second.id]))
  for (const { value } of reconcile.mock.settledResults) expect(value).toMatchObject({ status: 'acknowledged' })
})

test('what was missed while the computer slept runs once, in one conversation, whichever answers are lost', async () => {
  let now = Date.parse('2026-01-05T07:00Z')
  const device = openDevice(() => now)
  const { port, given, handlers } = device
  const automations = automationsOf(device)
  const goalId = await automations.add()
  now += 3 * 24 * 3_600_000

  loseFirstAnswer(port, 'createConversation')
  loseFirstAnswer(port, 'submitMessage')
  const fail = vi.fn(handlers.automationFailClaim!)
  const lostAtLast: DeviceHandlers = {
    ...handlers,
    automationFailClaim: fail,
    automationAcknowledgeAdmission() {
      throw new Error('lost')
    },
  }
  const supervisor = new AutomationSupervisor({
    runtimeClient: inMemoryClient(lostAtLast, () => {}),
    productPort: port,
    now: () => now,
  })
  onTestFinished(() => supervisor.stopAndDrain())
  supervisor.start()
  for (const failures of [1, 2]) {
    await vi.waitFor(() => expect(fail).toHaveBeenCalledTimes(failures))
    now += 60_000
    supervisor.wake()
  }
  await supervisor.stopAndDrain()
  expect(given).toHaveLength(1)
  const { conversations } = await port.listConversations({})
  expect(conversations).toMatchObject([{ title: 'Daily', kind: 'automation' }])
  expect((await automations.get(goalId)).latestOccurrence).toMatchObject({ runId: given[0], claimAttempt: 2 })
})

test('while its conversation is archived an automation says so, and each day tries anew', async () => {
  let now = Date.parse('2026-01-05T07:00Z')
  const device = openDevice(() => now)
  const { port, handlers } = device
  const chat = await startConversation(port, { title: 'Plans' })
  const automations = automationsOf(device)
  const execution = {
    requestedModelClass: 'chat.balanced',
    sessionTarget: 1,
    approvalPolicy: 1,
    conversationId: chat.id,
  }
  const goalId = await automations.add({ execution })
  await port.archiveConversation(chat.id, { ...(await chat.head()), active_run_policy: 'reject' }, 'archive')

  const runtimeClient = inMemoryClient(handlers, () => {})
  const supervisor = new AutomationSupervisor({ runtimeClient, productPort: port, now: () => now })
  onTestFinished(() => supervisor.stopAndDrain())
  supervisor.start()
  const failed = new Set<string>()
  for (const days of [1, 2]) {
    now += 24 * 3_600_000
    supervisor.wake()
    await vi.waitFor(async () => {
      const { latestOccurrence } = await automations.get(goalId)
      expect(latestOccurrence).toMatchObject({ status: Status.FAILED, error: 'CONVERSATION_ARCHIVED' })
      failed.add(latestOccurrence!.occurrenceId)
      expect(failed.size).toBe(days)
    })
  }
  expect(await automations.get(goalId)).toMatchObject({ status: AutomationGoalStatus.ACTIVE })
})

function loseFirstAnswer(port: TestDevice['port'], name: 'createConversation' | 'submitMessage'): void {
  const answer = port[name].bind(port) as (...parameters: unknown[]) => Promise<never>
  vi.spyOn(port, name).mockImplementationOnce(async (...parameters: unknown[]) => {
    await answer(...parameters)
    throw new Error('lost')
  })
}
