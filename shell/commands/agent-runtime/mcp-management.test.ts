/*
 * Runs the MCP commands against an in-memory client and checks what pages receive and which
 * refusals they get. Most of it follows a subscription from `watch` through `activate_watch` to
 * its end, whether by the stream, the page, a shutdown or the clock. Each test gets its own
 * commands, event list and client from `createMcp`, so no subscription carries over.
 */
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { afterEach, expect, test, vi } from 'vitest'
import { createMcpManagementCommands } from './mcp-management.ts'

afterEach(() => void vi.useRealTimers())

const SNAPSHOT = { server: { name: 'files' } }

function createMcp(handlers: DeviceHandlers = {}) {
  const client = inMemoryClient(handlers, () => {})
  const events: [pageId: number, payload: Record<string, unknown>][] = []
  const gonePages = new Set<number>()
  const mcp = createMcpManagementCommands({
    runtime: { runtimeServiceClient: () => client },
    sendToRenderer(pageId, _event, payload) {
      if (gonePages.has(pageId)) return false
      events.push([pageId, payload as Record<string, unknown>])
      return true
    },
  })
  return {
    ...mcp,
    gonePages,
    events,
    // The payload is spread after the sender, so the `{ subscriptionId }` that one command answers
    // can be passed straight to the next.
    async call(command: string, payload: object = {}, senderWebContentsId: unknown = 1) {
      // Fails the test if an MCP command ever asks for the product port.
      const unused = () => {
        throw new Error('no port is needed')
      }
      return (await mcp.handle(`agent_runtime_mcp_${command}`, { senderWebContentsId, ...payload }, unused)).value as {
        subscriptionId: string
      }
    },
  }
}

/**
 * Compares the code alone, so the error's message and class don't matter here.
 */
const code = (expected: string) => expect.objectContaining({ code: expected })

test('a page gets each snapshot of the server that it watches, and the end', async () => {
  const { call, events } = createMcp({
    async *watchMcpServer(request) {
      yield { ...SNAPSHOT, name: (request as { name: string }).name }
    },
  })
  const watch = await call('watch', { name: 'files' })
  // Allocating a watch opens no stream; that takes the activation below.
  expect(events).toEqual([])
  expect(await call('activate_watch', watch)).toEqual(watch)
  await expect(call('activate_watch', watch)).rejects.toEqual(code('MCP_SUBSCRIPTION_ALREADY_ACTIVE'))
  await vi.waitFor(() => expect(events).toHaveLength(2))
  expect(events).toMatchObject([
    [1, { ...watch, kind: 'snapshot', snapshot: expect.any(Object) }],
    [1, { ...watch, kind: 'closed' }],
  ])
  // The end of the stream has already released the watch, so its id is no longer known.
  await expect(call('unwatch', watch)).rejects.toEqual(code('MCP_SUBSCRIPTION_NOT_OWNED'))
})

test('a watch that can not open is an event, not a failed command', async () => {
  const { call, events } = createMcp()
  await call('activate_watch', await call('watch', { name: 'files' }))
  const failure = { kind: 'error', error: { code: 'CAPABILITY_UNAVAILABLE' } }
  await vi.waitFor(() => expect(events).toMatchObject([[1, failure]]))
})

test('the device lets go of a server as soon as its page has', async () => {
  const signals: AbortSignal[] = []
  const { call, releaseSender, releaseAll, events } = createMcp({
    async *watchMcpServer(_, { signal }) {
      signals.push(signal)
      // Yields only after the abort, so a late snapshot does arrive and has to be dropped without
      // an event.
      await new Promise((resolve) => signal.addEventListener('abort', resolve))
      yield SNAPSHOT
    },
  })
  const watches = []
  for (const pageId of [1, 1, 2]) {
    const watch = await call('watch', { name: 'files' }, pageId)
    watches.push(await call('activate_watch', watch, pageId))
  }
  await vi.waitFor(() => expect(signals).toHaveLength(3))
  await call('unwatch', watches[0])
  releaseSender(1)
  // The first ended by `unwatch`, the second with page 1, and the third belongs to page 2 and goes
  // on.
  await vi.waitFor(() => expect(signals.map(({ aborted }) => aborted)).toEqual([true, true, false]))
  expect(events).toEqual([])
  // This watch is never activated, yet `releaseAll` tells its page too, hence two `closed` events
  // for page 2.
  await call('watch', { name: 'd' }, 2)
  releaseAll()
  await vi.waitFor(() => expect(signals[2]?.aborted).toBe(true))
  expect(events.map(([pageId, { kind }]) => [pageId, kind])).toEqual([
    [2, 'closed'],
    [2, 'closed'],
  ])
})

test('a page can forget its watches, but not hoard them', async () => {
  vi.useFakeTimers()
  const { call } = createMcp()
  const watches = []
  // Fills page 1 to its limit of 64. Page 2 has a count of its own and can still watch.
  for (let index = 0; index < 64; index++) watches.push(await call('watch', { name: 'files' }))
  await expect(call('watch', { name: 'files' })).rejects.toEqual(code('MCP_SUBSCRIPTION_LIMIT'))
  await call('watch', { name: 'files' }, 2)
  // None of the 64 was activated, so all expire together and page 1 has room again.
  vi.advanceTimersByTime(30_000)
  await expect(call('activate_watch', watches[0])).rejects.toEqual(code('MCP_SUBSCRIPTION_NOT_OWNED'))
  await call('watch', { name: 'files' })
})

// 97 characters is one more than a name may have, and a page id must be a number, not a numeric
// string.
test.each([
  ['', 1, 'INVALID_MCP_SERVER_NAME'],
  ['a/b', 1, 'INVALID_MCP_SERVER_NAME'],
  ['a'.repeat(97), 1, 'INVALID_MCP_SERVER_NAME'],
  ['files', '1', 'INVALID_MCP_SUBSCRIPTION_SENDER'],
])('watching %j for page %j is refused', async (name, pageId, expected) => {
  await expect(createMcp().call('watch', { name }, pageId)).rejects.toEqual(code(expected))
})
