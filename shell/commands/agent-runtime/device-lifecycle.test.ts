/*
 * Checks how starting and stopping treat the process, the session, the background supervisors and
 * the streams of pages. The critical moments are reached by holding `configureHostedAccount` or
 * the wait of the test process open, then calling other commands and letting go.
 * `supervisors.size` tells whether background work exists, and `session()` tells who is signed in.
 */
import { startConversation } from '@quillstead/agent-device/src/conversations.fixture'
import { privateConversationKey } from '@quillstead/agent-protocol/private-conversation'
import { uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { expect, test, vi } from 'vitest'
import { DeviceConversationProvisioningReconciler } from '../../agent-runtime-device/conversation-provisioning-reconciler.ts'
import { createTestHandler, SESSION } from './handler.fixture.ts'

test('two windows that start the device at once share it and its background work', async () => {
  const { call, process, supervisors } = createTestHandler()
  // The second start waits for the first and then finds a running process, so the count of starts
  // stays at one.
  const statuses = await Promise.all([call('device_start', SESSION), call('device_start', SESSION)])
  expect(statuses).toMatchObject([{ ready: true }, { ready: true }])
  expect([process.starts, supervisors.size]).toEqual([1, 1])
})

test('a start that is overtaken by a stop leaves nothing running, and the next sign-in its session', async () => {
  const { call, process, controlPlane, session, runtime, supervisors } = createTestHandler()
  // Holds the first start at a point where the process runs already but background work has not
  // begun.
  const hosted = Promise.withResolvers<void>()
  vi.mocked(controlPlane.configureHostedAccount).mockReturnValueOnce(hosted.promise)
  const started = call('device_start', SESSION)
  // Without this the stop could come before the start has reached the held step, and the test
  // would check another case.
  await vi.waitFor(() => expect(controlPlane.configureHostedAccount).toHaveBeenCalled())
  const waiting = call('device_start', SESSION)
  const stop = Promise.withResolvers<void>()
  // Set after the first start has passed its own wait, so it holds back the stop alone.
  process.wait = () => stop.promise
  const stopped = call('device_stop')
  // This start is called after the stop and so is not overtaken by it. The first two noted 0
  // stops, the stop made it 1, and this one notes 1.
  const next = call('device_start', { ...SESSION, accessToken: 'next' })
  // Collected before anything is let go, so that the rejections find a handler.
  const outcomes = Promise.allSettled([started, waiting, stopped])
  hosted.resolve()
  stop.resolve()
  const overtaken = { reason: expect.objectContaining({ code: 'DEVICE_HOST_UNAVAILABLE', retryable: true }) }
  expect(await outcomes).toMatchObject([overtaken, overtaken, { status: 'fulfilled' }])
  expect(await next).toMatchObject({ ready: true })
  // The overtaken starts fail late, but they must not clear the session of the start that came
  // after the stop.
  expect(session()).toMatchObject({ accessToken: 'next' })
  expect([runtime.status().ready, supervisors.size]).toEqual([true, 1])
})

test('a failed first start leaves no session; a second one finds the device and completes it', async () => {
  const { call, controlPlane, session, supervisors } = createTestHandler()
  // The account is configured after the process has started, so this failure leaves a running
  // device without a session.
  vi.mocked(controlPlane.configureHostedAccount).mockRejectedValueOnce(new Error('offline'))
  await expect(call('device_start', SESSION)).rejects.toMatchObject({ code: 'AGENT_RUNTIME_DEVICE_COMMAND_FAILED' })
  expect([supervisors.size, session()]).toEqual([0, null])
  // The device is ready before this start, yet the background work that the failed one dropped
  // must be there afterwards.
  expect(await call('device_start', SESSION)).toMatchObject({ ready: true })
  expect([supervisors.size, session()]).toEqual([1, SESSION])
  // Once it works, a window that can't reach the cloud changes nothing.
  vi.mocked(controlPlane.configureHostedAccount).mockRejectedValueOnce(new Error('offline'))
  await expect(call('device_start', SESSION)).rejects.toThrow()
  expect([supervisors.size, session()]).toEqual([1, SESSION])
})

test('once the shell ends, no background work begins any more, not even that of a start under way', async () => {
  const { call, handler, session, supervisors } = createTestHandler()
  await call('device_start', SESSION)
  // Ending background work does not stop the process. It removes the supervisor and the session.
  handler.endBackgroundWork()
  expect([supervisors.size, session()]).toEqual([0, null])

  const late = createTestHandler()
  const hosted = Promise.withResolvers<void>()
  vi.mocked(late.controlPlane.configureHostedAccount).mockReturnValueOnce(hosted.promise)
  const started = late.call('device_start', SESSION)
  await vi.waitFor(() => expect(late.controlPlane.configureHostedAccount).toHaveBeenCalled())
  // The start is under way and has its session already. When it goes on it must neither set that
  // again nor create a supervisor.
  late.handler.endBackgroundWork()
  hosted.resolve()
  // The start itself still succeeds; it merely begins nothing in the background.
  await started
  expect([late.supervisors.size, late.session()]).toEqual([0, null])
})

test('pages hear that their streams have ended when the device is another one, and only then', async () => {
  const { call, events, process, device } = createTestHandler()
  await call('device_start', SESSION)
  const { id: conversationId } = await startConversation(device.port)
  const { latest_cursor: cursor } = await device.port.getConversation(conversationId)
  const page = { senderWebContentsId: 1 }
  // A stream needs two commands, one to subscribe and one to activate. Waiting for 'connected'
  // makes sure that it is open before the device changes.
  const subscribe = async () => {
    const subscription = (await call('product_subscribe_records', { ...page, conversationId, cursor })) as object
    await call('product_activate_records_subscription', { ...page, ...subscription })
    await vi.waitFor(() => expect(events.at(-1)?.payload).toMatchObject({ ...subscription, kind: 'connected' }))
  }
  await subscribe()
  // The device is ready and keeps its instance id, so the open stream must go on.
  await call('device_start', SESSION)
  expect(events.filter(({ payload }) => payload.kind === 'closed')).toEqual([])

  // The process has died unnoticed. The next start finds the device not ready and closes the one
  // stream that was open.
  process.isRunning = false
  await call('device_start', SESSION)
  expect(events.filter(({ payload }) => payload.kind === 'closed')).toHaveLength(1)
  await subscribe()
  // A stop closes the streams before anything else, so the page hears of it even though no new
  // device follows.
  await call('device_stop')
  expect(events.at(-1)?.payload.kind).toBe('closed')
})

test('stopping clears the session even when the device resists', async () => {
  const { call, runtime, session } = createTestHandler()
  await call('device_start', SESSION)
  // The background work is dropped before this call fails, and the session is ended after it.
  vi.spyOn(runtime, 'stop').mockRejectedValueOnce(new Error('stuck'))
  await expect(call('device_stop')).rejects.toThrow()
  expect(session()).toBeNull()
})

test('a new private conversation is registered at once', async () => {
  const { call } = createTestHandler()
  await call('device_start', SESSION)
  // The handler creates its reconciler itself, so the spy sits on the prototype, where existing
  // instances find it too.
  const acknowledge = vi.spyOn(DeviceConversationProvisioningReconciler.prototype, 'enqueue')
  const request = {
    schema_version: 'quillstead.product.agent.v1',
    conversation_id: uuid(50),
    kind: 'direct',
    title: '',
  }
  // The commit is reported by the port, whose callback passes the conversation id on to the
  // background owners.
  await call('product_create_conversation', { request, idempotencyKey: privateConversationKey(uuid(50)) })
  expect(acknowledge).toHaveBeenCalledWith(uuid(50))
})
