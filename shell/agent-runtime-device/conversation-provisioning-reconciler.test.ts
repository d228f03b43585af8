/*
 * Checks under fake timers when and how often the reconciler offers conversations to a mocked
 * product port. Ids reach it in two ways, from the listing begun by start and from enqueue, and
 * the order of calls on the port shows what it did with them. Further tests cover repeats after
 * failures, the warnings about them, stopping, and what is remembered across a restart.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DeviceConversationProvisioningReconciler } from './conversation-provisioning-reconciler.ts'
import { keepSeenConversations } from './seen-conversations.ts'

const listConversations = vi.fn()
const reconcile = vi.fn<(id: string) => Promise<{ status: string }>>()
const warn = vi.fn()
const productPort = { listConversations, reconcileDesktopConversationProvisioning: reconcile }
/**
 * The code and the flag may be left undefined, which the failure table uses to tell a missing flag
 * from an explicit false.
 */
const failure = (code?: string, retryable?: boolean) => Object.assign(new Error(), { code, retryable })
const busy = failure('DEVICE_CONTROL_PLANE_TIMEOUT')
let reconciler: DeviceConversationProvisioningReconciler

beforeEach(() => {
  vi.useFakeTimers()
  // A reset also removes the mocked answers, so the empty listing and the acknowledgement have to
  // be set again below for each test.
  vi.resetAllMocks()
  listConversations.mockResolvedValue({ conversations: [] })
  reconcile.mockResolvedValue({ status: 'acknowledged' })
  reconciler = new DeviceConversationProvisioningReconciler({ productPort, logger: { warn } })
})

afterEach(() => vi.useRealTimers())

const offered = () => reconcile.mock.calls.map(([id]) => id)
const direct = (id: string) => ({ conversation_id: id, kind: 'direct' })

test('offers every private conversation of the device once, page by page', async () => {
  const next_cursor = { conversation_id: 'a' }
  // The automation "x" must not be offered, and "a" appears again in the archived list to show
  // that a repeat is passed over.
  listConversations
    .mockResolvedValueOnce({ conversations: [direct('a'), { conversation_id: 'x', kind: 'automation' }], next_cursor })
    .mockResolvedValueOnce({ conversations: [direct('b')] })
    .mockResolvedValueOnce({ conversations: [direct('c'), direct('a')] })
  reconciler.start()
  await vi.runAllTimersAsync()
  expect(listConversations.mock.calls).toEqual([
    [{ lifecycle: 'active', page_size: 100 }],
    [{ lifecycle: 'active', page_size: 100, after: next_cursor }],
    [{ lifecycle: 'archived', page_size: 100 }],
  ])
  // Already settled by the listing, so only "d" adds a call, and neither one causes a new listing.
  reconciler.enqueue('a')
  reconciler.enqueue('d')
  await vi.runAllTimersAsync()
  expect(offered()).toEqual(['a', 'b', 'c', 'd'])
  expect(listConversations).toHaveBeenCalledTimes(3)
  expect(reconciler.status()).toMatchObject({ running: false, scheduled: false, resolvedConversationCount: 4 })
})

test('repeats passing failures with growing pauses, and tells of them once', async () => {
  // Three failures and then the default success, so four calls are expected.
  reconcile.mockRejectedValueOnce(busy).mockRejectedValueOnce(busy).mockRejectedValueOnce(busy)
  reconciler.enqueue('a')
  const times: number[] = []
  for (let passed = 0; passed < 30_000; passed += 1000) {
    const before = reconcile.mock.calls.length
    // The first step moves no time and catches the immediate call; each later step adds one
    // second, so the recorded times are exact to the second.
    await vi.advanceTimersByTimeAsync(passed === 0 ? 0 : 1000)
    if (reconcile.mock.calls.length > before) times.push(passed)
  }
  // The pauses double: 4000, 8000 and 16000 ms, added up to 4000, 12000 and 28000.
  expect(times).toEqual([0, 4000, 12_000, 28_000])
  expect(warn).toHaveBeenCalledExactlyOnceWith(expect.any(String), 'DEVICE_CONTROL_PLANE_TIMEOUT')

  reconcile.mockRejectedValueOnce(busy)
  reconciler.enqueue('b')
  // The success of "a" has brought the pause back to 4000, so "b" is still waiting one millisecond
  // before that. Its failure is also warned about anew.
  await vi.advanceTimersByTimeAsync(3999)
  expect(offered().filter((id) => id === 'b')).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(offered().filter((id) => id === 'b')).toHaveLength(2)
  expect(warn).toHaveBeenCalledTimes(2)
})

// An explicit flag outweighs the code: true repeats an unfamiliar one, and false ends a timeout
// that would otherwise be repeated. A code with spaces, or no error at all, is logged under the
// general code.
test.each([
  [failure('SOMETHING', true), 2, 'SOMETHING'],
  [failure('DEVICE_CONTROL_PLANE_TIMEOUT', false), 1, 'DEVICE_CONTROL_PLANE_TIMEOUT'],
  [failure('POLICY'), 1, 'POLICY'],
  [failure('not a code'), 1, 'DEVICE_CONVERSATION_RECONCILIATION_FAILED'],
  [undefined, 1, 'DEVICE_CONVERSATION_RECONCILIATION_FAILED'],
])('after %o the conversation is offered %d times in all', async (error, times, code) => {
  reconcile.mockRejectedValueOnce(error)
  reconciler.enqueue('a')
  await vi.runAllTimersAsync()
  expect(offered()).toHaveLength(times)
  expect(warn).toHaveBeenCalledWith(expect.any(String), code)
})

test('an answer that it does not know settles the conversation', async () => {
  // The call succeeds but its status is unfamiliar; this brings a warning and no repeat.
  reconcile.mockResolvedValueOnce({ status: 'maybe' })
  reconciler.enqueue('a')
  await vi.runAllTimersAsync()
  expect(offered()).toHaveLength(1)
  expect(warn).toHaveBeenCalledWith(expect.any(String), 'DEVICE_CONVERSATION_RECONCILIATION_INVALID')
})

test('looks for conversations again when that failed', async () => {
  // The code is unfamiliar and carries no flag, yet the listing is tried again after 4000 ms,
  // unlike an offer that fails in this way.
  listConversations.mockRejectedValueOnce(failure('ANYTHING'))
  listConversations.mockResolvedValueOnce({ conversations: [direct('a')] })
  reconciler.start()
  await vi.advanceTimersByTimeAsync(3999)
  expect(offered()).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(offered()).toEqual(['a'])
})

test('a stop waits for the call under way and lets no other follow', async () => {
  const call = Promise.withResolvers<{ status: string }>()
  reconcile.mockReturnValueOnce(call.promise)
  reconciler.enqueue('a')
  reconciler.enqueue('b')
  // Lets the call for "a" begin and stay open, while "b" is still waiting its turn.
  await vi.advanceTimersByTimeAsync(0)
  let isStopped = false
  const stopping = reconciler.stop().then((status) => {
    isStopped = true
    return status
  })
  await vi.advanceTimersByTimeAsync(10)
  expect(isStopped).toBe(false)
  call.resolve({ status: 'acknowledged' })
  expect(await stopping).toMatchObject({ closed: true, running: false, scheduled: false })
  // Neither call has an effect after the stop, and "b", queued before it, is dropped too.
  reconciler.enqueue('c')
  reconciler.start()
  await vi.runAllTimersAsync()
  expect(offered()).toEqual(['a'])
})

// Zero, a fraction, and a maximum below the first pause.
test.each([{ retryMs: 0 }, { retryMs: 1.5 }, { retryMs: 5, maxRetryMs: 4 }])('refuses the pauses %o', (timing) => {
  expect(() => new DeviceConversationProvisioningReconciler({ productPort, ...timing })).toThrow(TypeError)
})

test('after a restart the same service hears of what is new or was left', async () => {
  // Outlives each reconciler, as a store on disk would, while everything else is built afresh.
  const memory = new Map<string, unknown>()
  const restart = () => {
    const seen = keepSeenConversations(
      { read: async (key) => memory.get(key), write: async (...entry) => memory.set(...entry) },
      'service',
    )
    reconciler = new DeviceConversationProvisioningReconciler({ productPort, seen, logger: { warn } })
    reconcile.mockClear()
    return vi.advanceTimersByTimeAsync(0)
  }
  const changed = (id: string, at: number) => ({ ...direct(id), updated_at: new Date(at).toISOString() })
  // Reads the list at the time of the call, so assigning a new one later changes what the next
  // listing gives.
  listConversations.mockImplementation(async ({ lifecycle }) => ({ conversations: lifecycle === 'active' ? all : [] }))
  let all = [changed('c', 3), changed('b', 2), changed('a', 1)]
  reconcile.mockImplementation(async (id) => {
    // Fails at every call, so "a" is still unsettled when the first reconciler stops.
    if (id === 'a') throw busy
    return { status: 'acknowledged' }
  })
  await restart()
  reconciler.start()
  await vi.advanceTimersByTimeAsync(0)
  expect(offered()).toEqual(['c', 'b', 'a'])
  await reconciler.stop()

  all = [changed('d', 4), ...all]
  await restart()
  reconciler.start()
  await vi.advanceTimersByTimeAsync(0)
  // The one left over comes first, then the new "d". "c" had the latest time in the first run and
  // is offered once more; "b", which is older and settled, is not.
  expect(offered()).toEqual(['a', 'd', 'c'])
  await reconciler.stop()
})
