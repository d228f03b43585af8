import { expect, test, vi } from 'vitest'
import { aRun, anEvent, anItem, CONVERSATION } from '../../conversation/domain/conversation.fixture.ts'
import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import { RunId } from '../../conversation/domain/identifiers.ts'
import { nextTask } from '../../shell/support/work-pauses.ts'
import { aFactory, aTurn, target } from '../commands/commands.fixture.ts'
import { createPendingOutboundEntry } from './pending-outbound.ts'
import { ackOf, openSession, ScriptedApplication, USER } from './scripted-conversation.fixture.ts'

const unreachable = () => new ConversationApplicationError('owner_unavailable', 'Gone', { retryable: true })
const question = (clientMessageId: string) =>
  anItem('question', { participantId: USER, text: 'Hello', clientMessageId, runId: RunId('run') })
const answer = anItem('answer', { participantId: aRun('run').context.participantId, text: 'Hi', runId: RunId('run') })

const ended = aRun('run', { status: 'completed' })

const shown = ({ session }: ReturnType<typeof openSession>) =>
  session.snapshot.chatEntries.map(({ text, status }) => `${text}: ${status}`)

test('opens once for all who ask, and anew for whoever wants that', async () => {
  const { session, application } = openSession()
  await Promise.all([session.start(), session.start()])
  await session.start()
  expect(application.load).toHaveBeenCalledOnce()
  expect(session.snapshot.connection).toBe('live')

  const slow = Promise.withResolvers<ReturnType<ScriptedApplication['loaded']>>()
  application.load.mockReturnValueOnce(slow.promise)
  const overtaken = session.restart()
  await nextTask()
  application.tell({ runs: [ended], items: [answer] })
  expect(session.snapshot.entries).toEqual([])
  await session.restart()
  slow.resolve(application.loaded({ hasMore: true, olderCursor: 'old' }))
  await overtaken
  expect(session.snapshot).toMatchObject({ connection: 'live', hasOlder: false, entries: [{ text: 'Hi' }] })
  expect(application.subscribe).toHaveBeenCalledTimes(2)
})

test('comes back by itself after failures that may pass, ever more slowly', async () => {
  const { session, application, time } = openSession()
  application.load.mockRejectedValue(unreachable())
  await expect(session.start()).rejects.toMatchObject({ code: 'owner_unavailable' })
  for (const delay of [250, 500, 1000, 2000, 4000, 5000, 5000]) {
    expect(session.snapshot).toMatchObject({ connection: 'offline', error: { code: 'owner_unavailable' } })
    const { length } = application.load.mock.calls
    time.pass(delay - 1)
    await nextTask()
    expect(application.load).toHaveBeenCalledTimes(length)
    time.pass(1)
    await nextTask()
    expect(application.load).toHaveBeenCalledTimes(length + 1)
  }
  application.load.mockImplementation(async () => application.loaded())
  time.pass(5000)
  await nextTask()
  expect(session.snapshot.connection).toBe('live')

  application.observer!.error(unreachable())
  expect(session.snapshot.connection).toBe('offline')
  time.pass(250)
  await nextTask()
  expect(session.snapshot.connection).toBe('live')
  application.observer!.error(new ConversationApplicationError('not_found', 'Gone for good'))
  expect(session.snapshot).toMatchObject({ connection: 'failed', error: { code: 'not_found' } })
  expect(time.pending).toBe(0)
})

test('shows and stores a message, then opens the conversation, then sends', async () => {
  const scene = openSession()
  const { session, application, store } = scene
  const steps: string[] = []
  session.subscribe(() => steps.push(shown(scene).join()))
  store.save.mockImplementation(async (id, value) => {
    steps.push('stored')
    store.values.set(id, value)
  })
  application.load.mockImplementation(async () => {
    steps.push('opened')
    return application.loaded()
  })
  application.execute.mockImplementation(async (command) => {
    steps.push('sent')
    return ackOf(command)
  })
  const command = aFactory().sendMessage(aTurn())
  await session.execute(command)
  const order = steps.filter((step, index) => step !== '' && step !== steps[index - 1])
  expect(order).toEqual([
    'Hello: pending',
    'stored',
    'Hello: pending',
    'opened',
    'Hello: pending',
    'sent',
    'Hello: completed',
  ])

  // Until the conversation has the message itself it stands before its answer.
  application.tell({ runs: [aRun('run')], items: [answer] })
  expect(shown(scene)).toEqual(['Hello: completed', 'Hi: completed'])
  expect(store.values.size).toBe(1)
  application.tell({ runs: [aRun('run')], items: [question(command.commandId), answer] })
  expect(session.snapshot.entries.map(({ id }) => id)).toEqual(['question', 'answer'])
  expect(store.values.size).toBe(0)
})

test('keeps a message that could not be sent, and sends it again with the model that is chosen then', async () => {
  const scene = openSession()
  const { session, application, store } = scene
  const factory = aFactory()
  const command = factory.sendMessage(aTurn({ model: 'pen', reasoningEffort: 'high' }))
  application.execute.mockRejectedValueOnce(unreachable())
  await expect(session.execute(command)).rejects.toThrow('Gone')
  expect(shown(scene)).toEqual(['Hello: failed'])
  expect(store.values.get(command.commandId)?.entry.status).toBe('pending')
  const choice = { model: 'brush', reasoningEffort: undefined }
  application.execute.mockRejectedValueOnce(unreachable())
  await expect(session.retryPendingOutbound(` ${command.commandId} `, choice)).rejects.toThrow('Gone')
  expect(store.values.get(command.commandId)?.command.model).toBe('brush')
  await session.retryPendingOutbound(command.commandId, choice)
  const { reasoningEffort: _, ...again } = { ...command, model: 'brush' }
  expect(application.execute.mock.calls.map(([sent]) => sent)).toStrictEqual([command, again, again])
  expect(shown(scene)).toEqual(['Hello: completed'])
  await expect(session.retryPendingOutbound('other', {})).rejects.toMatchObject({ code: 'invalid_input' })

  store.save.mockRejectedValueOnce(new Error('Full'))
  await expect(session.execute(factory.sendMessage(aTurn({ text: 'Bye' })))).rejects.toThrow('Full')
  expect(shown(scene)).toEqual(['Hello: completed', 'Bye: failed'])
  expect(application.execute).toHaveBeenCalledTimes(3)
})

test('a message on its way can’t become a draft again', async () => {
  const { session, application } = openSession()
  const command = aFactory().sendMessage(aTurn())
  const acknowledged = Promise.withResolvers<ReturnType<typeof ackOf>>()
  application.execute.mockReturnValueOnce(acknowledged.promise)
  const sending = session.execute(command)
  await vi.waitFor(() => expect(application.execute).toHaveBeenCalled())
  const keep = vi.fn()
  expect(session.recallPendingOutbound(command.commandId, keep)).toBe(false)
  expect(keep).not.toHaveBeenCalled()
  acknowledged.resolve(ackOf(command))
  await sending
})

test('brings back what an earlier page could not send', async () => {
  const scene = openSession()
  const { session, application, store } = scene
  const factory = aFactory()
  const [lost, arrived] = [factory.sendMessage(aTurn({ text: 'Lost' })), factory.sendMessage(aTurn())]
  const elsewhere = factory.sendMessage(aTurn({ conversationId: 'other' }))
  const earlier = { ...factory.sendMessage(aTurn({ text: 'Lost earlier' })), issuedAt: lost.issuedAt - 1 }
  for (const command of [lost, arrived, elsewhere, earlier])
    await store.save(command.commandId, createPendingOutboundEntry(command))
  application.hold({ runs: [ended], items: [question(arrived.commandId)] })
  await session.start()
  expect(shown(scene)).toEqual(['Hello: completed', 'Lost earlier: failed', 'Lost: failed'])
  expect([...store.values.keys()]).toEqual([lost.commandId, elsewhere.commandId, earlier.commandId])
  expect(session.hasPendingOutbound(lost.commandId)).toBe(true)

  // What it said can go back into the composer. Until it is there, nothing is forgotten.
  const full = () => {
    throw new Error('Full')
  }
  expect(() => session.recallPendingOutbound(lost.commandId, full)).toThrow('Full')
  expect(shown(scene)).toContain('Lost: failed')
  const keep = vi.fn()
  expect(session.recallPendingOutbound(lost.commandId, keep)).toBe(true)
  expect(keep).toHaveBeenCalledWith(expect.objectContaining({ text: 'Lost' }))
  expect(shown(scene)).toEqual(['Hello: completed', 'Lost earlier: failed'])
  expect([...store.values.keys()]).toEqual([elsewhere.commandId, earlier.commandId])
})

test('tells that it isn’t read when its unsent messages can’t be, and tries again', async () => {
  const { session, store, time } = openSession()
  store.load.mockRejectedValueOnce(new Error('Full'))
  await expect(session.start()).rejects.toThrow('Full')
  expect(session.snapshot.connection).toBe('offline')
  time.pass(250)
  await nextTask()
  expect(session.snapshot.connection).toBe('live')
})

test('reads the conversation anew after an event that doesn’t fit', async () => {
  const { session, application } = openSession()
  await session.start()
  const misfit = () => anEvent('run.status.changed', { runId: RunId('unknown'), status: 'running' }, { sequence: 9 })
  application.observer!.next(misfit())
  application.observer!.next(misfit())
  expect(session.snapshot.connection).toBe('recovering')
  await nextTask()
  expect(session.snapshot.connection).toBe('live')
  expect(application.load).toHaveBeenCalledTimes(2)
  expect(application.closeSubscription).toHaveBeenCalledOnce()
})

test('asks after a run of which it hears nothing, ever more rarely', async () => {
  const { session, application, time } = openSession()
  await session.start()
  application.load.mockClear()
  const expectQuestionAfter = async (delay: number) => {
    time.pass(delay - 1)
    await nextTask()
    expect(application.load).not.toHaveBeenCalled()
    time.pass(1)
    await nextTask()
    expect(application.load).toHaveBeenCalledOnce()
    application.load.mockClear()
  }
  application.tell({ runs: [aRun('run')] })
  for (const delay of [1200, 2400, 4800, 9600, 10_000, 10_000]) await expectQuestionAfter(delay)
  application.tell({ runs: [aRun('run', { updatedAt: 2 })] })
  await expectQuestionAfter(1200)
  application.tell({ runs: [ended] })
  expect(time.pending).toBe(0)
})

test('a stopped run is stopped, whether or not the conversation can be read afterwards', async () => {
  const { session, application } = openSession()
  await session.start()
  application.load.mockRejectedValueOnce(unreachable())
  const stop = aFactory().stopRun({ ...target, runId: 'run' })
  expect(await session.execute(stop)).toEqual(ackOf(stop))
  expect(application.load).toHaveBeenCalledTimes(2)
  expect(session.snapshot.connection).toBe('offline')
})

test('finds older history again after its owner has read the conversation anew', async () => {
  const { session, application } = openSession()
  const whole = application.loaded()
  const older = { ...whole, hasMore: true, olderCursor: 'next' }
  application.load.mockResolvedValueOnce({ ...whole, hasMore: true, olderCursor: 'first' })
  await session.start()
  application.load
    .mockRejectedValueOnce(new ConversationApplicationError('invalid_input', 'Stale', { retryable: true }))
    .mockResolvedValueOnce({ ...whole, hasMore: true, olderCursor: 'second' })
    .mockResolvedValueOnce(older)
  await session.loadOlder()
  const asked = application.load.mock.calls.map(([{ direction, pageCursor }]) => [direction, pageCursor])
  expect(asked).toEqual([
    ['initial', undefined],
    ['older', 'first'],
    ['initial', undefined],
    ['older', 'second'],
  ])

  application.load.mockResolvedValueOnce(whole)
  await session.loadOlder()
  expect(session.snapshot).toMatchObject({ hasOlder: false, loadingOlder: false })
  // Now only the newest messages are there.
  application.load.mockResolvedValueOnce(older)
  application.tell({ runs: [ended], items: [answer] }, 'transient')
  await nextTask()
  expect(session.snapshot.hasOlder).toBe(true)
})

test('a start ends an older load that hangs', async () => {
  const { session, application } = openSession()
  application.load.mockResolvedValueOnce(application.loaded({ hasMore: true, olderCursor: 'first' }))
  await session.start()
  application.load.mockReturnValueOnce(new Promise(() => {}))
  void session.loadOlder()
  expect(session.snapshot.loadingOlder).toBe(true)
  await session.restart()
  expect(session.snapshot.loadingOlder).toBe(false)
})

test('older history that arrives after a new start belongs to the old one', async () => {
  const { session, application } = openSession()
  application.load.mockResolvedValueOnce(application.loaded({ hasMore: true, olderCursor: 'first' }))
  await session.start()
  const older = Promise.withResolvers<ReturnType<ScriptedApplication['loaded']>>()
  application.load.mockReturnValueOnce(older.promise)
  const loading = session.loadOlder()
  await session.restart()
  older.resolve(application.loaded({ hasMore: true, olderCursor: 'second' }))
  await loading
  expect(session.snapshot.hasOlder).toBe(false)
})

test('takes a newer conversation from others, and forgets the message that was taken back', async () => {
  const scene = openSession()
  const { session, application, store } = scene
  await session.execute(aFactory().sendMessage(aTurn()))
  const before = application.snapshot
  application.tell({ items: [answer], runs: [aRun('run')] })
  expect(await session.replaceAuthoritativeSnapshot(before, { runId: 'run' })).toBe(false)
  expect(shown(scene)).toEqual(['Hi: completed'])
  expect(store.values.size).toBe(0)
  application.tell({})
  expect(await session.replaceAuthoritativeSnapshot(application.snapshot)).toBe(true)
  expect(shown(scene)).toEqual([])
})

test('stays closed, whatever was under way', async () => {
  const { session, application, store, time } = openSession()
  await session.start()
  application.tell({ runs: [aRun('run')] })
  const saved = Promise.withResolvers<void>()
  store.save.mockImplementationOnce(async (id, value) => {
    store.values.set(id, value)
    await saved.promise
  })
  const sending = session.execute(aFactory().sendMessage(aTurn()))
  await nextTask()
  session.close()
  saved.resolve()
  await expect(sending).rejects.toMatchObject({ code: 'cancelled' })
  expect(application.execute).not.toHaveBeenCalled()
  expect(application.load).toHaveBeenCalledOnce()
  expect(time.pending).toBe(0)
  expect(session.snapshot).toMatchObject({ connection: 'idle', conversation: { id: CONVERSATION } })

  application.hold({})
  await session.start()
  expect(session.snapshot.chatEntries).toMatchObject([{ text: 'Hello', status: 'failed' }])
})

test('what a closed conversation was waiting for is let go, and nothing is sent from it', async () => {
  const { session, application } = openSession()
  const subscribed = Promise.withResolvers<{ close(): void }>()
  application.subscribe.mockReturnValueOnce(subscribed.promise)
  const sending = session.execute(aFactory().sendMessage(aTurn()))
  await vi.waitFor(() => expect(application.subscribe).toHaveBeenCalled())
  session.close()
  subscribed.resolve({ close: application.closeSubscription })
  await expect(sending).rejects.toMatchObject({ code: 'cancelled' })
  expect(application.closeSubscription).toHaveBeenCalledOnce()
  expect(application.execute).not.toHaveBeenCalled()
})
