import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { catalog } from '../records/channel-records.fixture.ts'
import { snapshotItem } from '../runtime/channel-items.ts'
import { accountThatIs, codeThatIs, openScriptedPage } from './scripted-page.fixture.ts'

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-03-10T10:00:00Z') }))
afterEach(() => void vi.useRealTimers())

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const offline = new Error('Offline')

async function openLoaded(options?: { initialProviderId: string }) {
  const page = openScriptedPage(options)
  await page.controller.loadAll()
  return page
}

/** An answer that comes when the test wants it. */
function later<Answer>() {
  return Promise.withResolvers<Answer>()
}

test.for([
  ['slack', 'slack'],
  ['gone', 'feishu'],
  ['', 'feishu'],
])('opened for "%s", the page shows %s', async ([initialProviderId, shown]) => {
  const { controller, runtime } = await openLoaded({ initialProviderId: initialProviderId! })
  expect(controller.state).toMatchObject({ selectedPlatformId: shown, loading: false, formDraft: { domain: 'Feishu' } })
  expect(controller.state.accounts).toHaveLength(1)
  expect(controller.state.pendingPairings).toHaveLength(1)
  await controller.selectPlatform(shown!)
  await controller.selectPlatform('gone')
  expect(runtime.loadAccounts).toHaveBeenCalledTimes(1)
})

test('what was shown stays when nothing can be read, and the reason stands beside it', async () => {
  const { controller, runtime } = await openLoaded()
  runtime.loadSnapshot.mockRejectedValueOnce(offline)
  await controller.loadAll()
  expect(controller.state).toMatchObject({ loadError: 'Offline', loading: false })
  expect(controller.state.platforms).toHaveLength(2)
  await controller.refreshObservations()
  expect(controller.state.loadError).toBe('')
})

test('a connection under way is looked at ever more seldom, until it has settled or for six times', async () => {
  const { controller, runtime } = openScriptedPage()
  runtime.loadAccounts.mockImplementation(async () => [accountThatIs('connecting')])
  await controller.loadAll()
  const looks = () => runtime.loadAccounts.mock.calls.length - 1
  const seen: number[] = []
  for (const seconds of [1, 2, 5, 10, 15, 30, 300]) {
    await pass(seconds * 1000 - 1)
    seen.push(looks())
    await pass(1)
  }
  expect(seen).toEqual([0, 1, 2, 3, 4, 5, 6])
  expect(looks()).toBe(6)

  await controller.loadAll()
  runtime.loadAccounts.mockImplementation(async () => [accountThatIs('connected')])
  await pass(60_000)
  expect(looks()).toBe(8)
})

test.for([
  ['this device can’t connect', accountThatIs('connecting', { runtimeIssue: 'connector_failed' })],
  ['rests', accountThatIs('configured', { status: 'paused' })],
] as const)('nobody looks again at an account that %s', async ([, account]) => {
  const { controller, runtime } = openScriptedPage()
  runtime.loadAccounts.mockImplementation(async () => [account])
  await controller.loadAll()
  await pass(60_000)
  expect(runtime.loadAccounts).toHaveBeenCalledTimes(1)
})

test('a page that nobody sees asks nothing, and looks once it is seen again', async () => {
  const { controller, runtime } = openScriptedPage()
  runtime.loadAccounts.mockImplementation(async () => [accountThatIs('connecting')])
  await controller.loadAll()
  await controller.qrLogin.start()
  controller.setVisible(false)
  await pass(60_000)
  expect(runtime.loadAccounts).toHaveBeenCalledTimes(1)
  expect(runtime.pollQrLogin).not.toHaveBeenCalled()
  controller.setVisible(true)
  await pass(0)
  expect(runtime.loadAccounts).toHaveBeenCalledTimes(2)
  await pass(2000)
  expect(runtime.pollQrLogin).toHaveBeenCalledTimes(1)
})

test('whoever writes meanwhile appears by themselves, with one look a second however many there are', async () => {
  const { runtime, tellChange } = await openLoaded()
  const looks = () => runtime.loadPairings.mock.calls.length - 1
  const missed = later<{ pending: [] }>()
  runtime.loadPairings.mockReturnValueOnce(missed.promise)
  tellChange()
  await pass(0)
  expect(looks()).toBe(1)
  for (let change = 0; change < 5; change++) tellChange()
  await pass(1000)
  // What is being read may not know of them.
  expect(looks()).toBe(1)
  missed.resolve({ pending: [] })
  await pass(1000)
  expect(looks()).toBe(2)
  await pass(60_000)
  expect(looks()).toBe(2)
})

test('what the user enters stays when the form comes later, and what is sent again is the same request', async () => {
  const { controller, runtime, client } = openScriptedPage()
  const schema = later<Awaited<ReturnType<typeof runtime.loadSchema>>>()
  const loaded = await runtime.loadSchema('feishu')
  runtime.loadSchema.mockReturnValueOnce(schema.promise)
  const opened = controller.loadAll()
  await pass(0)
  controller.form.setValue('domain', 'Lark')
  schema.resolve(loaded)
  await opened
  expect(controller.state.formDraft).toEqual({ domain: 'Lark' })

  controller.form.setValue('app_id', 'cli_1')
  runtime.setupAccount.mockRejectedValueOnce(offline)
  await controller.form.save()
  expect(client.notify).toHaveBeenLastCalledWith('error', 'Offline')
  expect(controller.state).toMatchObject({ saving: false, formDraft: { domain: 'Lark', app_id: 'cli_1' } })
  await controller.form.save()
  const [failed, repeated] = runtime.setupAccount.mock.calls
  expect(repeated).toEqual(failed)
  expect(client.notify).toHaveBeenLastCalledWith('success', 'desktop.remote.configSaved')
  expect(controller.state.formDraft).toEqual({ domain: 'Feishu' })
})

test('a code is shown and asked about until it is confirmed', async () => {
  const { controller, runtime, client } = await openLoaded()
  await controller.qrLogin.start()
  expect(controller.state).toMatchObject({ qrBusy: false, qrImageUrl: 'picture of https://scan.example/' })
  await pass(2000)
  runtime.pollQrLogin.mockResolvedValueOnce(codeThatIs({ status: 'confirmed' }))
  await pass(2000)
  expect(controller.state.qrFlow?.status).toBe('confirmed')
  expect(client.notify).toHaveBeenCalledWith('success', 'desktop.remote.qrSuccess')
  await pass(60_000)
  expect(runtime.pollQrLogin).toHaveBeenCalledTimes(2)
})

test('a code ends with its time, and nobody is asked any more', async () => {
  const { controller, runtime } = await openLoaded()
  runtime.startQrLogin.mockResolvedValueOnce(codeThatIs({ expiresAt: Date.now() + 4000, intervalSeconds: 10 }))
  await controller.qrLogin.start()
  await pass(3999)
  expect(controller.state.qrFlow?.status).toBe('pending')
  await pass(1)
  expect(controller.state).toMatchObject({
    qrFlow: { status: 'expired' },
    qrError: 'desktop.remote.qrExpiredRetry',
  })
  expect(runtime.pollQrLogin).not.toHaveBeenCalled()
})

test('after a failure the user asks, however often they click it is one question', async () => {
  const { controller, runtime } = await openLoaded()
  await controller.qrLogin.start()
  runtime.pollQrLogin.mockRejectedValueOnce(offline)
  await pass(60_000)
  expect(controller.state.qrError).toBe('Offline')
  expect(runtime.pollQrLogin).toHaveBeenCalledTimes(1)
  runtime.pollQrLogin.mockResolvedValueOnce(codeThatIs({ flowId: 'another' }))
  await Promise.all([controller.qrLogin.poll(), controller.qrLogin.poll()])
  expect(runtime.pollQrLogin).toHaveBeenCalledTimes(2)
  expect(controller.state.qrError).toBe('Channel QR flow target changed')
})

test('what was asked for one platform isn’t shown on another', async () => {
  const { controller, runtime } = await openLoaded()
  const code = later<ReturnType<typeof codeThatIs>>()
  runtime.startQrLogin.mockReturnValueOnce(code.promise)
  const started = controller.qrLogin.start()
  await controller.selectPlatform('slack')
  code.resolve(codeThatIs())
  await started
  expect(controller.state).toMatchObject({ selectedPlatformId: 'slack', qrBusy: false, qrFlow: null })
})

test('without a device nothing is begun', async () => {
  const { controller, runtime } = openScriptedPage()
  const snapshot = await runtime.loadSnapshot()
  runtime.loadSnapshot.mockResolvedValue({ ...snapshot, placementAvailable: false })
  await controller.loadAll()
  await controller.form.save()
  await controller.qrLogin.start()
  await controller.accounts.takeOver(accountThatIs('connected'))
  for (const request of [runtime.setupAccount, runtime.startQrLogin, runtime.takeOverAccount]) {
    expect(request).not.toHaveBeenCalled()
  }
})

test('once there is a device, the page has its form and all else without being asked', async () => {
  const { controller, runtime, tellChange } = openScriptedPage()
  const without = { available: false, error_code: 'device_unavailable', retryable: true }
  const snapshot = later<ReturnType<typeof snapshotItem>>()
  runtime.loadSnapshot.mockReturnValueOnce(snapshot.promise)
  const opened = controller.loadAll()
  // It came between the question and the answer.
  tellChange()
  await pass(0)
  snapshot.resolve(snapshotItem(catalog({ placement_health: without, accounts: [] })))
  await opened
  expect(controller.state).toMatchObject({ placementAvailable: false, schema: { fields: [] }, accounts: [] })
  await pass(1000)
  expect(controller.state).toMatchObject({ placementAvailable: true, formDraft: { domain: 'Feishu' } })
  expect(controller.state.accounts).toHaveLength(1)
})

test('an account does one thing at a time, and a failure shows how it really is', async () => {
  const { controller, runtime, client } = await openLoaded()
  const active = accountThatIs('connected')
  const paused = later<typeof active>()
  runtime.pauseAccount.mockReturnValueOnce(paused.promise)
  const pause = controller.accounts.pause(active)
  await controller.accounts.pause(active)
  expect(controller.state.accountActionById).toEqual({ 'account-1': 'pause' })
  paused.reject(offline)
  await pause
  expect(runtime.pauseAccount).toHaveBeenCalledTimes(1)
  expect(runtime.loadAccounts).toHaveBeenCalledTimes(2)
  expect(client.notify).toHaveBeenCalledWith('error', 'Offline')
  expect(controller.state.accountActionById).toEqual({})
})

test('an account ends only when the user means it', async () => {
  const { controller, runtime, client } = await openLoaded()
  const named = accountThatIs('connected', { label: 'Studio ' })
  client.confirm.mockResolvedValueOnce(false)
  await controller.accounts.revoke(named)
  await controller.accounts.revoke(accountThatIs('configured', { status: 'revoked' }))
  expect(client.confirm).toHaveBeenCalledTimes(1)
  expect(runtime.revokeAccount).not.toHaveBeenCalled()
  await controller.accounts.markCompromised(named)
  // What is typed is compared without blanks around it.
  expect(client.confirm).toHaveBeenLastCalledWith(
    expect.objectContaining({ kind: 'typed-confirm', confirmationText: 'Studio', variant: 'danger' }),
  )
  expect(runtime.markAccountCompromised).toHaveBeenCalledTimes(1)
})

test('after signing out the page hears once more, and then nothing', async () => {
  const { controller, runtime, owner, tellChange } = await openLoaded()
  const heard = vi.fn()
  controller.subscribe(heard)
  const late = later<ReturnType<typeof codeThatIs>>()
  runtime.startQrLogin.mockReturnValueOnce(late.promise)
  const started = controller.qrLogin.start()
  heard.mockClear()
  owner.cancel()
  late.resolve(codeThatIs())
  tellChange()
  await started
  await controller.loadAll()
  await pass(60_000)
  expect(heard.mock.calls).toEqual([[expect.objectContaining({ retired: true, accounts: [], pendingPairings: [] })]])
  expect(runtime.loadSnapshot).toHaveBeenCalledTimes(1)
})
