/*
 * Checks the guarded market of one owner and the connection scheduler against scripted backends.
 * The owner tests build a market whose sign-in can be ended by hand and compare what gets through
 * before and after: calls must fail, callbacks stay silent and subscriptions be dropped. The
 * connection tests record timers instead of waiting and run them by hand, so pauses and command
 * ids can be read off exactly.
 */
import { expect, test, vi } from 'vitest'
import type { PluginIntegrationSnapshot } from '../../plugins/index.ts'
import { scriptExtensionService } from '../service/extension-service.fixture.ts'
import { IntegrationTargetScheduler } from './integration-target-scheduler.ts'
import { createMarketOwner, type SkillMarketBackends } from './market-owner.ts'
import type { IntegrationConnectionsPort } from './market-ports.ts'

const RETIRED = { code: 'MARKET_OWNER_RETIRED', message: 'Skill Market owner has retired' }
const identity = { kind: 'ordinary', accountId: 'mara', loginSessionId: 'monday' }

/**
 * Entries in changes replace whole backends, not single methods, so a test that passes its own
 * client loses notify and confirmDelete. The cast lets the backends stay as incomplete as they
 * are.
 */
function ownedMarket(changes: object = {}) {
  const backends = {
    extensionMarket: scriptExtensionService().client,
    publicMarket: {},
    localMarket: { reload: async () => ({ reloaded: true }) },
    capabilityMarket: { watchMcp: vi.fn() },
    archive: {},
    client: { notify: vi.fn(), confirmDelete: vi.fn() },
    ...changes,
  } as unknown as SkillMarketBackends
  const listeners = new Set<() => void>()
  const signIn = {
    cancelled: false,
    subscribe(listener: () => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  const owner = createMarketOwner(backends, identity, signIn)
  const signOut = () => {
    // The flag is set before the listeners hear of it, so whoever checks it while being told
    // already finds the owner gone.
    signIn.cancelled = true
    for (const listener of listeners) listener()
  }
  return { ...owner, backends, signIn, signOut, listeners }
}

test('nothing that was asked for one account arrives after its end', async () => {
  const { runtime, signOut, backends, owner, listeners } = ownedMarket()
  const { signal } = new AbortController()
  const left = vi.fn()
  owner.subscribe(left)
  expect(await runtime.localMarket.reload()).toEqual({ reloaded: true })

  // Asked while the owner is still there and awaited only after the sign-out, so it is the answer
  // on its way that has to fail.
  const asked = runtime.extensionMarket!.list({ keyword: '', installedOnly: false, offset: 0 }, signal)
  signOut()
  await expect(asked).rejects.toMatchObject(RETIRED)
  await expect(runtime.localMarket.reload()).rejects.toMatchObject(RETIRED)
  expect(() => runtime.extensionMarket!.newCommandId()).toThrow(RETIRED.message)
  runtime.client.notify('success', 'Installed', 'test')
  expect(backends.client.notify).not.toHaveBeenCalled()
  expect(left).toHaveBeenCalledOnce()
  expect(listeners.size).toBe(0)
})

test('a question that was still open does nothing', async () => {
  const { runtime, signIn, backends } = ownedMarket()
  const onConfirm = vi.fn()
  runtime.client.confirmDelete({ title: 'Remove?', description: '', onConfirm })
  // The backend got a wrapped question, so the test answers that one and not the question it
  // passed in.
  const [question] = vi.mocked(backends.client.confirmDelete).mock.calls[0]!
  // Its end is noticed even before anybody tells.
  signIn.cancelled = true
  await expect(question.onConfirm()).rejects.toMatchObject(RETIRED)
  expect(onConfirm).not.toHaveBeenCalled()
})

test('subscriptions end with the owner', async () => {
  const unsubscribe = vi.fn()
  const subscribe = vi.fn(() => unsubscribe)
  const client = { hostedModels: { subscribe } }
  const { runtime, signOut, backends } = ownedMarket({ client })
  const [onSnapshot, onModels] = [vi.fn(), vi.fn()]
  runtime.client.hostedModels!.subscribe(onModels)
  const { signal } = new AbortController()
  await runtime.capabilityMarket.watchMcp({} as never, { signal, onSnapshot, onError: vi.fn() })
  const [, watcher] = vi.mocked(backends.capabilityMarket.watchMcp).mock.calls[0]!
  watcher.onSnapshot({} as never)
  signOut()
  // The backend goes on calling after the end; only the first snapshot may have come through,
  // hence the single call below.
  watcher.onSnapshot({} as never)
  expect(onSnapshot).toHaveBeenCalledOnce()
  expect(watcher.signal.aborted).toBe(true)
  expect(unsubscribe).toHaveBeenCalledOnce()
})

test('what a market lacks its runtime lacks too', () => {
  const { runtime } = ownedMarket()
  // An optional part that is missing leaves no key behind, so callers can tell by its presence
  // what the market offers.
  expect(runtime).not.toHaveProperty('skillLibrary')
  expect(runtime.localMarket).not.toHaveProperty('readFile')
  // A blank session id is refused before the signal is used, which is why any object will do as
  // the third argument.
  expect(() => createMarketOwner(runtime, { ...identity, loginSessionId: ' ' }, runtime as never)).toThrow(
    'Skill Market requires a complete owner identity',
  )
})

function integration() {
  const target = { pluginId: 'notes', connectionId: 'account' }
  const answer = (changes: Partial<PluginIntegrationSnapshot>) =>
    ({ ...target, existingAccounts: [], status: 'not_connected', ...changes }) as PluginIntegrationSnapshot
  let commands = 0
  const port = {
    read: vi.fn<IntegrationConnectionsPort['read']>(async () => answer({})),
    connect: vi.fn<IntegrationConnectionsPort['connect']>(async () => answer({ status: 'enabled' })),
    disable: vi.fn<IntegrationConnectionsPort['disable']>(async () => answer({ status: 'disabled' })),
    newCommandId: () => `command-${++commands}`,
  }
  const timers: { ms: number; callback(): void }[] = []
  const scheduler = {
    now: () => 0,
    schedule(ms: number, callback: () => void) {
      const timer = { ms, callback }
      timers.push(timer)
      return () => void timers.splice(timers.indexOf(timer), 1)
    },
  }
  return { answer, port, timers, connection: new IntegrationTargetScheduler(target, port, scheduler) }
}

test.each([
  [200, 1000],
  [undefined, 3000],
  [600_000, 60_000],
])('a connection that is being made is looked at again after %s ms, within limits', async (retryAfterMs, ms) => {
  const { connection, port, timers, answer } = integration()
  // Only the first read is unfinished. The next one falls back to not_connected, which schedules
  // nothing. Without a value the key is left out, so the default pause applies.
  port.read.mockResolvedValueOnce(answer({ status: 'authorization_required', ...(retryAfterMs && { retryAfterMs }) }))
  await connection.refresh()
  expect(timers).toMatchObject([{ ms }])
  timers[0]!.callback()
  // The timer callback returns before its read is done, so the new status has to be waited for.
  await vi.waitFor(() => expect(connection.state.snapshot?.status).toBe('not_connected'))
  connection.dispose()
})

test('trying again connects nothing twice', async () => {
  const { connection, port } = integration()
  port.connect.mockRejectedValueOnce(new Error('offline'))
  await connection.connect()
  expect(connection.state).toMatchObject({ error: true, busy: false })
  await connection.connect()
  await connection.connect()
  await connection.connect('mara')
  const ids = port.connect.mock.calls.map(([, { clientCommandId }]) => clientCommandId)
  // The first call fails and keeps command-1, the second sends it again and succeeds, which clears
  // it. So the third and fourth each get a new id.
  expect(ids).toEqual(['command-1', 'command-1', 'command-2', 'command-3'])
})

test('an answer for another connection is none', async () => {
  const { connection, port, answer } = integration()
  port.read.mockResolvedValueOnce(answer({ connectionId: 'other' }))
  await connection.refresh()
  expect(connection.state).toEqual({ loading: false, busy: false, error: true })
})
