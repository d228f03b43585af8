/*
 * Mounts the notices and overlays that lie over the page and checks what they say and when. Time
 * stands still unless a test advances it, so delays are exact. Stores are fresh for each test, but
 * the network monitor and the feedback host are shared instances that live on from one test to the
 * next.
 */
import { enableAutoUnmount, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { installDesktopBridge } from '../bridge/desktop-bridge.fixture.ts'
import { networkStatusMonitor } from '../http/network-status.ts'
import { useAuthStore } from '../session/auth-store.ts'
import { acquireClientBlockingOverlay } from '../state/client-blocking.ts'
import { useStartupProgressStore } from '../state/startup-progress.ts'
import { setInterfaceLocale } from '../text/i18n.ts'
import ClientBlockingOverlay from './ClientBlockingOverlay.vue'
import { desktopFeedbackHost } from './desktop-feedback.ts'
import DesktopFeedbackHost from './DesktopFeedbackHost.vue'
import NetworkNotice from './NetworkNotice.vue'
import StartupOverlay from './StartupOverlay.vue'

// The language is loaded before the clock stops, and the expected texts below are in Chinese.
beforeEach(async () => {
  setActivePinia(createPinia())
  await setInterfaceLocale('zh-CN')
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  document.body.replaceChildren()
})
// What a test leaves mounted would go on moving when the page is gone.
enableAutoUnmount(afterEach)

test('an outage is told while it lasts, and for a moment that it is over', async () => {
  // Whoever asks whether the service is back gets no answer.
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  const notice = mount(NetworkNotice, { props: { desktop: true } })
  // Makes a change, waits for the render and answers the heading, or an empty string when no
  // notice shows.
  const told = async (change: () => void) => {
    change()
    await nextTick()
    return notice.find('strong').exists() ? notice.get('strong').text() : ''
  }
  const fail = () => networkStatusMonitor.failed('https://a.test', new TypeError('Failed to fetch'))
  const answer = () => networkStatusMonitor.responded('https://a.test', 200)
  expect(await told(() => {})).toBe('')
  expect(await told(fail)).toBe('暂时无法连接服务')
  expect(await told(answer)).toBe('连接已恢复')
  // A new failure right after the recovery. The 4000 milliseconds that would have ended the
  // recovery message must not take the new outage away.
  expect(await told(fail)).toBe('暂时无法连接服务')
  expect(await told(() => vi.advanceTimersByTime(4000))).toBe('暂时无法连接服务')
  await told(answer)
  expect(await told(() => vi.advanceTimersByTime(4000))).toBe('')

  // Another message says so of the whole computer.
  await told(() => networkStatusMonitor.setBrowserOnline(false))
  // While the computer is offline this notice keeps silent. As it told of no outage, the later
  // answer brings no word of a recovery either.
  expect(await told(fail)).toBe('')
  expect(await told(() => networkStatusMonitor.setBrowserOnline(true))).toBe('')
  expect(await told(answer)).toBe('')
})

test('whoever blocked the page last says why, until everybody has let go', async () => {
  mount(ClientBlockingOverlay, { attachTo: document.body })
  // The text comes later than the cover: the page is blocked at once, with no status in it until
  // 300 milliseconds have passed.
  const label = async () => {
    await vi.advanceTimersByTimeAsync(300)
    return document.querySelector('.client-blocking-overlay [role=status]')?.getAttribute('aria-label')
  }
  const covers = () => document.querySelector('.client-blocking-overlay') !== null
  const signIn = acquireClientBlockingOverlay({ source: 'a', reason: 'auth_verification' })
  await nextTick()
  expect([covers(), document.querySelector('[role=status]')]).toEqual([true, null])
  expect(await label()).toBe('正在校验登录状态...')
  const runtime = acquireClientBlockingOverlay({ source: 'b', reason: 'runtime_reconnect' })
  expect(await label()).toBe('正在重新连接本地运行环境...')
  // Letting go of the latest block brings back the reason of the one before, which is still held.
  runtime()
  expect(await label()).toBe('正在校验登录状态...')
  // A reason in free words still gets a fitting text, and an empty one gets the general text.
  acquireClientBlockingOverlay({ source: 'c', reason: 'slow startup of something' })
  expect(await label()).toBe('正在恢复本地工作环境...')
  acquireClientBlockingOverlay({ source: 'd', reason: '' })
  expect(await label()).toBe('正在处理，请稍候...')
  // This block was released before, so the call changes nothing. The ones from "c" and "d" are
  // still held, and the page stays covered.
  runtime()
  signIn()
  expect(covers()).toBe(true)
})

test('a slow start shows how far it is', async () => {
  installDesktopBridge()
  const overlay = mount(StartupOverlay)
  const startup = useStartupProgressStore()
  startup.beginColdBootProgress()
  await nextTick()
  // No bar during the first 300 milliseconds, so a quick start shows none.
  expect(overlay.find('[role=progressbar]').exists()).toBe(false)
  await vi.advanceTimersByTimeAsync(300)
  // The progress of 57.6 is rounded to 58 for the bar, and the failed step marks it as broken.
  startup.applyColdBootProgress({ stage: 'sandbox_init', message: '数据库', progress: 57.6, ok: false, error: 'full' })
  await nextTick()
  const bar = overlay.get('[role=progressbar]')
  expect([bar.attributes('aria-valuenow'), bar.classes().join(' ')]).toEqual(['58', expect.stringContaining('broken')])
  expect(overlay.get('[role=status]').text()).toBe('数据库')
  startup.markShellInteractive()
  await nextTick()
  expect(startup.shouldShow).toBe(false)
})

test('a computer that goes offline is told so, and that it is back', async () => {
  // The getter is replaced before the mount, because the host has to notice a computer that is
  // offline from the start.
  const online = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  const host = mount(DesktopFeedbackHost)
  await nextTick()
  expect(host.text()).toContain('当前处于离线状态')
  await host.get('.quillstead-connection-banner button').trigger('click')
  expect(host.text()).toContain('仍未检测到网络连接，请稍后重试。')

  // The button looks at the connection again, so it finds the change without any event from the
  // browser.
  online.mockReturnValue(true)
  await host.get('.quillstead-connection-banner button').trigger('click')
  const toasts = () => desktopFeedbackHost.toastController.toasts.map(({ title }) => title)
  expect([desktopFeedbackHost.banners.length, toasts()]).toEqual([0, ['网络连接已恢复']])
  // By now the toast has run out. The browser's own event comes late and must not announce the
  // same return twice.
  await vi.advanceTimersByTimeAsync(10_000)
  window.dispatchEvent(new Event('online'))
  expect(toasts()).toEqual([])
})

test('whoever signs in next reads nothing that the user before was told or asked', async () => {
  const auth = useAuthStore()
  auth.setAuth('token', { id: 'ann' })
  mount(DesktopFeedbackHost)
  desktopFeedbackHost.toast({ level: 'success', content: 'Ann’s bot is connected' })
  const onCancel = vi.fn()
  desktopFeedbackHost.confirm({ title: 'Give up Ann’s bot?', onCancel })
  await nextTick()
  expect(document.body.textContent).toContain('Ann’s bot is connected')
  auth.clearAuth()
  // Told between the two users, with no tick on either side. It survives only if Ann's messages
  // are dropped at the sign-out itself; clearing at the next sign-in would take it too.
  desktopFeedbackHost.toast({ level: 'info', content: 'Signed out' })
  auth.setAuth('token', { id: 'ben' })
  await nextTick()
  expect(desktopFeedbackHost.activeConfirm).toBeNull()
  // A question that is dropped counts as cancelled, exactly once, so whoever asked isn't left
  // waiting.
  expect(onCancel).toHaveBeenCalledOnce()
  expect(desktopFeedbackHost.toastController.toasts.map(({ title }) => title)).toEqual(['Signed out'])
})
