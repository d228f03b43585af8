/*
 * Sends calls through a runtime client to handlers written in each test, and checks what arrives
 * on either side. The shared group runs once in memory and once over a real socket, so both ways
 * must behave alike, while the last two tests need the socket. Whatever a socket client opens is
 * put on one stack that is disposed after each test. A shared spy receives the errors that
 * handlers weren't meant to throw.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { create, toBinary } from '@bufbuild/protobuf'
import { GetConversationResponseSchema } from '@quillstead/agent-protocol/runtime'
import { createRuntimeServiceClient } from '@quillstead/native-device-host/runtime/rpc-client'
import { receivedBytes, type RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import { createSocketTransport } from '@quillstead/native-device-host/runtime/socket-transport'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { DeviceFailure } from './failure.ts'
import { type DeviceHandlers, LIVE } from './handlers.ts'
import { inMemoryClient } from './in-memory-client.fixture.ts'
import { deviceRoutes } from './server.ts'
import { serveOnSocket } from './socket-server.ts'

const conversationId = { value: '01982f80-0000-7000-8000-000000000001' }
const unexpected = vi.fn<(method: string, error: unknown) => void>()
/**
 * Made anew for each test, since a disposed stack takes no further entries.
 */
let cleanUp = new AsyncDisposableStack()

beforeEach(() => {
  cleanUp = new AsyncDisposableStack()
  unexpected.mockClear()
})
afterEach(() => cleanUp.disposeAsync())

/**
 * The stack unwinds in reverse: the transport closes first, then the server, and the folder goes
 * last. The server always expects 'secret', so another `callerToken` makes the client a stranger.
 */
async function clientOnSocket(handlers: DeviceHandlers, callerToken = 'secret'): Promise<RuntimeServiceClient> {
  const folder = await mkdtemp(path.join(tmpdir(), 'wire-'))
  cleanUp.defer(() => rm(folder, { recursive: true }))
  const socketPath = path.join(folder, 's')
  const routes = deviceRoutes({ handlers, onUnexpected: unexpected })
  const server = await serveOnSocket({ socketPath, token: 'secret', routes })
  cleanUp.defer(() => server.close())
  const { transport, close } = createSocketTransport(socketPath)
  cleanUp.defer(close)
  return createRuntimeServiceClient(transport, callerToken)
}

describe.each([
  ['in memory', async (handlers: DeviceHandlers) => inMemoryClient(handlers, unexpected)],
  ['on a socket', clientOnSocket],
])('%s', (_name, clientOf) => {
  test('replies arrive as plain objects that remember their bytes', async () => {
    const asked = vi.fn()
    const client = await clientOf({
      getConversation(request, { idempotencyKey }) {
        asked(request.conversationId?.value, idempotencyKey)
        // 2n ** 63n is one more than a signed 64-bit integer can hold, so the epoch survives only
        // as an unsigned one.
        return { conversation: { conversationId, title: 'Grüße', homeEpoch: 2n ** 63n } }
      },
    })
    const reply = await client.getConversation({ conversationId }, { idempotencyKey: 'schlüssel' })
    expect(asked).toHaveBeenCalledWith(conversationId.value, 'schlüssel')
    expect(reply).toMatchObject({ conversation: { title: 'Grüße', homeEpoch: 2n ** 63n } })
    // `toStrictEqual` allows no additional fields, so a nested message that still carried its type
    // name would fail here.
    expect(reply.conversation?.conversationId).toStrictEqual(conversationId)
    const encodedAgain = toBinary(GetConversationResponseSchema, create(GetConversationResponseSchema, reply))
    expect(receivedBytes(reply)).toEqual(encodedAgain)
  })

  test('a stream says when it is live, takes encoded items and ends the call when its reader leaves', async () => {
    const ended = Promise.withResolvers<void>()
    const client = await clientOf({
      async *readContent(_request, { signal }) {
        signal.addEventListener('abort', () => ended.resolve())
        yield { data: Uint8Array.of(1), byteOffsetEnd: 1n }
        // Not an item: it makes the client call `onConnected`, in its place between the two items.
        yield LIVE
        // An item that is already encoded. No bytes at all decode to a message of defaults, hence
        // the empty `data`.
        yield new Uint8Array()
        // Never settles, so the stream can end only by the reader's leaving.
        await new Promise(() => {})
      },
    })
    const seen: unknown[] = []
    for await (const { data } of client.readContent({}, { onConnected: () => seen.push('live') })) {
      seen.push(data)
      // 'live' counts as well, so this leaves after the second item. The break has to reach the
      // handler as an abort, or the await of `ended` below runs into the test's timeout.
      if (seen.length === 3) break
    }
    expect(seen).toEqual([Uint8Array.of(1), 'live', new Uint8Array()])
    await ended.promise
  })

  test('uploads are one call', async () => {
    const client = await clientOf({
      async putContent(chunks) {
        const lengths: number[] = []
        for await (const { data } of chunks) lengths.push(data.length)
        // Joins the lengths instead of adding them: 3, 1 and 2 give 312, which proves the order
        // and the borders of the chunks, where a sum of 6 would not.
        return { byteLength: BigInt(lengths.join('')) }
      },
    })
    async function* chunks() {
      for (const length of [3, 1, 2]) yield { data: new Uint8Array(length) }
    }
    expect(await client.putContent(chunks())).toMatchObject({ byteLength: 312n })
  })

  test('failures keep what pages branch on', async () => {
    const client = await clientOf({
      cancelRun: () => {
        throw new DeviceFailure('CONVERSATION_SEQ_CONFLICT', 'Überholt', { retryAfterMs: 5, details: { head: 3 } })
      },
      async *readContent() {
        // Yields nothing, so the stream fails before its first item.
        yield* []
        throw new DeviceFailure('CONTENT_UNAVAILABLE', 'Later', { retryable: true })
      },
      getConversation: () => Promise.reject(new Error('a path and a key')),
      submitMessage: () => Promise.reject(Object.assign(new Error('database or disk is full'), { errcode: 13 })),
    })
    await expect(client.cancelRun({})).rejects.toMatchObject({
      name: 'RuntimeServiceClientError',
      code: 'CONVERSATION_SEQ_CONFLICT',
      runtimeCode: 'CONVERSATION_SEQ_CONFLICT',
      runtimeCategory: 'CONFLICT',
      message: 'Überholt',
      retryable: false,
      retryAfterMs: 5,
      details: { head: 3 },
    })
    await expect(Array.fromAsync(client.readContent({}))).rejects.toMatchObject({ retryable: true, retryAfterMs: null })
    // No handler is given for this method. That is an ordinary answer, not an unexpected error, as
    // the next line checks.
    await expect(client.terminalOpen({})).rejects.toMatchObject({ code: 'CAPABILITY_UNAVAILABLE', retryable: false })
    expect(unexpected).not.toHaveBeenCalled()

    // The caller gets a general message without the handler's text, and only the spy sees the
    // original error.
    const failure = await client.getConversation({}).catch((error: unknown) => error)
    expect(failure).toMatchObject({ code: 'INTERNAL_INVARIANT_VIOLATED', message: expect.not.stringContaining('key') })
    expect(unexpected).toHaveBeenCalledWith('getConversation', new Error('a path and a key'))
    // Pages give up for good on what isn't said to pass.
    await expect(client.submitMessage({})).rejects.toMatchObject({
      message: expect.stringContaining('Make room'),
      retryable: true,
    })
  })

  test('aborts and deadlines reach the device, and tell apart who ended the call', async () => {
    const ended = vi.fn()
    const client = await clientOf({
      getConversation: (_request, { signal }) =>
        new Promise((_resolve, reject) => {
          signal.addEventListener('abort', () => {
            ended()
            reject(signal.reason)
          })
        }),
    })
    const abort = new AbortController()
    const aborted = client.getConversation({}, { signal: abort.signal })
    // The delay lets the call reach its handler first; otherwise `ended` could miss one of the
    // three aborts.
    setTimeout(() => abort.abort(), 30)
    await expect(aborted).rejects.toMatchObject({ code: 'CANCELLED', retryable: false })
    const late = { code: 'DEADLINE_EXCEEDED', retryable: true }
    await expect(client.getConversation({}, { deadlineMs: 30 })).rejects.toMatchObject(late)
    await expect(client.getConversation({}, { signal: AbortSignal.timeout(30) })).rejects.toMatchObject(late)
    // The client may reject before the device has heard of the abort, so this waits instead of
    // checking at once.
    await vi.waitFor(() => expect(ended).toHaveBeenCalledTimes(3))
    expect(unexpected).not.toHaveBeenCalled()
  })
})

test('large replies leave room for other calls', async () => {
  const title = 'x'.repeat(30_000_000)
  const client = await clientOnSocket({
    getConversation: () => ({ conversation: { title } }),
    terminalList: () => ({}),
  })
  const large = client.getConversation({})
  // A hundred small calls start 3 ms apart, over about 300 ms, on the same client that is fetching
  // 30 million characters. One rejection among them fails the test.
  const others = Array.from({ length: 100 }, async (_, call) => {
    await delay(call * 3)
    return client.terminalList({})
  })
  await Promise.all([large, ...others])
})

test('a stranger learns nothing, and a lost device may come back', async () => {
  const handler = vi.fn(() => ({}))
  // Differs from the real token only in the case of its last letter.
  const stranger = await clientOnSocket({ getConversation: handler }, 'secreT')
  await expect(stranger.getConversation({})).rejects.toMatchObject({ code: 'UNAVAILABLE', retryable: true })
  expect(handler).not.toHaveBeenCalled()

  const client = await clientOnSocket({ getConversation: () => new Promise(() => {}) })
  const lost = client.getConversation({})
  // Attached before the connection goes, so that the rejection finds a listener and isn't reported
  // as unhandled.
  const refused = expect(lost).rejects.toMatchObject({ code: 'UNAVAILABLE', retryable: true })
  await delay(50)
  // Closes everything early. The disposal in `afterEach` then finds the stack disposed and does
  // nothing.
  await cleanUp.disposeAsync()
  await refused
  await expect(client.getConversation({})).rejects.toMatchObject({ code: 'UNAVAILABLE', retryable: true })
})
