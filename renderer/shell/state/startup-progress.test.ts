import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../bridge/desktop-bridge.fixture.ts'
import { listenStartupProgress, useStartupProgressStore } from './startup-progress.ts'

beforeEach(() => setActivePinia(createPinia()))

const starting = { stage: 'sandbox_init', message: '窗口协议...', progress: 40, ok: true }

test('the start is followed until the page can be used', () => {
  installDesktopBridge()
  const store = useStartupProgressStore()
  store.applyColdBootProgress(starting)
  expect([store.progress, store.shouldShow]).toEqual([0, false])

  store.beginColdBootProgress()
  store.applyColdBootProgress(starting)
  store.applyColdBootProgress({ ...starting, message: '', progress: 35 })
  expect([store.progress, store.currentMessage, store.shouldShow]).toEqual([35, '窗口协议...', true])
  store.applyColdBootProgress({ stage: 'agent-runtime-device', progress: 999, ok: false, error: 'lost' })
  expect([store.progress, store.hasError]).toEqual([100, true])
  store.markShellInteractive()
  expect(store.steps.map(({ status, message }) => `${status} ${message}`)).toEqual([
    'success 窗口协议...',
    'error 等待开始',
    'success Quillstead 已就绪',
  ])
  store.applyColdBootProgress(starting)
  expect([store.progress, store.shouldShow, store.coldBootInProgress]).toEqual([100, false, false])

  store.beginColdBootProgress()
  expect([store.progress, store.shouldShow, store.coldBootInProgress]).toEqual([0, true, true])
})

test('a shell that can’t be followed never keeps the page covered', async () => {
  const store = useStartupProgressStore()
  store.beginColdBootProgress()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { emit } = installDesktopBridge(() => ({ ready: true, message: 'ready' }))
  await listenStartupProgress(store)
  emit('startup-progress', { ...starting, progress: 10 })
  expect([store.progress, store.coldBootInProgress]).toEqual([10, true])

  installDesktopBridge(() => Promise.reject(new Error('broken')))
  await listenStartupProgress(store)
  expect(store.coldBootInProgress).toBe(false)
})
