import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { openTestDevice, startConversation } from '@quillstead/agent-device/src/conversations.fixture'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { expect, onTestFinished, test, vi } from 'vitest'
import { AutomationSupervisor } from './automation-supervisor.ts'
import { DeviceConversationProvisioningReconciler } from './conversation-provisioning-reconciler.ts'

/** Over the device's real ledger. */
function openDevice() {
  const device = openTestDevice()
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

test('an automation whose answer was lost runs once, in one conversation', async () => {
  const { port, given } = openDevice()
  const claim = {
    occurrence: { occurrenceId: uuid(60), claimToken: 'token', claimAttempt: 1 },
    goal: {
      name: 'Daily',
      objective: Buffer.from('Sum up the day'),
      execution: { requestedModelClass: 'chat.balanced', sessionTarget: 2, approvalPolicy: 1 },
      retry: { maxAttempts: 3 },
    },
  }
  const pages = [{ claims: [claim] }, { claims: [claim] }]
  const admitted = vi.fn()
  const handlers: DeviceHandlers = {
    automationClaimDue: () => pages.shift() ?? {},
    automationAcknowledgeAdmission(request) {
      admitted(request.conversationId, request.runId)
      if (admitted.mock.calls.length === 1) throw new Error('lost')
      return {}
    },
    automationFailClaim: () => ({}),
  }
  const supervisor = new AutomationSupervisor({ runtimeClient: inMemoryClient(handlers, () => {}), productPort: port })
  onTestFinished(() => supervisor.stopAndDrain())
  supervisor.start()
  await vi.waitFor(() => expect(pages).toHaveLength(1))
  supervisor.wake()
  await vi.waitFor(() => expect(admitted).toHaveBeenCalledTimes(2))
  expect(admitted.mock.calls[1]).toEqual(admitted.mock.calls[0])
  expect(given).toHaveLength(1)
  expect((await port.listConversations({})).conversations).toHaveLength(1)
})
