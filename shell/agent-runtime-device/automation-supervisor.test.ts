/*
 * Drives the supervisor through one round of claims at a time, with a mocked port and an in-memory
 * client whose handlers record what the device is told. The clock stands still at NOW and the
 * timer is only recorded, never fired, so the delay it was given shows when the next request would
 * come. Most tests hand claims to the work helper and then look at the calls on the port, the
 * acknowledgements or the failures. Those about wakes and stops hold the claim request open with a
 * promise instead.
 */
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { encodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { AutomationSupervisor } from './automation-supervisor.ts'

const NOW = 1_700_000_000_000
const OCCURRENCE = 'abcdef00-0000-4000-8000-000000000001'
const cursor = (conversation_id: string) =>
  encodeAgentLedgerCursor({ conversation_id, home_epoch: '1', after_conversation_seq: '3' })

/**
 * The id is in upper case on purpose: message ids, keys and reports are expected with the
 * lower-case form.
 */
const occurrence = { occurrenceId: OCCURRENCE.toUpperCase(), claimToken: 'token', claimAttempt: 1 }
const execution = { requestedModelClass: 'chat.balanced', conversationId: uuid(2), sessionTarget: 1, approvalPolicy: 2 }
/**
 * With these numbers the first failed attempt waits 1000 ms, the second 2000 ms, and the third is
 * the last.
 */
const retry = { maxAttempts: 3, baseBackoffMillis: 1000n, factor: 2, maxBackoffMillis: 60_000n }
/**
 * The spaces and the line break are there to be trimmed; the submitted text and the title are
 * expected without them.
 */
const goal = { name: ' Daily ', objective: Buffer.from(' Sum up the day\n'), execution, retry }

const port = {
  getConversation: vi.fn(async (id: string) => ({ latest_cursor: cursor(id) })),
  createConversation: vi.fn(async (request: object, _key: string) => ({
    last_cursor: cursor((request as { conversation_id: string }).conversation_id),
  })),
  submitMessage: vi.fn(async (_id: string, _request: object, _key: string) => ({
    resources: [
      { kind: 'message', id: uuid(8) },
      { kind: 'run', id: uuid(9) },
    ] as { kind: 'run'; id: string }[],
  })),
  cancelRun: vi.fn(async () => ({})),
}
/**
 * May answer with a promise, which lets a test keep a drain open while it wakes or stops the
 * supervisor.
 */
const claimDue = vi.fn<() => object | Promise<object>>()
const acknowledged = vi.fn()
const failed = vi.fn()
let timer: { run: () => void; delay: number } | null
let supervisor: AutomationSupervisor

beforeEach(() => {
  vi.clearAllMocks()
  // Clearing forgets only the calls. The reset also drops one-time answers that an earlier test
  // left unused, and the default is then a device with nothing due.
  claimDue.mockReset().mockReturnValue({})
  timer = null
  const handlers: DeviceHandlers = {
    automationClaimDue: claimDue,
    automationAcknowledgeAdmission: (request) => (acknowledged(request), {}),
    automationFailClaim: (request) => (failed(request), {}),
  }
  supervisor = new AutomationSupervisor({
    runtimeClient: inMemoryClient(handlers, () => {}),
    productPort: port,
    now: () => NOW,
    // The handle has to be truthy, since the supervisor clears a timer only when it holds such a
    // handle. With 0 a stop would leave the recorded timer in place.
    setTimer: (run, delay) => ((timer = { run, delay }), 1 as never),
    clearTimer: () => (timer = null),
  })
})

/** Lets the supervisor work on these claims, up to the moment when it waits again. */
async function work(claims: object[], page: object = {}): Promise<number> {
  claimDue.mockReturnValueOnce({ claims, ...page })
  supervisor.start()
  // A timer is set only after every claim of the page has been settled or the drain has failed, so
  // the mocks can be inspected from here on.
  await vi.waitFor(() => expect(timer).not.toBeNull())
  return timer!.delay
}

describe('an automation that is due', () => {
  test('becomes a message in its conversation, and the device learns of the run', async () => {
    await work([{ occurrence, goal }])
    expect(port.submitMessage).toHaveBeenCalledExactlyOnceWith(
      uuid(2),
      {
        schema_version: 'quillstead.product.agent.v1',
        message_id: OCCURRENCE,
        expected_cursor: { conversation_id: uuid(2), home_epoch: '1', after_conversation_seq: '3' },
        content: { kind: 'text', text: 'Sum up the day' },
        attachment_refs: [],
        requested_model_class: 'chat.balanced',
        reasoning_summary: false,
        permission_mode: 'deny',
        execution_scope: { kind: 'tenant' },
      },
      `automation:admit:${OCCURRENCE}`,
    )
    const admission = { occurrenceId: OCCURRENCE, claimToken: 'token', conversationId: uuid(2), runId: uuid(9) }
    expect(acknowledged.mock.calls).toMatchObject([[admission]])
    expect(failed).not.toHaveBeenCalled()
  })

  test('gets the same new conversation at each attempt', async () => {
    // Session target 2 asks for a new conversation, so the conversationId that the spread brings
    // along plays no part.
    const claim = { occurrence, goal: { ...goal, execution: { ...execution, sessionTarget: 2, workspaceId: uuid(4) } } }
    port.submitMessage.mockRejectedValueOnce(new Error('lost'))
    await work([claim])
    // Needed before the second round: start does nothing on a running supervisor, and the stop
    // also sets the recorded timer back to null, which the helper waits on.
    supervisor.stop()
    await work([claim])
    const [first, second] = port.createConversation.mock.calls
    expect(first).toEqual([
      {
        schema_version: 'quillstead.product.agent.v1',
        conversation_id: expect.stringMatching(/^[0-9a-f-]{36}$/),
        kind: 'automation',
        title: 'Daily',
        workspace_id: uuid(4),
      },
      `automation:conversation:${OCCURRENCE}`,
    ])
    expect(second).toEqual(first)
    expect(acknowledged).toHaveBeenCalledOnce()
  })

  test('first cancels the run that it replaces', async () => {
    await work([{ occurrence, goal, replaceRunId: uuid(5), replaceConversationId: uuid(6) }])
    const request = expect.objectContaining({ conversation_id: uuid(6), reason: 'user_requested' })
    expect(port.cancelRun).toHaveBeenCalledWith(uuid(5), request, `automation:replace:${OCCURRENCE}:${uuid(5)}`)
    // The order counts: the old run has to be cancelled before the new message goes out.
    expect(port.cancelRun.mock.invocationCallOrder[0]!).toBeLessThan(port.submitMessage.mock.invocationCallOrder[0]!)
  })
})

const executing = (part: object) => ({ occurrence, goal: { ...goal, execution: { ...execution, ...part } } })
/**
 * Without an objective the decoded text is empty, which fails the claim after its conversation was
 * looked up.
 */
const empty = { ...goal, objective: undefined }
const attempt = (claimAttempt: number, goal: object) => ({ occurrence: { ...occurrence, claimAttempt }, goal })
/**
 * Leaves out both backoff lengths, so they count as zero. Even at attempt 8, with the growth at
 * its factor to the seventh power, the pause stays at the minimum of 1000 ms.
 */
const patient = { maxAttempts: 9, factor: 2 ** 32 - 1 }

// A null pause stands for a report without a retry time. The model class of 128 letters takes 256
// bytes in UTF-8, one more than allowed, so the limit is seen to count bytes.
test.each<[string, number | null, object]>([
  ['INVALID_EXECUTION', 1000, { occurrence, goal: { ...goal, execution: undefined } }],
  ['INVALID_SESSION_TARGET', 1000, executing({ sessionTarget: 3 })],
  ['INVALID_CONVERSATION_ID', 1000, executing({ conversationId: 'c' })],
  ['INVALID_APPROVAL_POLICY', 1000, executing({ approvalPolicy: 0 })],
  ['INVALID_MODEL_CLASS', 1000, executing({ requestedModelClass: 'é'.repeat(128) })],
  ['INVALID_REPLACE_RUN_ID', 1000, { occurrence, goal, replaceRunId: 'r' }],
  ['ERR_ENCODING_INVALID_ENCODED_DATA', 1000, { occurrence, goal: { ...goal, objective: Buffer.from([0xff]) } }],
  ['EMPTY_GOAL_OBJECTIVE', 2000, attempt(2, empty)],
  ['EMPTY_GOAL_OBJECTIVE', null, attempt(3, empty)],
  ['EMPTY_GOAL_OBJECTIVE', 1000, attempt(8, { ...empty, retry: patient })],
])('%s fails the claim, to be offered again after %o ms', async (error, pause, claim) => {
  await work([claim])
  const [request] = failed.mock.calls[0]!
  expect(request).toMatchObject({ occurrenceId: OCCURRENCE, claimToken: 'token', error })
  // The second attempt gives NOW + 2000, from 1000 times 2 to the power of 1. The third of three
  // attempts gives undefined.
  expect(request.retryAtUnixMs).toBe(pause === null ? undefined : BigInt(NOW + pause))
  expect(acknowledged).not.toHaveBeenCalled()
})

test('a failure is reported by its code, never by its message', async () => {
  // The space and the slash lie outside the permitted characters and each become an underscore.
  port.submitMessage.mockRejectedValueOnce(Object.assign(new Error('secret'), { code: 'A b/c' }))
  await work([{ occurrence, goal }])
  expect(failed.mock.calls).toMatchObject([[{ error: 'A_b_c' }]])
})

describe('the next request for claims follows', () => {
  // Eight claims fill a page and seven do not, which is the difference between asking again at
  // once and waiting for the next due time.
  const claims = (count: number) =>
    Array.from({ length: count }, (_, index) => ({
      occurrence: { ...occurrence, occurrenceId: uuid(100 + index) },
      goal,
    }))

  test.each<[string, object[], object, number]>([
    ['at once behind a full page', claims(8), { nextDueAtUnixMs: BigInt(NOW + 600_000) }, 0],
    ['when the next one is due', claims(7), { nextDueAtUnixMs: BigInt(NOW + 5000) }, 5000],
    ['after a minute at the latest', [], { nextDueAtUnixMs: BigInt(NOW + 600_000) }, 60_000],
    ['at once for a time that has passed', [], { nextDueAtUnixMs: BigInt(NOW - 1) }, 0],
    ['after a minute when none is due', [], {}, 60_000],
    ['after a second when a claim has no token', [{ occurrence: { ...occurrence, claimToken: '' }, goal }], {}, 1000],
  ])('%s', async (_, page, due, delay) => {
    expect(await work(page, due)).toBe(delay)
  })

  test('after a second when the device did not answer', async () => {
    // Only the first request fails. The pause comes from the drain's own error path, not from a
    // claim's retry policy.
    claimDue.mockRejectedValueOnce(new Error('gone'))
    supervisor.start()
    await vi.waitFor(() => expect(timer?.delay).toBe(1000))
  })

  test('once for any number of wakes, as soon as the work is done', async () => {
    const first = Promise.withResolvers<object>()
    claimDue.mockReturnValueOnce(first.promise)
    supervisor.start()
    // These wakes arrive while the first request is open, so they merge into a single follow-up:
    // two requests in all, not four.
    for (let wake = 0; wake < 3; wake++) supervisor.wake()
    first.resolve({})
    // The first drain's timer is set and cleared again in one synchronous step, so the timer seen
    // here belongs to the second.
    await vi.waitFor(() => expect(timer).not.toBeNull())
    expect(claimDue).toHaveBeenCalledTimes(2)
  })

  test('never after a stop, which may wait for the work', async () => {
    const first = Promise.withResolvers<object>()
    claimDue.mockReturnValueOnce(first.promise)
    supervisor.start()
    // Leaves a wake pending, which the stop has to drop; otherwise a second request would follow
    // the first.
    supervisor.wake()
    const stopped = vi.fn()
    const stopping = supervisor.stopAndDrain().then(stopped)
    await new Promise((resolve) => setTimeout(resolve, 10))
    expect(stopped).not.toHaveBeenCalled()
    // The claims arrive after the stop and are still carried out, as the single acknowledgement
    // shows.
    first.resolve({ claims: [{ occurrence, goal }] })
    await stopping
    supervisor.wake()
    expect(acknowledged).toHaveBeenCalledOnce()
    expect(claimDue).toHaveBeenCalledOnce()
    expect(timer).toBeNull()
  })
})

test.each([
  [{ workerId: 'a b' }, 'INVALID_WORKER_ID'],
  [{ workerId: 'a'.repeat(256) }, 'INVALID_WORKER_ID'],
  [{ productPort: {} }, 'INVALID_PRODUCT_PORT'],
  [{ runtimeClient: {} }, 'INVALID_RUNTIME_CLIENT'],
])('is not made with %o', (part, code) => {
  // Each row spoils one part of otherwise valid options. The long worker id has 256 characters,
  // one above the limit.
  const options = { runtimeClient: inMemoryClient({}), productPort: port, ...part }
  expect(() => new AutomationSupervisor(options as never)).toThrow(code)
})
