import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemoryHost } from '../../platform/memory-host/memory-host.ts'
import type { HostWindow } from '../host/desktop-host.ts'
import { type AppLifecycleOptions, installQuillsteadAppLifecycle } from './app-lifecycle.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Never settles, so only a deadline gets past it.
 */
const never = new Promise<never>(() => {})

function install(options: Partial<AppLifecycleOptions> = {}) {
  const host = createMemoryHost()
  const windows: HostWindow[] = []
  // Takes the listeners that would otherwise land on the real process. The lifecycle skips
  // standard streams that are absent, so stdout alone is enough.
  const shellProcess = Object.assign(new EventEmitter(), {
    exitCode: undefined as number | undefined,
    stdout: new EventEmitter(),
    reallyExit: vi.fn<(code: number) => void>(),
  })
  const releaseResources = vi.fn<AppLifecycleOptions['releaseResources']>(async () => {})
  const lines: string[] = []
  // Keeps the message and drops the details argument, so expected lines compare exactly.
  const log = (line: string) => void lines.push(line)
  const createMainWindow = () => {
    const window = host.windows.create({
      width: 800,
      height: 600,
      title: 'Quillstead',
      backgroundColor: '#fff',
      pageScript: '',
      spellcheck: false,
      backgroundThrottling: true,
    })
    // Destroyed windows stay in this list; the lifecycle filters them out itself.
    windows.push(window)
    return window
  }
  const lifecycle = installQuillsteadAppLifecycle({
    app: host.app,
    createMainWindow,
    getWindows: () => windows,
    releaseResources,
    process: shellProcess,
    logger: { info: log, warn: log, error: log },
    ...options,
  })
  // When a test passes its own releaseResources, the one returned here is the default mock, which
  // is then not called.
  return { ...lifecycle, host, windows, shellProcess, exit: shellProcess.reallyExit, releaseResources, lines }
}

it('ends once, with the exit code of the first request, after the owners are released', async () => {
  const { promise: released, resolve: finishRelease } = Promise.withResolvers<void>()
  const releaseResources = vi.fn(() => released)
  const { openMainWindow, shellProcess, exit, windows, host } = install({ releaseResources })
  openMainWindow()
  shellProcess.emit('SIGINT')
  shellProcess.emit('SIGTERM')
  shellProcess.emit('SIGINT')
  // Far below the 20,000 ms clean-up deadline, so only the pending release holds the exit back.
  await vi.advanceTimersByTimeAsync(100)
  expect(windows[0]?.isDestroyed()).toBe(false)
  expect(exit).not.toHaveBeenCalled()
  expect(host.record.refusesLaunches).toBe(true)

  finishRelease()
  await vi.advanceTimersByTimeAsync(0)
  expect(windows[0]?.isDestroyed()).toBe(true)
  // 130 belongs to SIGINT; had the later SIGTERM counted, this would be 143.
  expect(exit.mock.calls).toEqual([[130]])
  expect(releaseResources).toHaveBeenCalledExactlyOnceWith('SIGINT', expect.objectContaining({ reason: 'SIGINT' }))
})

it.each([
  { configured: undefined, ends: 0 },
  { configured: 1, ends: 1 },
])('holds a quit back until it has cleaned up, then ends with $ends', async ({ configured, ends }) => {
  const { host, shellProcess, exit, openMainWindow } = install()
  // Read when the quit is requested; undefined is no integer and becomes 0.
  shellProcess.exitCode = configured
  openMainWindow().destroy()
  await vi.advanceTimersByTimeAsync(0)
  expect(exit.mock.calls).toEqual([[ends]])
  // The host let nothing pass by itself, and is no longer held back now.
  expect(host.record.exitCodes).toEqual([])
  // Clean-up is complete, so the before-quit listener returns without preventing the default.
  host.app.quit()
  expect(host.record.exitCodes).toEqual([0])
})

it('waits for a start that is under way, but neither for ever nor for a hanging release', async () => {
  const releaseResources = vi.fn<AppLifecycleOptions['releaseResources']>(() => never)
  const { shellProcess, exit } = install({ waitForStartup: () => never, releaseResources })
  shellProcess.emit('SIGTERM')
  // One millisecond short of the default 30,000 ms for the start.
  await vi.advanceTimersByTimeAsync(29_999)
  expect(releaseResources).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(releaseResources).toHaveBeenCalledOnce()
  // The 20,000 ms for the release begin only once the start was given up, so the exit comes at
  // 50,000 ms.
  await vi.advanceTimersByTimeAsync(19_999)
  expect(exit).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(exit.mock.calls).toEqual([[143]])
  // The mock holds the same context object that the lifecycle marks after the deadline, long after
  // the call.
  expect(releaseResources.mock.calls[0]?.[1]).toMatchObject({ cleanupTimedOut: true, cleanupTimeoutMs: 20_000 })
})

it('releases nothing before what pages have sent has arrived', async () => {
  const { promise: arrived, resolve: arrive } = Promise.withResolvers<void>()
  const { shellProcess, releaseResources } = install({ waitForPages: () => arrived })
  shellProcess.emit('SIGTERM')
  await vi.advanceTimersByTimeAsync(100)
  expect(releaseResources).not.toHaveBeenCalled()
  arrive()
  await vi.advanceTimersByTimeAsync(0)
  expect(releaseResources).toHaveBeenCalledOnce()
})

it('ends in spite of a failed start, a failed release and a window that cannot be destroyed', async () => {
  const { openMainWindow, shellProcess, exit, windows, lines } = install({
    waitForStartup: () => Promise.reject(new Error('no disk')),
    releaseResources: () => Promise.reject(new Error('stuck')),
  })
  openMainWindow()
  // Replaces destroy on this window only; isDestroyed still answers false, so the exit step tries
  // it.
  Object.assign(windows[0] ?? {}, {
    destroy: () => {
      throw new Error('gone already')
    },
  })
  shellProcess.emit('SIGHUP')
  await vi.advanceTimersByTimeAsync(0)
  expect(exit.mock.calls).toEqual([[129]])
  // A failed start is logged and passed over, while a failed release rejects the shutdown, which
  // skips the completion line but not the exit.
  expect(lines).toEqual([
    '[shutdown] Quillstead cleanup started',
    '[shutdown] Quillstead startup settled with failure before cleanup',
    '[shutdown] Quillstead cleanup failed',
    '[shutdown] Quillstead exit transition started',
    '[shutdown] Quillstead window destroy failed during exit',
  ])
})

it('ends with code 1 after an unobserved failure, whatever its value', async () => {
  const { shellProcess, exit, releaseResources } = install()
  shellProcess.emit('unhandledRejection', undefined)
  await vi.advanceTimersByTimeAsync(0)
  expect(exit.mock.calls).toEqual([[1]])
  // A missing value is summarised as an empty object, not as the text 'undefined'.
  expect(releaseResources.mock.calls[0]?.[1]).toMatchObject({ reason: 'unhandledRejection', error: {} })
})

it('ends when its terminal is gone, tells it once, and ignores a closed pipe', async () => {
  const { shellProcess, exit, lines } = install()
  const fail = (code: string) => shellProcess.stdout.emit('error', Object.assign(new Error(code), { code }))
  fail('EPIPE')
  await vi.advanceTimersByTimeAsync(0)
  expect(lines).toEqual([])
  // The first EIO requests termination; the second finds it requested and returns before logging.
  fail('EIO')
  fail('EIO')
  await vi.advanceTimersByTimeAsync(0)
  expect(exit.mock.calls).toEqual([[1]])
  expect(lines.filter((line) => line.includes('EIO'))).toHaveLength(1)
})

it('brings an open window forward when the application is activated, else opens one', () => {
  const { host, windows } = install()
  host.activate()
  // The first activation created the window, and this one finds it alive and focuses it.
  host.activate()
  expect(windows).toHaveLength(1)
  expect(windows[0]?.isFocused()).toBe(true)
})
