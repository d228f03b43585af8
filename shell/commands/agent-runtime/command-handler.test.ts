/*
 * These tests run the command handler against the test runtime and compare what a page would get
 * back: a value, an error code, or the mark of a command that is not handled. The first ones need
 * no running device and cover the catalog, refused payloads and refused construction. The later
 * ones let several pages compete for the vault prompt and for a browser surface. There the order
 * of calls is the point, so promises are held open and settled by hand.
 */
import { privateConversationKey } from '@quillstead/agent-protocol/private-conversation'
import { uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { expect, test, vi } from 'vitest'
import {
  type AgentRuntimeDeviceCommandHandlerOptions as HandlerOptions,
  createAgentRuntimeDeviceCommandHandler,
} from './command-handler.ts'
import { createTestHandler } from './handler.fixture.ts'

test('it answers its whole catalog and nothing else', async () => {
  const { handler } = createTestHandler()
  // A set drops duplicates, so a name that is listed twice does not count towards the 164. Adding
  // or removing a command means changing this number too.
  expect(new Set(handler.commands).size).toBe(164)
  for (const command of handler.commands) {
    const answer = handler.handleCommand(command, { senderWebContentsId: 1 })
    // Without a running device many commands reject. A rejection counts as an answer here, because
    // it shows that somebody took the command.
    const outcome = await answer.catch((error: unknown) => error)
    // The command is compared along with its outcome so that a failure names the command that
    // nobody answered.
    expect([command, outcome]).not.toEqual([command, { handled: false }])
  }
  // 'constructor' is a name that plain objects inherit, so a careless lookup in an object of
  // routes would find something to call.
  for (const command of ['agent_runtime_unknown', 'constructor', 'desktop_get_version']) {
    expect(await handler.handleCommand(command, null)).toEqual({ handled: false })
  }
})

test('while no device runs, pages learn what is missing', async () => {
  const { call } = createTestHandler()
  // Readiness is reported as a value while nothing runs, so a page can list the blockers without
  // handling an error.
  expect(await call('product_readiness')).toMatchObject({
    ready: false,
    blockers: expect.arrayContaining(['RUNTIME_SERVICE_CLIENT_UNAVAILABLE', 'DEVICE_IDENTITY_UNAVAILABLE']),
  })
  await expect(call('product_list_conversations', {})).rejects.toMatchObject({
    name: 'AgentRuntimeDeviceCommandError',
    code: 'RUNTIME_NOT_READY',
    retryable: true,
  })
})

test('a failure carries why the device has not started, and no word of a plain error', async () => {
  // The message contains a path on purpose: the page must get the general message below in its
  // place.
  const { call, runtime } = createTestHandler({
    listProjectWorkspaces: () => Promise.reject(new Error('/home/ada is locked')),
  })
  await call('device_start', {})
  const startupFailure = { startupCause: { code: 'DEVICE_HOST_UNAVAILABLE' } }
  // The handler reads the last failure when a command fails, so it is enough to replace it after
  // the start.
  vi.spyOn(runtime, 'lastFailure').mockReturnValue(startupFailure)
  await expect(call('product_project_directory', {})).rejects.toMatchObject({
    code: 'AGENT_RUNTIME_DEVICE_COMMAND_FAILED',
    message: 'Agent Runtime Device command failed',
    startupFailure,
  })
})

// Null is refused as well, because the default of an empty payload replaces undefined and nothing
// else.
test.each([{ request: {} }, [], null, new Date()])('a command that takes nothing refuses %o', async (payload) => {
  const { handler } = createTestHandler()
  const answer = handler.handleCommand('agent_runtime_device_status', payload)
  await expect(answer).rejects.toMatchObject({ code: 'INVALID_AGENT_RUNTIME_DEVICE_COMMAND_PAYLOAD' })
})

test('it is not built with less than it needs', () => {
  // Empty objects are enough for the runtime and the control plane, since building the handler
  // calls nothing on them.
  const options = { runtime: {}, controlPlane: {}, sendToRenderer: () => true }
  const build = (change: object) => () =>
    createAgentRuntimeDeviceCommandHandler({ ...options, ...change } as unknown as HandlerOptions)
  const requires = 'Agent Runtime Device command handler requires '
  expect(build({})).not.toThrow()
  expect(build({ runtime: null })).toThrow(`${requires}runtime`)
  // This materializer has three methods but lacks `open`, and the error names the one that is
  // missing.
  expect(build({ artifactMaterializer: { materialize() {}, methods() {}, previewUrl() {} } })).toThrow(
    `${requires}Artifact open`,
  )
  // Zero is the nearest value that is not positive.
  expect(build({ maxSubscriptionTombstones: 0 })).toThrow(`${requires}a positive tombstone capacity`)
})

test('one page at a time asks the user to open the vault', async () => {
  const { call, runtime, handler } = createTestHandler()
  // The prompt stays open until this promise is settled, which leaves time for the pages to get in
  // each other's way.
  const asked = Promise.withResolvers<object>()
  const authorize = vi.spyOn(runtime, 'authorizeVaultAccess').mockReturnValue(asked.promise)
  const cancel = vi.spyOn(runtime, 'cancelVaultAccess')
  const page = { senderWebContentsId: 1 }
  // Cancelling while nothing is being asked is no error and answers undefined.
  expect(await call('device_cancel_vault_authorization', page)).toBeUndefined()

  // The second request of the same page joins the first, which is why the runtime is asked once
  // below.
  const both = [call('device_authorize_vault', page), call('device_authorize_vault', page)]
  const other = { senderWebContentsId: 2 }
  await expect(call('device_authorize_vault', other)).rejects.toMatchObject({ code: 'VAULT_AUTHORIZATION_BUSY' })
  await expect(call('device_cancel_vault_authorization', other)).rejects.toMatchObject({
    code: 'VAULT_AUTHORIZATION_NOT_OWNED',
  })
  expect(authorize).toHaveBeenCalledOnce()

  // The outcomes are collected before the page is released, so that both rejections already have a
  // handler when they come.
  const outcomes = Promise.allSettled(both)
  await handler.releaseSender(1)
  expect(cancel).toHaveBeenCalledOnce()
  // A released page has asked for the cancellation, but the prompt is still open. Until it
  // settles, even the page that began it is turned away.
  await expect(call('device_authorize_vault', page)).rejects.toMatchObject({ code: 'VAULT_AUTHORIZATION_BUSY' })
  // The prompt ends with a success here, yet both callers must still hear that they were
  // cancelled.
  asked.resolve({})
  const cancelled = { reason: expect.objectContaining({ code: 'DEVICE_IDENTITY_HELPER_CANCELLED' }) }
  expect(await outcomes).toMatchObject([cancelled, cancelled])
  authorize.mockResolvedValue({ authorized: true })
  expect(await call('device_authorize_vault', other)).toEqual({ authorized: true })
})

test('a browser that the agent needs opens on the page that follows its conversation', async () => {
  // The resolver names page 9, but the event must go to a page that follows the conversation.
  const { call, events, gonePages, device } = createTestHandler({ resolveSurfaceRenderer: () => 9 })
  await call('device_start', {})
  const conversationId = uuid(40)
  const { last_cursor: cursor } = await device.port.createConversation(
    { schema_version: 'quillstead.product.agent.v1', conversation_id: conversationId, kind: 'direct', title: '' },
    privateConversationKey(conversationId),
  )
  const request = { conversationId, runId: null, toolCallId: null }
  await expect(call('product_surface_ensure_browser', { ...request, conversationId: 'x' })).rejects.toMatchObject({
    code: 'INVALID_CONVERSATION_ID',
  })
  // Both pages follow the same conversation. The event below goes to page 4, which subscribed
  // last.
  for (const senderWebContentsId of [3, 4]) {
    await call('product_subscribe_records', { conversationId, cursor, senderWebContentsId })
  }
  // This is not awaited yet: the command stays open until a page publishes the browser it has
  // opened.
  const opened = call('product_surface_ensure_browser', request)
  await vi.waitFor(() => expect(events).toMatchObject([{ pageId: 4, payload: { kind: 'browser', conversationId } }]))
  const context = {
    schemaVersion: 'quillstead.desktop.product-surface-context.v1',
    conversationId,
    publicationId: 'p',
    surfaceInstanceId: 's',
    visible: true,
    kind: 'browser',
    browserSessionId: 'b',
  }
  await call('product_surface_publish', { context, senderWebContentsId: 4 })
  expect(await opened).toMatchObject({ browserSessionId: 'b' })
  // Page 4 is gone now, but the next request still gets session 'b', the one published before.
  gonePages.add(4)
  expect(await call('product_surface_ensure_browser', request)).toMatchObject({ browserSessionId: 'b' })
})
