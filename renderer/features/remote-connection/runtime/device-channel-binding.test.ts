/*
 * Runs `createDeviceChannelBinding` against a fake device that is ready at once and answers, or
 * throws, as each test says. The tests follow a call from end to end: what is sent and how the
 * answer is converted, input refused before sending, answers refused after it, and the device's
 * errors mapped to codes.
 */
import { expect, test, vi } from 'vitest'
import { createDeviceChannelBinding, type DeviceAccess } from './device-channel-binding.ts'

const INPUT = {
  accountId: 'account',
  bindingId: 'binding',
  externalThreadRef: 'oc_chat',
  conversationId: 'conversation',
  targetAgentId: 'agent',
  expectedPlacementAssignmentEpoch: 1,
}
/**
 * Shaped as the device sends it, with wrapped ids and a bigint revision. The two times give their
 * seconds once as a bigint and once as digits, so both forms are decoded.
 */
const ANSWER = {
  tenantId: { value: 'tenant' },
  bindingId: { value: 'binding' },
  accountId: { value: 'account' },
  conversationId: { value: 'conversation' },
  targetAgentId: { value: 'agent' },
  externalThreadRef: 'oc_chat',
  status: 1,
  revision: 1n,
  createdAt: { seconds: 86_400n, nanos: 5_000_000 },
  updatedAt: { seconds: '86400', nanos: 0 },
}

function deviceThat(answers: () => unknown) {
  const invoke = vi.fn(async (_command: string, _payload?: unknown) => answers())
  const access = {
    invoke: invoke as DeviceAccess['invoke'],
    runtime: { getSnapshot: () => ({ state: 'ready', status: null }), ensureControlPlaneReadyForRead: vi.fn() },
  }
  return { invoke, access: access as unknown as DeviceAccess }
}

test('a chat is tied to a conversation, and the device’s words become ours', async () => {
  const { invoke, access } = deviceThat(() => ({ binding: ANSWER }))
  // 86,400 seconds are one day after the start of 1970, and 5,000,000 nanoseconds are the 5
  // milliseconds in `createdAt`.
  expect(await createDeviceChannelBinding(INPUT, access)).toEqual({
    tenantId: 'tenant',
    bindingId: 'binding',
    accountId: 'account',
    externalThreadRef: 'oc_chat',
    conversationId: 'conversation',
    targetAgentId: 'agent',
    status: 'active',
    revision: 1,
    createdAt: '1970-01-02T00:00:00.005Z',
    updatedAt: '1970-01-02T00:00:00.000Z',
  })
  const request = expect.objectContaining({
    accountId: { value: 'account' },
    externalThreadRef: 'oc_chat',
    expectedPlacementAssignmentEpoch: 1n,
  })
  // Comparing the whole list of calls also proves that the device was asked just once.
  expect(invoke.mock.calls).toEqual([['agent_runtime_channel_binding_create', { request }]])
})

// The bigint 2^53 is one more than the largest safe integer, so it fails although it is whole and
// positive.
test.for<[object, string]>([
  ...[0, -1, 1.5, 2n ** 53n].map((epoch): [object, string] => [
    { expectedPlacementAssignmentEpoch: epoch },
    'expectedPlacementAssignmentEpoch_invalid',
  ]),
  [{ externalThreadRef: '' }, 'externalThreadRef_invalid'],
])('%o never reaches the device', async ([changes, code]) => {
  const { invoke, access } = deviceThat(() => ({ binding: ANSWER }))
  await expect(createDeviceChannelBinding({ ...INPUT, ...changes }, access)).rejects.toMatchObject({ code })
  expect(invoke).not.toHaveBeenCalled()
})

// 2^52 seconds pass as a safe integer, but in milliseconds they lie beyond what a `Date` can hold.
// Negative nanoseconds fail earlier, in the number check, and so carry the field's own code.
test.for<[object, string]>([
  [{ status: 0 }, 'channel_binding_invalid_response'],
  [{ createdAt: undefined }, 'channel_binding_invalid_response'],
  [{ createdAt: { seconds: 1n, nanos: 1_000_000_000 } }, 'channel_binding_invalid_response'],
  [{ createdAt: { seconds: 2n ** 52n, nanos: 0 } }, 'channel_binding_invalid_response'],
  [{ createdAt: { seconds: 1n, nanos: -1 } }, 'binding.createdAt.nanos_invalid'],
  [{ tenantId: { value: '' } }, 'binding.tenantId_invalid'],
])('an answer with %o isn’t taken', async ([changes, code]) => {
  const { access } = deviceThat(() => ({ binding: { ...ANSWER, ...changes } }))
  await expect(createDeviceChannelBinding(INPUT, access)).rejects.toMatchObject({ code, retryable: false })
})

test.for<[string | undefined, string, boolean]>([
  ['RUNTIME_PRECONDITION_FAILED', 'channel_binding_not_authorized', false],
  ['DEADLINE_EXCEEDED', 'channel_binding_unavailable', true],
  [undefined, 'channel_binding_request_failed', false],
])('the device’s refusal %s has a code of ours', async ([deviceCode, code, retryable]) => {
  const refusal = Object.assign(new Error('No'), { code: deviceCode })
  const { access } = deviceThat(() => {
    throw refusal
  })
  // The original error has to stay reachable as `cause`.
  await expect(createDeviceChannelBinding(INPUT, access)).rejects.toMatchObject({ code, retryable, cause: refusal })
})
