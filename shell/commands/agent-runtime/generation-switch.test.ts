/*
 * Checks how the command handler replaces its device process, renews a running one and exchanges
 * its tools while pages go on sending commands. The tests start a fake device, set off a switch,
 * hold one step open with a promise, and look at what other commands get meanwhile. The evidence
 * is mostly the fake process's counts of starts, stops and renewals, beside the returned value and
 * runtimeReloaded. Mocks and counts belong to the handler of one test, so a later step in a test
 * builds on the counts left by the earlier ones.
 */
import { randomUUID } from 'node:crypto'
import { startConversation } from '@quillstead/agent-device/src/conversations.fixture'
import { expect, test, vi } from 'vitest'
import { createTestHandler, SESSION } from './handler.fixture.ts'

/**
 * Matches an error by its code alone, so that its message may change freely.
 */
const code = (expected: string) => expect.objectContaining({ code: expected })

/**
 * The gate does nothing by itself: a test hands its promise to the step it wants to hold, and
 * resolves it to let that step go on.
 */
async function startDevice(options?: Parameters<typeof createTestHandler>[0]) {
  const room = createTestHandler(options)
  await room.call('device_start', SESSION)
  const gate = Promise.withResolvers<void>()
  return { ...room, gate }
}

test('a new component reaches a new process, and no other command comes in between', async () => {
  const { handler, call, process, events, device, gate } = await startDevice()
  const { id: conversationId } = await startConversation(device.port)
  const { latest_cursor: cursor } = await device.port.getConversation(conversationId)
  const page = { senderWebContentsId: 1 }
  const subscription = (await call('product_subscribe_records', { ...page, conversationId, cursor })) as object
  await call('product_activate_records_subscription', { ...page, ...subscription })

  const order: string[] = []
  // Set after device_start, so the first start is not held. From here on the switch stays open
  // until the gate resolves.
  process.wait = () => gate.promise
  // Notes the stops at the moment of the change: it must be made while the old process still runs,
  // hence 0.
  const changed = handler.mutateDeviceProcessBootstrap(async () => void order.push(`${process.stops} stops`))
  await vi.waitFor(() => expect(order).toEqual(['0 stops']))
  // Refused in admit before they run, not queued: all 500 settle although the gate is still shut.
  const flood = Array.from({ length: 500 }, () => call('product_get_conversation', { ...page, conversationId }))
  const reason = expect.objectContaining({ code: 'DEVICE_PROCESS_GENERATION_SWITCHING', retryAfterMs: 250 })
  expect(await Promise.allSettled(flood)).toEqual(Array(500).fill({ status: 'rejected', reason }))
  // Status and cancelling a read are on the list of commands that need no process, so they are
  // answered in the middle of the switch.
  expect(await call('device_status')).toMatchObject({ ready: true })
  expect(await call('product_cancel_read', { ...page, readRequestId: 'a' })).toBeUndefined()
  // The page hears that its subscription is closed before the gate opens, because releaseAll comes
  // before runtime.stop.
  await vi.waitFor(() => expect(events.at(-1)?.payload.kind).toBe('closed'))
  gate.resolve()
  expect(await changed).toEqual({ value: undefined, runtimeReloaded: true })
  // One start is from device_start, the other from the switch.
  expect([process.starts, process.stops]).toEqual([2, 1])
  await call('product_get_conversation', { ...page, conversationId })
})

test('a new folder or capability reaches the running process, whatever that and its pages are doing', async () => {
  const { handler, call, process, events, device, runtime, logger } = await startDevice()
  const conversation = await startConversation(device.port)
  // Leaves a run active. That would forbid a new process, but a change that is only told to the
  // running one never asks for active runs.
  await conversation.say('Hello')
  const { latest_cursor: cursor } = await device.port.getConversation(conversation.id)
  const page = { senderWebContentsId: 1, conversationId: conversation.id }
  const subscription = (await call('product_subscribe_records', { ...page, cursor })) as object
  await call('product_activate_records_subscription', { ...page, ...subscription })

  const reason = 'workspace_catalog_changed'
  const folder = async () => 'folder'
  const taken = { value: 'folder', runtimeReloaded: true }
  expect(await handler.mutateDeviceProcessBootstrap(folder, { reason })).toEqual(taken)
  expect(await handler.reloadDeviceProcessCapabilities()).toBe(true)
  // One renewal for the folder and one for the capabilities, with the first process still in
  // place.
  expect(process).toMatchObject({ starts: 1, stops: 0, renewals: 2 })
  expect(events.some(({ payload }) => payload.kind === 'closed')).toBe(false)

  // By the time the renewal fails the folder has been added, so the caller gets its value with
  // runtimeReloaded false, and the error goes to the log.
  vi.spyOn(runtime, 'renewBootstrap').mockRejectedValueOnce(new Error('busy'))
  expect(await handler.mutateDeviceProcessBootstrap(folder, { reason })).toEqual({ ...taken, runtimeReloaded: false })
  expect(logger.error).toHaveBeenCalledOnce()
  // Here the change itself fails. That reaches the caller, and nothing is told to the process:
  // renewals stay at 2.
  const failed = handler.mutateDeviceProcessBootstrap(() => Promise.reject(new Error('no folder')), { reason })
  await expect(failed).rejects.toThrow('no folder')
  expect(process.renewals).toBe(2)
})

test('reloads come one after the other, and share no change', async () => {
  const { handler, process } = await startDevice()
  const running: number[] = []
  let count = 0
  // Counts the changes under way at once. The wait for setImmediate gives an overlapping one time
  // to enter, which would push a 2.
  const change = async () => {
    count += 1
    running.push(count)
    await new Promise((resolve) => setImmediate(resolve))
    count -= 1
  }
  await Promise.all([
    handler.mutateDeviceProcessBootstrap(change),
    handler.mutateDeviceProcessBootstrap(change),
    handler.reloadDeviceProviders(),
    handler.reloadDeviceProcessCapabilities(),
    handler.mutateDeviceProcessBootstrap(change),
  ])
  expect(running).toEqual([1, 1, 1])
  // The device's own start and one for each of the three changes make 4. Exchanging providers
  // restarts nothing, and capabilities cost one renewal.
  expect(process).toMatchObject({ starts: 4, renewals: 1 })
})

test('a running task keeps its process, and the change is not made', async () => {
  const { handler, device, process } = await startDevice()
  // Twelve, because the error counts all blocking conversations but lists no more than ten.
  for (let index = 0; index < 12; index++) {
    const conversation = await startConversation(device.port, { title: `Talk ${index}` })
    await conversation.say('Hello')
  }
  const change = vi.fn()
  // Active runs are looked for before the change is made, so a refusal leaves nothing to undo.
  await expect(handler.mutateDeviceProcessBootstrap(change)).rejects.toMatchObject({
    code: 'DEVICE_PROCESS_ACTIVE_RUN_CONFLICT',
    retryable: true,
    retryAfterMs: 1000,
    details: { blockingConversationCount: 12, blockingConversations: { length: 10 } },
  })
  expect(change).not.toHaveBeenCalled()
  expect(process.stops).toBe(0)
})

test('a message that is on its way when a reload begins keeps its run', async () => {
  const { handler, call, controlPlane, device, gate } = await startDevice()
  const { id: conversationId, head } = await startConversation(device.port)
  // Taken before the spy replaces it, or the mock would call itself.
  const prepare = controlPlane.prepareSubmitMessage
  // Holds the message where it is admitted but has no run yet. A reload that looked for runs now
  // would find none and end the process under it.
  vi.spyOn(controlPlane, 'prepareSubmitMessage').mockImplementation(async (request) => {
    await gate.promise
    return prepare(request)
  })
  const request = {
    ...(await head()),
    message_id: randomUUID(),
    content: { kind: 'text', text: 'Hello' },
    attachment_refs: [],
    requested_model_class: 'chat.balanced',
    reasoning_summary: true,
    permission_mode: 'trusted',
  }
  // Must be sent before the reload: once a switch is under way, admit refuses it.
  const sent = call('product_submit_message', { conversationId, request, idempotencyKey: 'key' })
  // The expectation is attached at once, so that the rejection has a handler while the test still
  // awaits the message.
  const reloaded = expect(handler.mutateDeviceProcessBootstrap(() => 'component')).rejects.toEqual(
    code('DEVICE_PROCESS_ACTIVE_RUN_CONFLICT'),
  )
  // The delay lets the reload reach its wait for admitted commands. Only after that does it look
  // for runs, and finds this one.
  setTimeout(gate.resolve, 50)
  expect(await sent).toMatchObject({ disposition: 'committed' })
  await reloaded
})

test('while tools are exchanged only runs wait, and a failure leaves everything running', async () => {
  const { handler, call, runtime, gate } = await startDevice()
  const activate = vi.spyOn(runtime, 'activateDeviceProviderGeneration').mockReturnValueOnce(gate.promise)
  // The second call joins the exchange that the first began, so both answer true after a single
  // activation.
  const both = [handler.reloadDeviceProviders(), handler.reloadDeviceProviders()]
  await vi.waitFor(() => expect(activate).toHaveBeenCalled())
  // The empty payload does not matter here: admit refuses the command before anything reads it.
  await expect(call('product_submit_message', {})).rejects.toEqual(code('DEVICE_PROVIDER_GENERATION_SWITCHING'))
  expect(await call('product_list_conversations')).toMatchObject({ conversations: [] })
  gate.resolve()
  expect(await Promise.all(both)).toEqual([true, true])
  expect(activate).toHaveBeenCalledOnce()

  activate.mockRejectedValueOnce(new Error('broken tool'))
  await expect(handler.reloadDeviceProviders()).rejects.toThrow('broken tool')
  // The empty payload is still rejected, but no longer because of a switch: that state is cleared
  // after a failure, too.
  await expect(call('product_submit_message', {})).rejects.not.toEqual(code('DEVICE_PROVIDER_GENERATION_SWITCHING'))
})

test('a device that does not come back ends the reload, and the next start brings everything back', async () => {
  const { handler, call, runtime, process } = await startDevice()
  // Spied on after the first start, so it hits the start within the switch, when the old process
  // has already stopped.
  vi.spyOn(runtime, 'start').mockRejectedValueOnce(new Error('no memory'))
  await expect(handler.mutateDeviceProcessBootstrap(() => 'component')).rejects.toThrow('no memory')
  expect(await call('device_status')).toMatchObject({ ready: false })
  expect(await handler.reloadDeviceProcessCapabilities()).toBe(false)
  await call('device_start', SESSION)
  expect(await call('product_list_conversations')).toMatchObject({ conversations: [] })
  // The failed start went to the mock and never reached the process, so only the first and the
  // last count.
  expect(process.starts).toBe(2)
})

// Each row holds the reason and the counts expected once the start is through. A folder costs a
// renewal, while an undefined reason falls back to the default, which needs a second process.
test.each([
  ['a folder', 'workspace_catalog_changed', { starts: 1, stops: 0, renewals: 1 }],
  ['a component', undefined, { starts: 2, stops: 1, renewals: 0 }],
])('%s that comes while the device starts is known to it', async (_what, reason, done) => {
  const { handler, call, process, runtime } = createTestHandler()
  const gate = Promise.withResolvers<void>()
  // Set before device_start this time, so the first start itself is held and the device is not
  // ready when the change comes.
  process.wait = () => gate.promise
  const start = vi.spyOn(runtime, 'start')
  const started = call('device_start', SESSION)
  await vi.waitFor(() => expect(start).toHaveBeenCalled())
  const changed = await handler.mutateDeviceProcessBootstrap(async () => 'new', { reason })
  expect(changed).toEqual({ value: 'new', runtimeReloaded: false })
  gate.resolve()
  expect(await started).toMatchObject({ ready: true })
  expect(process).toMatchObject(done)

  // Now the change begins while the device is stopped and ends after it has started. The second
  // look at the status finds a running device and switches it, passing on the finished value
  // instead of making the change again.
  const change = Promise.withResolvers<string>()
  await call('device_stop')
  const late = handler.mutateDeviceProcessBootstrap(() => change.promise)
  await call('device_start', SESSION)
  change.resolve('late')
  expect(await late).toEqual({ value: 'late', runtimeReloaded: true })
})

test('whoever stops the device while it is exchanged has the last word', async () => {
  const { handler, call, process, runtime, supervisors } = await startDevice()
  // Not awaited, so that the switch meets a stop that is still pending. The change is made all the
  // same, but no process is started for it.
  const stopped = call('device_stop')
  const changed = await handler.mutateDeviceProcessBootstrap(() => 'folder')
  expect(changed).toEqual({ value: 'folder', runtimeReloaded: false })
  await stopped
  expect(process.isRunning).toBe(false)

  await call('device_start', SESSION)
  // After a failed exchange the background owners are normally brought back. With a stop pending
  // they must not be, so no supervisor may remain.
  vi.spyOn(runtime, 'activateDeviceProviderGeneration').mockRejectedValueOnce(new Error('broken tool'))
  const again = call('device_stop')
  await expect(handler.reloadDeviceProviders()).rejects.toThrow('broken tool')
  await again
  expect(supervisors.size).toBe(0)
})

test('what is no change is refused at once', async () => {
  const { handler } = createTestHandler()
  // The type of the argument is checked before the device's status, so this needs no started
  // device.
  await expect(handler.mutateDeviceProcessBootstrap('x' as never)).rejects.toEqual(
    code('INVALID_DEVICE_PROCESS_BOOTSTRAP_MUTATION'),
  )
})
