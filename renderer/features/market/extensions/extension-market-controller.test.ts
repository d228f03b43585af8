/*
 * Drives the whole controller against a scripted service and checks its snapshots and the requests
 * that went out. One helper builds the controller with its service and a mocked native runtime,
 * and another goes on from there to a sign-in that is under way. Timers are faked, so pauses and
 * repeated observations pass only when a test advances them. Where the order matters, a test holds
 * the answers back through the service and acts in between.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { marketScheduler } from '../base/market-scheduler.ts'
import {
  id,
  sampleConnection,
  sampleEntry,
  sampleSkill,
  scriptExtensionService,
} from '../service/extension-service.fixture.ts'
import type { ExtensionAuthorizationFlow } from '../service/extension-connection.ts'
import type { ExtensionCatalogueEntry } from '../service/extension-records.ts'
import { SkillImportStatus } from '../service/protocol.ts'
import { createExtensionMarketController } from './extension-market-controller.ts'

/**
 * What the store says for errors that aren't an ExtensionMarketError and bring no wording of their
 * own.
 */
const GENERAL = '操作未完成，请刷新后重试'
const LIST = 'GET /v1/extensions'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

function market(entries: ExtensionCatalogueEntry[] = []) {
  const service = scriptExtensionService(entries)
  const openUrl = vi.fn(async () => {})
  const native = {
    read: vi.fn(async () => ({ ready: true, enabled: true, toolCount: 1 })),
    install: vi.fn(async () => {}),
    remove: vi.fn(async () => {}),
  }
  const controller = createExtensionMarketController(service.client, marketScheduler, openUrl, native)
  // Compares the whole request, so reading one application doesn't count as asking for the list.
  const count = (request: string) => service.requests.filter((one) => one === request).length
  return { service, controller, openUrl, native, count, state: controller.getSnapshot }
}

/**
 * Numbers start at 1, so the first entry is the one with id(1).
 */
const many = (count: number) => Array.from({ length: count }, (_, index) => sampleEntry(index + 1))
/**
 * The installation is set after the changes, so these can't replace it.
 */
const installedEntry = (changes: Parameters<typeof sampleEntry>[1] = {}) =>
  sampleEntry(1, {
    ...changes,
    installation: { installed: true, revision: 1, runtime_revision: 1, release_id: id(1001) },
  })

test('typing asks once, and other filters ask at once', async () => {
  const { controller, count, state } = market(many(3))
  await controller.refresh()
  await controller.open(state().items[0]!)
  // Each query comes 150 ms after the one before, within the pause of 200 ms, and cancels its
  // timer. So after the third there is still just the first load.
  for (const query of ['a', 'ap', 'application 2']) {
    controller.setFilters({ query })
    await vi.advanceTimersByTimeAsync(150)
  }
  expect(count(LIST)).toBe(1)
  // 150 + 50 ms complete the pause for the last query. Typing has left the open application alone.
  await vi.advanceTimersByTimeAsync(50)
  expect(state()).toMatchObject({ total: 1, loading: false, selected: { id: id(1) } })

  // The third request, after the first load and the search. It needs no pause, and it closes the
  // open application because the list is another one now. The query still holds, and none of its
  // matches is installed.
  controller.setFilters({ installedOnly: true })
  await vi.advanceTimersByTimeAsync(0)
  expect(count(LIST)).toBe(3)
  expect(state()).toMatchObject({ total: 0, selected: undefined })
})

test('pages follow one another, until one brings nothing new', async () => {
  const { controller, service, count, state } = market(many(120))
  await controller.refresh()
  await controller.refresh(true)
  expect(state().items).toHaveLength(100)

  // Offset 100 now falls on entries 51 to 70, which are all loaded. Nothing is added although 120
  // are said to exist, and that is the error.
  service.entries = service.entries.slice(0, 50).concat(service.entries.slice(0, 70))
  await controller.refresh(true)
  expect(state()).toMatchObject({ error: GENERAL, loading: false })
  const asked = count(LIST)
  // The failed page has cleared hasPage, so this returns without a request.
  await controller.refresh(true)
  expect(count(LIST)).toBe(asked)
})

test('a sign-in asks for what was granted before, or what the user has chosen', async () => {
  const { controller, service, state } = market([installedEntry()])
  // With nothing granted, all features are proposed, unless the provider is google.
  const features = ['read', 'write'].map((key) => ({ key, name: key, granted: false }))
  service.connection = sampleConnection({ features })
  await controller.open(service.entries[0]!)
  expect(state().features).toEqual(['read', 'write'])
  controller.setFeature('read', false)
  // The user's choice outlasts a reload, which would otherwise propose both features again.
  await controller.reloadDetail()
  expect(state().features).toEqual(['write'])

  // Opening starts with a close, which forgets the choice. For this provider nothing is proposed
  // then.
  service.connection = sampleConnection({ features, provider: 'google' })
  await controller.open(service.entries[0]!)
  expect(state().features).toEqual([])
})

test('a skill is installed for the account, and then brought to the agent', async () => {
  const { controller, service, state } = market([sampleSkill(1)])
  // The account gets the skill, but the import ends in a conflict, so the agent's copy is missing.
  service.importStatus = SkillImportStatus.CONFLICT
  await controller.open(service.entries[0]!)
  await controller.install()
  expect(state()).toMatchObject({ error: GENERAL, busy: false, needsMaterialization: true })

  service.importStatus = SkillImportStatus.COMPLETED
  await controller.completeInstallation()
  expect(state()).toMatchObject({ error: '', needsMaterialization: false, installedSkill: { available: true } })
})

test('a component leaves the device before the account forgets it', async () => {
  const component = { component_id: 'notes', native_execution_profile: 'cli' } as const
  const { controller, service, native, count, state } = market([
    installedEntry({ release: component, available: false }),
  ])
  const uninstall = `PUT /v1/extensions/${id(1)}/installation`
  await controller.open(service.entries[0]!)
  // Fails once only. The account must not be told while the component is still on the device, so
  // that the entry stays installed and the removal can be tried again.
  native.remove.mockRejectedValueOnce(new Error('busy'))
  // For an installed application this is the way to uninstall it.
  await controller.install()
  expect(state()).toMatchObject({ error: GENERAL, selected: { installation: { installed: true } } })
  expect(count(uninstall)).toBe(0)

  // It can't be installed again, so there is nothing more to show of it.
  await controller.install()
  expect(count(uninstall)).toBe(1)
  // The test never loads the list itself, so a total of 1 shows that uninstalling has refreshed
  // it.
  expect(state()).toMatchObject({ selected: undefined, busy: false, total: 1 })
})

/**
 * Pending counts as signing in, as exchanging would.
 */
const flow: ExtensionAuthorizationFlow = {
  id: id(9),
  status: 'pending',
  error_code: null,
  expires_at: '2030-01-01T00:00:00Z',
  authorization_url: 'https://almgren.test/sign-in',
}
const OBSERVATION = `GET /v1/extensions/authorizations/${id(9)}`

async function signingIn(connection = sampleConnection({ features: [{ key: 'read', name: 'Read', granted: false }] })) {
  const market_ = market([installedEntry()])
  market_.service.connection = connection
  market_.service.flow = flow
  await market_.controller.open(market_.service.entries[0]!)
  await market_.controller.authorize()
  // Lets through what is due at once, the first observation among it, but not the next one 2000 ms
  // later.
  await vi.advanceTimersByTimeAsync(0)
  return market_
}

test('a sign-in happens in the browser, and is followed until it ends', async () => {
  const { openUrl, state, service, count } = await signingIn()
  expect(openUrl).toHaveBeenCalledWith(flow.authorization_url)
  expect(state()).toMatchObject({ authorizing: true, busy: false })
  // One observation came at once, and two more follow at 2000 and 4000 ms.
  await vi.advanceTimersByTimeAsync(4000)
  expect(count(OBSERVATION)).toBe(3)

  // A failed flow is neither pending nor exchanging, which ends the signing in. The fourth
  // observation finds it, and a further minute brings no fifth.
  service.flow = { ...flow, status: 'failed', error_code: 'authorization_denied', authorization_url: undefined }
  await vi.advanceTimersByTimeAsync(2000)
  expect(state()).toMatchObject({ authorizing: false, error: '你已取消授权，可以重新连接。', errorArea: 'connection' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(count(OBSERVATION)).toBe(4)
})

test('a sign-in that can’t be followed is tried three more times', async () => {
  const { service, count, state, controller } = await signingIn()
  // Only the observation fails, while everything else is still answered.
  service.before = (request) => {
    if (request === OBSERVATION) throw new Error('offline')
  }
  await vi.advanceTimersByTimeAsync(60_000)
  // One observation before the failure, then one that fails and its three repetitions. The flow
  // itself is still pending in the store, so the panel goes on showing a sign-in.
  expect(count(OBSERVATION)).toBe(1 + 4)
  expect(state()).toMatchObject({ error: GENERAL, authorizing: true })

  service.before = () => undefined
  // Takes up the observation that had been given up: two more come within the next 2000 ms.
  await controller.refreshDetail()
  await vi.advanceTimersByTimeAsync(2000)
  expect(state().error).toBe('')
  expect(count(OBSERVATION)).toBe(5 + 2)
})

test('the user’s own application is connected by a code, not in the browser', async () => {
  // The connection itself brings a pending flow, which a reload takes over into the store.
  const own = { provider: 'feishu', connection_mode: 'personal_app', personal_app: null, authorization: flow } as const
  const features = [{ key: 'read', name: 'Read', granted: false }]
  const { openUrl, state, count } = await signingIn(sampleConnection({ ...own, features }))
  // It was begun elsewhere, and is only followed here.
  expect(state()).toMatchObject({ flow: { id: flow.id }, authorizing: true })
  await vi.advanceTimersByTimeAsync(2000)
  // A sign-in begun here would have been observed twice by now, at once and after 2000 ms. A flow
  // that was taken over waits before its first observation.
  expect(count(OBSERVATION)).toBe(1)
  expect(openUrl).not.toHaveBeenCalled()
})

test('what arrives for an application that was closed changes nothing', async () => {
  const { service, controller, state } = await signingIn()
  const held = Promise.withResolvers<void>()
  service.before = () => held.promise
  // Starts an observation whose answer is held back until the application is closed.
  await vi.advanceTimersByTimeAsync(2000)
  controller.close()
  const closed = state()
  held.resolve()
  await vi.advanceTimersByTimeAsync(60_000)
  // Compares identity, not content: each publish makes a new snapshot, so even one that changes
  // nothing would be noticed.
  expect(state()).toBe(closed)
})

test('the window’s focus interrupts nothing', async () => {
  const { service, controller, state } = market([installedEntry()])
  await controller.open(service.entries[0]!)
  const held = Promise.withResolvers<void>()
  service.before = () => held.promise
  // Not awaited, because its requests hang until the promise is resolved.
  const uninstalling = controller.install()
  expect(state()).toMatchObject({ busy: true, activeAction: 'uninstall' })
  const asked = service.requests.length
  await controller.focus()
  // While an action runs the focus sends no request at all.
  expect(service.requests).toHaveLength(asked)
  held.resolve()
  await uninstalling
  expect(state().selected?.installation.installed).toBe(false)
})
