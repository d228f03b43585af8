/*
 * Checks how page reads are passed to the product port, and how they end by cancelling, by the
 * page leaving or by the deadline. The port is a proxy that records each call and leaves it
 * pending until its signal aborts, so a read here settles only when the code under test ends it.
 * Names of reads are tested too: what is valid, what counts as a duplicate and when a name is free
 * again.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { RuntimeProductPort } from '../../agent-runtime-device/product-port/runtime-product-port.ts'
import { ProductReadRequests } from './product-reads.ts'

afterEach(() => void vi.useRealTimers())

/** Every operation of the port waits until it is aborted, and then fails with the reason. */
function createReads() {
  const reads = new ProductReadRequests()
  const calls: [operation: string, ...unknown[]][] = []
  // Any property read yields a function, so the port needs no list of its operations.
  const port = new Proxy({} as RuntimeProductPort, {
    get:
      (_, operation: string) =>
      (...given: unknown[]) => {
        calls.push([operation, ...given])
        // The signal is either an argument of its own, as for `readContent`, or a member of the
        // limits object.
        const signal = given
          .map((value) => (value instanceof AbortSignal ? value : (value as { signal?: AbortSignal })?.signal))
          .find((value) => value instanceof AbortSignal)!
        return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
      },
  })
  const run = (command: string, payload: object, pageId = 1) =>
    reads.handle(`agent_runtime_product_${command}`, { senderWebContentsId: pageId, ...payload }, () => port)
  return { reads, calls, run }
}

test('each read reaches the port with its arguments, and nothing of the page overrules its limits', () => {
  const { calls, run } = createReads()
  const limits = { signal: expect.any(AbortSignal), deadlineMs: 30_000 }
  const c = 'conversation'
  // The page tries to bring its own signal and deadline. Only `limit` may survive, since the
  // limits are spread over the options.
  const options = { limit: 5, signal: 'x', deadlineMs: 1 }
  // The two `open_file` rows differ in `includePreview`: the string 'true' counts as false and
  // keeps 30 seconds, while the boolean true gets 120.
  const expected: [command: string, payload: object, call: unknown[]][] = [
    ['read_content', { reference: 'r', conversationId: c }, ['readContent', 'r', expect.any(AbortSignal), c]],
    ['get_conversation', { conversationId: c }, ['getConversation', c, limits]],
    ['get_projection', { conversationId: c }, ['getConversationProjection', c, undefined, limits]],
    [
      'get_projection_window',
      { conversationId: c, options },
      ['getConversationProjectionWindow', c, { ...limits, limit: 5 }],
    ],
    ['get_read_bootstrap', { conversationId: c }, ['getConversationReadBootstrap', c, limits]],
    ['list_files', { target: 't', query: 'q' }, ['listFiles', 't', 'q', limits]],
    ['inspect_file', { target: 't', file: 'f' }, ['inspectFile', 't', 'f', { ...limits, refreshReference: false }]],
    ['read_file', { target: 't', query: 'q' }, ['readFile', 't', 'q', limits]],
    [
      'open_file',
      { target: 't', file: 'f', includePreview: 'true' },
      ['openFile', 't', 'f', { ...limits, includePreview: false }],
    ],
    [
      'open_file',
      { target: 't', file: 'f', includePreview: true },
      ['openFile', 't', 'f', { ...limits, deadlineMs: 120_000, includePreview: true }],
    ],
    ['read_file_content', { target: 't', file: 'f', reference: 'r' }, ['readFileContent', 't', 'f', 'r', limits]],
    ['list_records', { conversationId: c, cursor: 'x', limit: 9 }, ['listRecords', c, 'x', 9, limits]],
  ]
  // The port is called before `handle` first waits, so `calls` is complete when the loop ends
  // although no read has settled.
  for (const [command, payload] of expected) run(command, payload).catch(() => {})
  expect(calls).toEqual(expected.map(([, , call]) => call))
})

test('a page ends its own reads, one by one or by going away', async () => {
  const { reads, run } = createReads()
  const read = (readRequestId: string, pageId?: number) => run('get_conversation', { readRequestId }, pageId)
  const first = read('a')
  // Page 11 uses the same name as page 1. Its key `11:a` must neither clash with `1:a` nor be
  // caught when page 1 is released.
  const [other, ofOtherPage] = [read('b'), read('a', 11)]
  await expect(read('a')).rejects.toThrow('Duplicate product read request')
  expect(await run('cancel_read', { readRequestId: 'a' })).toEqual({ handled: true })
  await expect(first).rejects.toMatchObject({ name: 'AbortError' })
  // Cancelling a read that has already ended does nothing and doesn't fail.
  await run('cancel_read', { readRequestId: 'a' })

  // The name is free again because the cancelled read has settled.
  const again = read('a')
  reads.releaseSender(1)
  expect(await Promise.allSettled([again, other])).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }])
  // The read is listed first, so had it already been rejected, the race would reject instead of
  // giving the text.
  expect(await Promise.race([ofOtherPage, Promise.resolve('still reading')])).toBe('still reading')
  reads.releaseAll()
  await expect(ofOtherPage).rejects.toThrow()
})

test('a read that takes too long is told apart from one that was cancelled', async () => {
  vi.useFakeTimers()
  const { run } = createReads()
  const read = run('get_conversation', { readRequestId: 'a' })
  // The expectation is attached before the clock moves, so the rejection has a handler when it
  // comes.
  const outcome = expect(read).rejects.toMatchObject({ name: 'TimeoutError' })
  await vi.advanceTimersByTimeAsync(30_000)
  await outcome
  // The read must clear its timer however it ends.
  expect(vi.getTimerCount()).toBe(0)
})

// Refused for an underscore, for 101 characters where 100 are allowed, for being empty and for not
// being a string.
test.each(['a_b', 'a'.repeat(101), '', 7])('the name %j for a read is refused before anything is read', async (id) => {
  const { run, calls } = createReads()
  await expect(run('get_conversation', { readRequestId: id })).rejects.toThrow('Invalid product read identity')
  expect(calls).toEqual([])
})

test('a name can be used again after a port could not be built', async () => {
  const { reads, run } = createReads()
  const payload = { senderWebContentsId: 1, readRequestId: 'a' }
  const notReady = () => {
    throw new Error('not ready')
  }
  await expect(reads.handle('agent_runtime_product_get_conversation', payload, notReady)).rejects.toThrow('not ready')
  // Accepted, since the failed attempt left no entry behind. This one stays pending, so the next
  // is a duplicate.
  run('get_conversation', { readRequestId: 'a' }).catch(() => {})
  await expect(run('get_conversation', { readRequestId: 'a' })).rejects.toThrow('Duplicate')
})
