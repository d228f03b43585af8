/*
 * Checks the layers between the remote connection page and the outside: the sign-in guard around
 * HTTP, the functions that question the device, and the runtime that joins channel records with
 * what the device says. The guard is tried with the app's auth store and a fake HTTP client. The
 * other tests build the device functions over a scripted client and, from `openRuntime` on, put
 * the control client and the channel runtime between a fixed HTTP answer and the page runtime, so
 * that a mistake in decoding or mapping shows here too.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { createChannelControlClient } from '../records/channel-control-client.ts'
import { account, catalog, placement, provider } from '../records/channel-records.fixture.ts'
import { createAgentRuntimeChannelRuntime } from '../runtime/channel-runtime.ts'
import { type ChannelDevice, createChannelDeviceFunctions, listActiveDeviceConversations } from './device-functions.ts'
import { createRemoteConnectionRuntime } from './page-runtime.ts'
import { useSignInGuard } from './sign-in-guard.ts'

const ENDED = 'Remote connection session has ended'

// The guard reads the sign-in from the auth store, so each test needs a new one. Storage is
// emptied first, so that a store that looks there finds nothing of the test before.
beforeEach(() => {
  localStorage.clear()
  setActivePinia(createPinia())
})

/**
 * `session` can be set apart from `id`, so that the same user can sign in a second time under
 * another session.
 */
function signIn(id: string, session = 'session') {
  useAuthStore().setAuth('token', { id, email: `${id}@mail.test`, has_password: true }, 'refresh', session)
}

/**
 * The effect scope takes the place of a component: `useSignInGuard` registers a watcher and a
 * dispose hook, and `scope.stop()` sets off what leaving the page would.
 */
function openGuard() {
  const http = { get: vi.fn(async (_path: string, _options?: { signal?: AbortSignal }) => 'answer'), post: vi.fn() }
  const scope = effectScope()
  return { http, scope, guard: scope.run(() => useSignInGuard(http as never))! }
}

// Three cases change the auth store, the last leaves it alone and stops the scope. Signing in anew
// keeps the user's id and changes the session only, so a guard that compared ids alone would fail
// here.
test.for<[string, (scope: { stop(): void }) => void]>([
  ['the user signs out', () => useAuthStore().clearAuth()],
  ['somebody else signs in', () => signIn('ann')],
  ['the user signs in anew', () => signIn('mara', 'another session')],
  ['the page is left', (scope) => scope.stop()],
])('when %s, requests end at once and no other goes out', async ([, end]) => {
  signIn('mara')
  const { http, scope, guard } = openGuard()
  expect(await guard.transport.get('/a')).toBe('answer')
  // Held back by hand, so that the end falls between the sending of `/b` and its answer.
  const answer = Promise.withResolvers<string>()
  http.get.mockReturnValueOnce(answer.promise)
  const pending = guard.transport.get('/b')
  end(scope)
  // Nothing is awaited since `end`, so this holds only because the guard's watcher runs
  // synchronously.
  expect(guard.owner.cancelled).toBe(true)
  expect(http.get.mock.lastCall![1]!.signal!.aborted).toBe(true)
  // The fake client ignores the abort and answers well, so the rejection below must come from the
  // check that `during` makes after the work.
  answer.resolve('too late')
  await expect(pending).rejects.toThrow(ENDED)
  // The first sign-in is back, and user and session match again. The guard still refuses, because
  // a cancelled owner stays cancelled; the two calls counted below are `/a` and `/b`.
  signIn('mara')
  await expect(guard.transport.get('/c')).rejects.toThrow(ENDED)
  expect(http.get).toHaveBeenCalledTimes(2)
})

test('without a sign-in the page ends with its first request', async () => {
  const { http, guard } = openGuard()
  await expect(guard.transport.get('/a')).rejects.toThrow(ENDED)
  // Nobody was signed in from the start, so the watcher has no change to see. It is the check
  // before the first request that closes the guard, and `http.get` isn't reached.
  expect([guard.owner.cancelled, http.get.mock.calls]).toEqual([true, []])
})

/**
 * `ready` also decides whether the device has an id; whatever else is passed becomes the reported
 * process. `during` simply runs the work, so no sign-in is needed.
 */
function deviceThat({ ready = true, ...process }: { ready?: boolean; [name: string]: unknown } = {}) {
  const client = {
    status: async () => ({ ready, process }),
    requireProductVertical: async () => ({ identity: ready ? { deviceId: 'device-1' } : null }),
    listConversations: vi.fn(),
    getConversation: vi.fn(),
  }
  const device = { client, runtime: { ensureControlPlaneReadyForRead: vi.fn() } } as unknown as ChannelDevice
  return { client, device: createChannelDeviceFunctions(device, { during: (work) => work() }) }
}

// A reported state doesn't count while the configuration is expressly not applied: `ready` comes
// out as `starting`. Once it is applied, `connector_failed` is passed on as it is.
test.for([
  [{ ready: false }, 'unavailable'],
  [{ channelConfigurationApplied: false, channelRuntimeState: 'ready' }, 'starting'],
  [{ channelConfigurationApplied: true, channelRuntimeState: 'connector_failed' }, 'connector_failed'],
  [{}, 'unknown'],
] as const)('a device that says %o counts as %s', async ([says, state]) => {
  expect(await deviceThat(says).device.readChannelRuntimeState()).toBe(state)
})

test('all conversations are listed page by page, and a list that goes in circles fails', async () => {
  const { client, device } = deviceThat()
  const all = Array.from({ length: 250 }, (_, index) => ({ conversation_id: `${index}`, title: '', updated_at: '1' }))
  // Ids equal positions, so the cursor `99` leads to start 100. The 250 entries come as 100, 100
  // and 50; at start 200 no cursor is added, which ends the listing after three calls.
  client.listConversations.mockImplementation(async ({ after }: { after?: { conversation_id: string } }) => {
    const start = after ? Number(after.conversation_id) + 1 : 0
    const conversations = all.slice(start, start + 100)
    return { conversations, ...(start + 100 < all.length && { next_cursor: conversations.at(-1) }) }
  })
  const listed = await listActiveDeviceConversations(device)
  expect(listed.map(({ conversationId }) => conversationId)).toEqual(all.map((one) => one.conversation_id))
  expect(client.listConversations).toHaveBeenCalledTimes(3)
  // The same cursor comes back with each page. A listing that merely followed it would go on
  // without end.
  client.listConversations.mockResolvedValue({ conversations: [], next_cursor: all[0] })
  await expect(listActiveDeviceConversations(device)).rejects.toThrow('did not advance')
})

/**
 * Any GET is answered with the one catalog, whatever its path. `post` has no answer until a test
 * gives it one.
 */
function openRuntime(records: Parameters<typeof catalog>[0], device = deviceThat().device) {
  const http = { get: async () => ({ status: 200, data: catalog(records) }), post: vi.fn() }
  const channels = createAgentRuntimeChannelRuntime({
    control: createChannelControlClient(http),
    createBinding: vi.fn(),
  })
  return { http, runtime: createRemoteConnectionRuntime(channels, device, async () => () => {}) }
}

test('accounts say whether this device serves them, and only those have its troubles', async () => {
  // The second account is placed on the device `other`, the third has neither a placement nor a
  // bound credential. `deviceThat` calls itself `device-1`, which is where the fixture's own
  // placement is.
  const placements = [placement(), placement({ account_id: '2', desired_home: { kind: 'device', device_id: 'other' } })]
  const accounts = [account(), account({ id: '2' }), account({ id: '3', status: 'pending', credential_bound: false })]
  const look = async (device = deviceThat({ channelRuntimeState: 'stopped' }).device) => {
    const found = await openRuntime({ accounts, placements }, device).runtime.loadAccounts('feishu')
    return found.map((item) => [item.placement?.isCurrentRuntime, item.runtimeIssue, item.canResume])
  }
  expect(await look()).toEqual([
    [true, 'stopped', true],
    [false, undefined, true],
    [undefined, undefined, false],
  ])
  // As long as nobody knows which device this is, nothing is claimed.
  const unknown = [undefined, undefined, true]
  // `canResume` is the same as above, since it follows from the credential and not from the
  // device.
  expect(await look(deviceThat({ ready: false }).device)).toEqual([unknown, unknown, [undefined, undefined, false]])
})

test('the form speaks the user’s language, and begins with what can’t be left open', async () => {
  await setInterfaceLocale('zh-CN')
  const fields = provider().configuration_fields.slice(0, 3)
  // A key the texts don't know, to show that such a field keeps a label, and of a kind that can
  // begin with `false`.
  const silent = { ...fields[1]!, key: 'silent', kind: 'boolean' } as const
  const providers = [provider({ configuration_fields: [...fields, silent] })]
  const schema = await openRuntime({ providers }).runtime.loadSchema('feishu')
  // App ID and App Secret are missing here on purpose: nothing can be chosen for them, so they
  // have no first value.
  expect(schema.value).toEqual({ domain: 'Feishu', silent: false })
  expect(schema.fields.map(({ label }) => label)).toEqual(['服务区域', 'App ID', 'App Secret', 'silent'])
  expect(schema.fields[0]!.options).toContainEqual({ value: 'Feishu', label: '飞书' })
})

test('a new account lives on this device', async () => {
  const { http, runtime } = openRuntime({})
  http.post.mockResolvedValue({ status: 200, data: account() })
  const values = { domain: 'Feishu', app_id: 'cli', app_secret: 'secret' }
  await runtime.setupAccount('feishu', values, { accountId: 'new', idempotencyKey: 'key' })
  // The caller named no device. The runtime asked for the id and added the placement to the body,
  // which is the second argument of `post`.
  expect(http.post.mock.lastCall![1]).toMatchObject({ placement: { kind: 'device', device_id: 'device-1' } })
})
