import { expect, test, vi } from 'vitest'
import { createApp, nextTick, shallowReactive } from 'vue'
import type { RemoteConnectionPageModel, RemoteConnectionPageProps } from './remote-connection-page-model.ts'
import { accountThatIs, codeThatIs, scriptedPage } from './scripted-page.fixture.ts'
import { useRemoteConnectionPage } from './use-remote-connection-page.ts'

async function mountPage() {
  const scripted = scriptedPage()
  const props = shallowReactive({ ...scripted, initialProviderId: '' }) as RemoteConnectionPageProps
  let page!: RemoteConnectionPageModel
  const app = createApp({
    setup() {
      page = useRemoteConnectionPage(props)
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  await vi.waitFor(() => expect(page.loading).toBe(false))
  return { ...scripted, app, props, page }
}

test('the page looks again when the user comes back, goes where the address leads, and ends with its component', async () => {
  const { app, props, page, runtime } = await mountPage()
  expect(page.selectedPlatform?.id).toBe('feishu')
  window.dispatchEvent(new Event('focus'))
  await vi.waitFor(() => expect(runtime.loadAccounts).toHaveBeenCalledTimes(2))
  props.initialProviderId = 'slack'
  await nextTick()
  expect(page.selectedPlatform?.id).toBe('slack')
  await vi.waitFor(() => expect(page.accountsLoading).toBe(false))
  app.unmount()
  const looks = runtime.loadSnapshot.mock.calls.length
  window.dispatchEvent(new Event('focus'))
  await page.loadAll()
  expect(runtime.loadSnapshot).toHaveBeenCalledTimes(looks)
})

test.for([
  ['https://scan.example', 'https://scan.example/'],
  ['http://scan.example/', ''],
  ['https://ann:secret@scan.example/', ''],
  ['no address', ''],
])('the code %s can be opened as "%s"', async ([qrUrl, shown]) => {
  const { page, runtime } = await mountPage()
  runtime.startQrLogin.mockResolvedValueOnce(codeThatIs({ qrUrl }))
  await page.startQrLogin()
  expect(page.qrPending).toBe(true)
  expect(page.qrAuthorizationUrl).toBe(shown)
})

test('a platform is as good as this device can connect it', async () => {
  const { page, runtime } = await mountPage()
  const [feishu, slack] = page.platforms
  expect(page.platformStatus(feishu!)).toBe('connected')
  runtime.loadAccounts.mockResolvedValue([accountThatIs('connected', { runtimeIssue: 'connector_failed' })])
  await page.refreshPairings()
  expect(page.platformStatusText(feishu!)).toBe('desktop.remote.platformStatus.degraded')
  expect(page.platformStatus(slack!)).toBe(slack!.status)
})
