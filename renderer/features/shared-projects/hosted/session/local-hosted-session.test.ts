/*
 * Runs LocalHostedSession with its real ports, lanes and view reader against a shell played in
 * memory. playShell answers like the device, createSession joins it to a login and a home that
 * tests can change midway, and TestConnection stands for the connection to that home. Time is
 * faked, so polling and ageing happen only when a test moves the clock.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { HostedProjectExecuteResponseSchema } from '@quillstead/agent-protocol/local_hosted_client'
import { bytesToBase64Url } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { id, SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { HostedProjectReference } from '../cloud/project-reference.ts'
import { readClientView } from './hosted-client-view.ts'
import type { HostedAction, LocalHostedBridge } from './local-hosted-bridge.ts'
import type { LocalHostedProjectPort } from './local-hosted-project-port.ts'
import { type HomeConnection, LocalHostedSession } from './local-hosted-session.ts'

const CLIENT = id(70).value
const scopeOf = (project: number) => ({ ...SAMPLE_SCOPE, projectId: id(project) })
/**
 * The binding encodes the project's scope, so references to different projects carry different
 * bytes.
 */
const reference = (project = 1): HostedProjectReference => ({
  kind: 'hosted',
  projectId: id(project).value,
  canonicalHomeBinding: bytesToBase64Url(sampleBinding({ scope: scopeOf(project) })),
})
type Answer = Exclude<MessageInitShape<typeof HostedProjectExecuteResponseSchema>, { $typeName: string }>

// The session polls by setTimeout and measures the age of its view by performance.now(), so both
// have to follow the test's clock.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** The shell with its device: projects open, and lanes hand back what tests give them. */
function playShell() {
  const projects: string[] = []
  // The revision starts at 1, since zero is refused, and grows with each opened project, so the
  // session takes over the longer list. The list is copied to keep earlier views as they were.
  const view = (changes: object = {}) => ({
    connectionHandle: CLIENT,
    current: true,
    revision: BigInt(projects.length + 1),
    currentProjectHandles: [...projects],
    replicas: [],
    ...changes,
  })
  const execute = vi.fn(async (_client: string, action: HostedAction) => {
    let answer: Answer = {}
    // The first project gets id(80) and the second id(81). From then on the view lists them,
    // without which the session would deny access.
    if (action.case === 'openProject') projects.push((answer = { handle: id(80 + projects.length).value }).handle!)
    if (action.case === 'openLane') answer = { handle: id(90).value }
    return create(HostedProjectExecuteResponseSchema, answer)
  })
  const bridge = {
    open: vi.fn<LocalHostedBridge['open']>(async () => view()),
    status: vi.fn<LocalHostedBridge['status']>(async () => view()),
    execute,
    receive: vi.fn<LocalHostedBridge['receive']>(async () => [Uint8Array.of(7), Uint8Array.of(8)]),
    revealWorkspaceEdit: vi.fn<LocalHostedBridge['revealWorkspaceEdit']>(async () => {}),
    close: vi.fn<LocalHostedBridge['close']>(async () => {}),
  } satisfies LocalHostedBridge
  const actions = () => execute.mock.calls.map(([, action]) => action.case)
  return { bridge, view, actions }
}

class TestConnection implements HomeConnection {
  readonly port: LocalHostedProjectPort
  readonly binding: Uint8Array
  /**
   * A test that resolves this by itself plays a connection that ends unasked; close() resolves it
   * too, after closing the port.
   */
  readonly ended = Promise.withResolvers<void>()
  readonly stopped = this.ended.promise
  readonly close = vi.fn((_reason: unknown) => {
    this.port.close()
    this.ended.resolve()
  })

  constructor(port: LocalHostedProjectPort, binding: Uint8Array) {
    this.port = port
    this.binding = binding
  }
}

function createSession() {
  const shell = playShell()
  const login = { current: 'login-1' as string | undefined }
  const home = { binding: undefined as Uint8Array | undefined }
  const opened: TestConnection[] = []
  const session = new LocalHostedSession<TestConnection>({
    bridge: shell.bridge,
    loadCodec: async () => hostedProjectCodec,
    currentLogin: () => login.current,
    async connect(port) {
      // The nth connection answers with the binding of project n, so a test has to open
      // reference(1) before reference(2) unless it sets a binding itself.
      const binding = home.binding ?? sampleBinding({ scope: scopeOf(opened.length + 1) })
      opened.push(new TestConnection(port, binding))
      return opened.at(-1)!
    },
  })
  return { ...shell, session, login, home, opened }
}

test('records go to the home and back, whole and one after the other', async () => {
  const { session, bridge, actions } = createSession()
  const { port: connection, release } = await session.acquire(reference())
  const lane = await connection.port.openRelayLane('ledger')
  expect(bridge.execute).toHaveBeenLastCalledWith(CLIENT, {
    case: 'openLane',
    value: { projectHandle: id(80).value, purpose: 2 },
  })

  // The empty answer makes the lane ask again. The second answer brings 7 and 8 together, so the
  // later read takes 8 from what is left, and two calls are enough.
  bridge.receive.mockResolvedValueOnce([])
  const reading = lane.receiveRecord()
  await expect(lane.receiveRecord()).rejects.toThrow('项目通道已有读取者')
  expect([await reading, await lane.receiveRecord()]).toEqual([Uint8Array.of(7), Uint8Array.of(8)])
  expect(bridge.receive).toHaveBeenCalledTimes(2)

  const blocked = Promise.withResolvers<never>()
  // The first send never finishes, so the lane fills up: 32 of the 33 records are taken and the
  // last is turned down with false. A record of the wrong size throws instead.
  bridge.execute.mockReturnValueOnce(blocked.promise)
  const offered = Array.from({ length: 33 }, () => lane.trySendRecord(Uint8Array.of(1)))
  expect(offered.filter(Boolean)).toHaveLength(32)
  expect(offered.at(-1)).toBe(false)
  expect(() => lane.trySendRecord(new Uint8Array(65_537))).toThrow('项目数据帧大小无效')

  // This was the only lease, so the connection closes, and its port closes the lane before the
  // project. The session itself stays open for others.
  release()
  expect(actions().slice(-2)).toEqual(['closeLane', 'closeProject'])
  expect(() => lane.trySendRecord(Uint8Array.of(1))).toThrow('项目通道已关闭')
  expect(connection.port.isAuthorityReady()).toBe(false)
  expect(session.isClosed).toBe(false)
})

test('a record that is too large closes its lane, and is wiped', async () => {
  const { session, bridge } = createSession()
  const lane = await (await session.acquire(reference())).port.port.openRelayLane('content')
  // Filled with ones, so that the wiping shows in the same buffer afterwards.
  const record = new Uint8Array(65_537).fill(1)
  bridge.receive.mockResolvedValueOnce([record])
  await expect(lane.receiveRecord()).rejects.toThrow('项目数据帧大小无效')
  expect(record.some(Boolean)).toBe(false)
  await expect(lane.receiveRecord()).rejects.toThrow('项目通道已关闭')
})

test('nothing of one login reaches the next', async () => {
  const { session, login, bridge, opened } = createSession()
  const { port: connection } = await session.acquire(reference())
  const lane = await connection.port.openRelayLane('control')
  const record = Uint8Array.of(7)
  const arriving = Promise.withResolvers<Uint8Array[]>()
  bridge.receive.mockReturnValueOnce(arriving.promise)
  // The expectation is attached before the login changes, so the rejection is handled as soon as
  // it comes.
  const reading = expect(lane.receiveRecord()).rejects.toThrow('登录状态已改变')
  // The login changes while the records are under way. They arrive for a login that is gone, so
  // the session overwrites them with zeros and closes.
  login.current = 'login-2'
  arriving.resolve([record])
  await reading
  expect(record).toEqual(Uint8Array.of(0))
  await expect(session.acquire(reference())).rejects.toThrow('登录状态已改变')
  // Several checks fail after the change, yet the connection and the client are closed once,
  // because close() returns early on a closed session.
  expect(opened[0]!.close).toHaveBeenCalledExactlyOnceWith(new Error('登录会话已结束'))
  expect(bridge.close).toHaveBeenCalledExactlyOnceWith(CLIENT)
})

test('the session ends with its client, and with any connection that ends by itself', async () => {
  const first = createSession()
  await Promise.all([first.session.acquire(reference(1)), first.session.acquire(reference(2))])
  // Ends the first connection without close(), which the session takes as the end of its client
  // and so closes the second one too.
  first.opened[0]!.ended.resolve()
  await vi.waitFor(() => expect(first.opened[1]!.close).toHaveBeenCalledWith(new Error('登录会话已结束')))

  const second = createSession()
  await second.session.acquire(reference())
  // The first poll, at 1000 ms, succeeds. The one at 2000 ms fails, and a single failure is enough
  // to end the session.
  await vi.advanceTimersByTimeAsync(1000)
  expect(second.session.isClosed).toBe(false)
  second.bridge.status.mockRejectedValueOnce(new Error('HOSTED_CLIENT_UNAVAILABLE'))
  await vi.advanceTimersByTimeAsync(1000)
  expect(second.session.isClosed).toBe(true)
})

test('a client that nobody has heard of for four seconds lets nobody in', async () => {
  const { session, bridge, opened } = createSession()
  await session.acquire(reference())
  // The poll at 1000 ms hangs and no other follows, so the view's age counts from the moment of
  // opening. At 3999 ms it is still fresh; at 4000 it isn't, as the age has to stay below the
  // limit.
  bridge.status.mockReturnValue(Promise.withResolvers<never>().promise)
  await vi.advanceTimersByTimeAsync(3999)
  expect(opened[0]!.port.isAuthorityReady()).toBe(true)
  await vi.advanceTimersByTimeAsync(1)
  expect(opened[0]!.port.isAuthorityReady()).toBe(false)
  await expect(opened[0]!.port.openRelayLane('control')).rejects.toThrow('项目权限或连接已失效')
})

test('a home that is bound otherwise is refused, and the other projects stay', async () => {
  const { session, home, actions } = createSession()
  const other = await session.acquire(reference(1))
  // These bytes differ from the ones in the reference, so the session closes the new connection
  // and its port.
  home.binding = sampleBinding({ contextRevision: 2n })
  await expect(session.acquire(reference(2))).rejects.toThrow('项目共享范围已改变')
  expect(actions().at(-1)).toBe('closeProject')
  home.binding = undefined
  // Getting the same connection back shows that the refusal left the first project alone.
  expect((await session.acquire(reference(1))).port).toBe(other.port)
})

test('access to the activity of projects comes in their order, or not at all', async () => {
  const { session, bridge } = createSession()
  const access = (...projects: number[]) => {
    // The proof holds the project's number, which makes the order of the answer visible.
    const entries = projects.map((project) => ({ scope: scopeOf(project), accessProof: Uint8Array.of(project) }))
    const answer = { homeActivityAccess: { projects: entries } }
    // Opening the client doesn't go through `execute`, so this answer is kept for the request for
    // access.
    bridge.execute.mockResolvedValueOnce(create(HostedProjectExecuteResponseSchema, answer))
    return session.homeActivityAccess([reference(1), reference(2)])
  }
  expect((await access(1, 2)).map(({ accessProof }) => accessProof[0])).toEqual([1, 2])
  // Swapped entries fail on their scopes, and a missing one fails on the count. No part of such an
  // answer is used.
  await expect(access(2, 1)).rejects.toThrow('Missing Home activity access response')
  await expect(access(1)).rejects.toThrow('Missing Home activity access response')
})

test('a client that the page can’t use is closed at once', async () => {
  const { session, bridge, view } = createSession()
  // The view is refused before the session adopts it, so the handle to close has to come from the
  // raw answer.
  bridge.open.mockResolvedValueOnce(view({ current: false }))
  await expect(session.localDeviceResources()).rejects.toThrow('项目连接已失效')
  expect(bridge.close).toHaveBeenCalledWith(CLIENT)
  expect(session.isClosed).toBe(true)
})

/**
 * Valid in itself once the view lists id(80), so a row fails by the view around it, by repetition
 * or by the field it changes.
 */
const copy = { projectHandle: id(80).value, consentId: id(1).value, placement: 1, availableRevision: 0n, phase: 1 }

// A new shell has no open projects, so rows that need id(80) on the list put it there. Seventeen
// handles are one more than the 16 allowed.
test.each([
  ['without a revision', { revision: 0n }],
  ['with too many projects', { currentProjectHandles: Array(17).fill(id(80).value) }],
  ['with an unknown form of handle', { currentProjectHandles: ['a'] }],
  ['with a copy of no project', { replicas: [copy] }],
  ['with a copy twice', { currentProjectHandles: [id(80).value], replicas: [copy, copy] }],
  ['with a copy in an unknown state', { currentProjectHandles: [id(80).value], replicas: [{ ...copy, phase: 4 }] }],
  ['without copies', { replicas: undefined }],
])('a view %s is refused', (_, changes) => {
  expect(() => readClientView(playShell().view(changes))).toThrow()
})
