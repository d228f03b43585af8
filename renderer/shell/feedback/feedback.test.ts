/*
 * Checks the feedback facade `clientFeedback`, the host that queues questions and banners, and the
 * drawing of both. Some tests put a mock adapter behind the facade and read the calls that reach
 * it; others use a real host, or no adapter at all. The facade is shared by the tests, so adapter,
 * language and clock are set anew before each one, and a test that needs another adapter replaces
 * it itself.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { setInterfaceLocale } from '../text/i18n.ts'
import { clientFeedback, type ClientFeedbackAdapter } from './client-feedback.ts'
import FallbackFeedback from './FallbackFeedback.vue'
import { createFeedbackHost } from './feedback-host.ts'

/**
 * `satisfies` checks the shape but keeps the mock types, so `mock.calls` stays readable. `toast`
 * answers a function, which tells a toast that was shown from one that was held back.
 */
const adapter = {
  toast: vi.fn<ClientFeedbackAdapter['toast']>(() => () => {}),
  confirm: vi.fn<ClientFeedbackAdapter['confirm']>(),
  destroy: vi.fn<ClientFeedbackAdapter['destroy']>(),
} satisfies ClientFeedbackAdapter

beforeEach(async () => {
  await setInterfaceLocale('zh-CN')
  vi.useFakeTimers()
  clientFeedback.setAdapter(adapter)
})

afterEach(() => {
  // Timers due within ten seconds fire here, since going back to real timers first would discard
  // them.
  vi.advanceTimersByTime(10_000)
  vi.useRealTimers()
  vi.clearAllMocks()
})

const shown = () => adapter.toast.mock.calls.map(([{ level, content, key }]) => [level, content, key])

test('the same toast comes every two seconds at most', () => {
  const show = () => clientFeedback.toast({ level: 'error', content: '打不开文件', source: 'a' })
  show()
  vi.advanceTimersByTime(1900)
  // The refused call at 1900 ms doesn't start a new wait: 100 ms later the same toast is shown
  // again.
  expect(show()).toBeUndefined()
  vi.advanceTimersByTime(100)
  expect(show()).toBeTypeOf('function')
  clientFeedback.loading('打不开文件', { source: 'a' })
  // Loading toasts aren't held back, so two errors and two loadings make four calls.
  clientFeedback.loading('打不开文件', { source: 'a' })
  expect(adapter.toast).toHaveBeenCalledTimes(4)
})

test('an outage is one calm notice, a cancellation none', () => {
  for (const status of [503, 500, 429]) clientFeedback.error(Object.assign(new Error('x'), { status }))
  clientFeedback.toast({ level: 'error', title: '保存失败', content: new TypeError('Failed to fetch') })
  // The four failures before this end in one keyed notice, and the abort adds none. A 401 isn't an
  // outage and keeps its own sentence.
  clientFeedback.error(new DOMException('left', 'AbortError'))
  clientFeedback.error(Object.assign(new Error('x'), { status: 401 }))
  clientFeedback.error('名称重复')
  expect(shown()).toEqual([
    ['info', '服务暂时异常，请稍后重试。', 'connection-unavailable'],
    ['error', '登录已过期，请重新登录。', undefined],
    ['error', '名称重复', undefined],
  ])
})

test('a deletion names what it deletes', () => {
  const ask = (request: Parameters<typeof clientFeedback.confirmDelete>[0]) => {
    clientFeedback.confirmDelete(request)
    return adapter.confirm.mock.lastCall?.[0].content
  }
  expect(ask({ targetType: '文件', targetName: 'a.txt' })).toBe('文件「a.txt」删除后不可恢复。')
  expect(ask({ irreversible: false })).toBe('项目删除后将被移除。')
})

test('without a place for banners they are toasts that stay', () => {
  clientFeedback.banner({ id: 'a', title: '离线', status: 'offline' })
  clientFeedback.dismissBanner('a')
  expect(adapter.toast.mock.lastCall?.[0]).toMatchObject({ key: 'banner:a', level: 'warning', durationMs: 0 })
})

test('a question stays open while its work fails, and the next one waits', async () => {
  const host = createFeedbackHost()
  clientFeedback.setAdapter(host)
  const work = vi.fn(async () => {}).mockRejectedValueOnce(new Error('磁盘已满'))
  const first = clientFeedback.confirmAsync({ title: '一', onOk: work })
  const second = clientFeedback.confirmAsync({ title: '二' })
  // The expectation is attached before the work runs, or the rejection would have no handler yet
  // when it comes.
  const rejected = expect(first).rejects.toThrow('磁盘已满')
  await host.confirmActiveConfirm()
  await rejected
  expect(host.activeConfirm).toMatchObject({ options: { title: '一' }, error: '磁盘已满', loading: false })
  // Two confirmations at once start the work only once more, and the second doesn't answer the
  // question that follows.
  await Promise.all([host.confirmActiveConfirm(), host.confirmActiveConfirm()])
  expect(work).toHaveBeenCalledTimes(2)
  expect(host.activeConfirm?.options.title).toBe('二')
  await host.cancelActiveConfirm()
  expect([await second, host.activeConfirm]).toEqual([false, null])
})

test('a banner says how its action failed', async () => {
  const host = createFeedbackHost()
  const dismiss = host.banner({ id: 'a', title: 'old' })
  host.banner({ id: 'a', title: 'new', onAction: () => Promise.reject(new Error('仍未检测到网络连接')) })
  await host.runBannerAction('a')
  // The first banner's handle no longer removes anything once a newer banner has taken its id.
  dismiss()
  expect(host.banners).toMatchObject([{ title: 'new', description: '仍未检测到网络连接', actionLoading: false }])
})

test('questions are drawn in the user’s language, also before the page has a host', async () => {
  clientFeedback.setAdapter(null)
  clientFeedback.configure(true)
  clientFeedback.success('已保存')
  const answer = clientFeedback.confirmAsync({ title: '继续？' })
  await nextTick()
  expect(document.body.textContent).toContain('已保存')
  const buttons = [...document.querySelectorAll<HTMLButtonElement>('[role=dialog] button')]
  expect(buttons.map((button) => button.textContent?.trim())).toEqual(['取消', '确认'])
  document.querySelector('[role=dialog] form')?.dispatchEvent(new Event('submit'))
  expect(await answer).toBe(true)
})

test('what the device says of a failure is told in the user’s language', async () => {
  const host = createFeedbackHost()
  clientFeedback.setAdapter(host)
  const page = mount(FallbackFeedback, { props: { host, topOffset: 0 }, global: { stubs: { teleport: true } } })
  clientFeedback.error(new Error('The folder of this conversation is gone'))
  // With fake timers, `waitFor` moves the clock itself between its attempts.
  await vi.waitFor(() => expect(page.text()).toBe('这个对话的文件夹已经不在了'))
  page.unmount()
})
