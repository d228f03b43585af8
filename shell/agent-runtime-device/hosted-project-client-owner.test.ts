/*
 * Drives HostedProjectClientOwner against a played device in faked time, so that silence and
 * timeouts come about by advancing the clock. `playDevice` hands out the owner, the mocked runtime
 * calls and the streams in the order in which the owner began to read them. State reaches the
 * owner in two ways, by `tell` on a stream and with the reply to an execute call, and the tests
 * check how both change or end a client. Calls that are meant to fail are told apart by the code
 * of their failure.
 */
import { EventEmitter, on } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HostedProjectClientOwner, type HostedProjectClientOptions } from './hosted-project-client-owner.ts'

/**
 * Pads the number to twelve digits, so `id(3)` ends in `000000000003` and the whole passes the
 * owner's check for canonical UUIDs.
 */
const id = (number: number) => `00000000-0000-4000-8000-${`${number}`.padStart(12, '0')}`
const CLIENT = id(1)
const PROJECT = id(2)
/**
 * In the device's form, where `consentId` is wrapped in an object; pages get the bare text.
 * Placement 1 and phase 2 lie within the values that the owner accepts.
 */
const replica = { projectHandle: PROJECT, consentId: { value: id(3) }, placement: 1, availableRevision: 0n, phase: 2 }
/**
 * A state that passes all checks unless `changes` spoils it: these are spread last and replace
 * whole members.
 */
const state = (revision: bigint, changes: object = {}) => ({
  clientHandle: CLIENT,
  current: true,
  revision,
  currentProjectHandles: [PROJECT],
  replicas: [replica],
  ...changes,
})

// The owner compares `performance.now()` values and sets a timer for opening, so the clock has to
// be faked before a client opens.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** The device's end: tests tell its states, and answer its calls. */
function playDevice() {
  const streams: { tell(state: object): void; signal: AbortSignal }[] = []
  const execute = vi.fn(async (..._call: unknown[]): Promise<object> => reply({}))
  const receive = vi.fn(async (): Promise<object> => ({ record: Uint8Array.of(1, 2), moreRecords: [Uint8Array.of(3)] }))
  const reveal = vi.fn(async () => {})
  const owner = new HostedProjectClientOwner({
    runtimeClient: () => ({ hostedProjectExecute: execute, hostedProjectReceive: receive }) as never,
    controlPlane: {
      async *openHostedProjectClient({ signal }: { signal: AbortSignal }) {
        // `on` queues events until the loop takes them, and throws once the signal aborts. That is
        // how the end of a client stops its stream here.
        const device = new EventEmitter()
        streams.push({ tell: (told) => device.emit('state', told), signal })
        for await (const [told] of on(device, 'state', { signal })) yield told
      },
    } as unknown as HostedProjectClientOptions['controlPlane'],
    revealWorkspaceDirectory: reveal,
  })

  async function open(page: number) {
    // Not awaited yet, since `open` settles only with the first state. The stream is there
    // already, because the owner starts reading it before its first wait.
    const opening = owner.open(page)
    streams.at(-1)!.tell(state(5n))
    return (await opening).connectionHandle
  }
  return { owner, streams, execute, receive, reveal, open }
}

/**
 * Unless told otherwise, an answer carries revision 5, the same that `open` tells, so it leaves
 * the held state as it is.
 */
const reply = (members: object, told: object = state(5n)) => ({
  state: told,
  handle: '',
  consentResult: { case: undefined },
  ...members,
})
const unavailable = { code: 'HOSTED_CLIENT_UNAVAILABLE' }

test('a page sees what is newest, and never the name that the device gives its client', async () => {
  const { owner, streams, execute, open } = playDevice()
  const handle = await open(1)
  const view = {
    connectionHandle: handle,
    current: true,
    revision: 5n,
    currentProjectHandles: [PROJECT],
    replicas: [{ ...replica, consentId: id(3) }],
  }
  expect(await owner.status(1, handle)).toEqual(view)
  // Revision 4 is older than the held 5, so its empty lists must not show. Advancing by 0 ms lets
  // the owner's loop take the event first.
  streams[0]!.tell(state(4n, { currentProjectHandles: [], replicas: [] }))
  await vi.advanceTimersByTimeAsync(0)
  expect(await owner.status(1, handle)).toEqual(view)

  // The reply itself brings revision 6, and `status` shows it without any word from the stream.
  // `consentResult` has no case, so the page gets the handle alone.
  execute.mockResolvedValueOnce(reply({ handle: id(9) }, state(6n, { replicas: [] })))
  const action = { case: 'openProject', value: {} }
  expect(await owner.execute(1, handle, { action })).toEqual({ handle: id(9) })
  expect(execute).toHaveBeenCalledWith({ clientHandle: CLIENT, action }, { deadlineMs: 35_000 })
  expect(await owner.status(1, handle)).toEqual({ ...view, revision: 6n, replicas: [] })

  const choosing = { case: 'deviceResource', value: { operation: { case: 'prepare', value: {} } } }
  await owner.execute(1, handle, { action: choosing })
  expect(execute).toHaveBeenLastCalledWith(expect.anything(), { deadlineMs: 95_000 })
})

test('four pages have a client each', async () => {
  const { owner, open } = playDevice()
  const [first] = await Promise.all([1, 2, 3, 4].map(open))
  await expect(owner.open(1)).rejects.toMatchObject({ code: 'HOSTED_CLIENT_ALREADY_OPEN' })
  await expect(owner.open(5)).rejects.toMatchObject({ code: 'HOSTED_CLIENT_CAPACITY' })
  await expect(owner.open('1')).rejects.toMatchObject({ code: 'INVALID_RENDERER_ID' })
  // A wrong handle given to `close` does nothing, whereas in `status` or `execute` it would end
  // the client.
  await owner.close(1, id(7))
  expect(await owner.status(1, first)).toBeTruthy()
  await owner.close(1, first)
  // Page 5 was refused while four clients were held; closing page 1 made room.
  await open(5)
  await owner.closeAll()
  await expect(owner.status(2, first)).rejects.toMatchObject(unavailable)
})

test('a client ends when the device falls silent, when its page names another one, and when it never starts', async () => {
  const { owner, streams, open } = playDevice()
  const silent = await open(1)
  // At 3999 ms the last state still counts as fresh; at 4000 ms it does not, as the age must be
  // below the limit. The call that finds this out also aborts the stream.
  await vi.advanceTimersByTimeAsync(3999)
  expect(await owner.status(1, silent)).toBeTruthy()
  await vi.advanceTimersByTimeAsync(1)
  await expect(owner.status(1, silent)).rejects.toMatchObject(unavailable)
  expect(streams[0]!.signal.aborted).toBe(true)

  const lost = await open(1)
  // The old handle ends the client now open for the page, so the next call fails although it names
  // the right one.
  await expect(owner.status(1, silent)).rejects.toMatchObject(unavailable)
  await expect(owner.status(1, lost)).rejects.toMatchObject(unavailable)

  // The expectation is attached before the clock moves, so the rejection finds a handler. No state
  // is told, and after the timeout the page can open again.
  const opening = expect(owner.open(1)).rejects.toMatchObject({ code: 'HOSTED_CLIENT_OPEN_TIMEOUT' })
  await vi.advanceTimersByTimeAsync(30_000)
  await opening
  await open(1)
})

// The first two states are well formed but end the use of the client; the others break a rule of
// the state itself, hence the different codes.
test.each([
  ['is of no use any more', { current: false }, unavailable.code],
  ['became another client', { clientHandle: id(8) }, unavailable.code],
  ['has no revision', { revision: 0n }, 'INVALID_HOSTED_CLIENT_STATE'],
  ['names a project twice', { currentProjectHandles: [PROJECT, PROJECT] }, 'INVALID_HOSTED_CLIENT_STATE'],
  ['keeps a copy of no project of its own', { currentProjectHandles: [] }, 'INVALID_HOSTED_CLIENT_STATE'],
  ['keeps a copy twice', { replicas: [replica, replica] }, 'INVALID_HOSTED_CLIENT_STATE'],
])('a client that %s answers nothing', async (_, changes, code) => {
  const { owner, streams, execute, open } = playDevice()
  const handle = await open(1)
  const content = Uint8Array.of(1, 2, 3)
  const workspaceEditResult = { result: { case: 'chunk', value: { content } } }
  execute.mockResolvedValueOnce(reply({ workspaceEditResult }, state(6n, changes)))
  await expect(owner.execute(1, handle, { action: { case: 'workspaceEdit' } })).rejects.toMatchObject({ code })
  // Bytes of a chunk that the page may not have are overwritten with zeros in place, in the very
  // array that came with the reply.
  expect(content).toEqual(new Uint8Array(3))

  // The bad reply only failed that call. The same state on the stream makes the owner stop
  // following, and this ends the client.
  streams[0]!.tell(state(6n, changes))
  await vi.advanceTimersByTimeAsync(0)
  await expect(owner.status(1, handle)).rejects.toMatchObject(unavailable)
})

test('an answer that comes late is wiped, and leaves the client alone that the page has opened since', async () => {
  const { owner, receive, open } = playDevice()
  const handle = await open(1)
  expect(await owner.receive(1, handle, id(4))).toEqual({ records: [Uint8Array.of(1, 2), Uint8Array.of(3)] })
  const late = Promise.withResolvers<object>()
  receive.mockReturnValueOnce(late.promise)
  const receiving = expect(owner.receive(1, handle, id(4))).rejects.toMatchObject(unavailable)
  // Closing without a handle while `receive` still waits, then opening anew, leaves the answer
  // with a client that no longer holds the page's place.
  await owner.close(1)
  const next = await open(1)
  const record = Uint8Array.of(7)
  late.resolve({ record, moreRecords: [] })
  await receiving
  expect(record).toEqual(Uint8Array.of(0))
  expect(await owner.status(1, next)).toBeTruthy()
})

test('only a folder that the device names is shown', async () => {
  const { owner, execute, reveal, open } = playDevice()
  const handle = await open(1)
  const refused = { code: 'HOSTED_EDITOR_UNAVAILABLE' }
  // Queues one location answer, then asks for edit `id(6)`; giving another `editId` makes the
  // device answer for an edit that was not asked for.
  const locate = (directory: string, editId = id(6)) => {
    const workspaceEditResult = { result: { case: 'location', value: { editId: { value: editId }, directory } } }
    execute.mockResolvedValueOnce(reply({ workspaceEditResult }))
    return owner.revealWorkspaceEdit(1, handle, PROJECT, id(5), id(6))
  }
  await expect(locate('edits/1')).rejects.toMatchObject(refused)
  await expect(locate('/edits/1\0')).rejects.toMatchObject(refused)
  await expect(locate('/edits/1', id(7))).rejects.toMatchObject(refused)
  // `id(8)` is not among the client's projects, so this is refused before the device is asked, and
  // no answer is queued for it. None of the refusals ends the client, so the same handle works
  // below.
  await expect(owner.revealWorkspaceEdit(1, handle, id(8), id(5), id(6))).rejects.toMatchObject(refused)
  expect(reveal).not.toHaveBeenCalled()
  await locate('/edits/1')
  expect(reveal).toHaveBeenCalledWith(1, '/edits/1')
})
