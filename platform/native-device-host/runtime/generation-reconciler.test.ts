/*
 * Drives the reconciler with fake timers and a mocked `reload`, so each test decides when a reload
 * ends and what it answers. The tests call the reconciler's marks in the order in which a device
 * start would, then count the reloads. `status`, `reload` and `logger` are shared by the tests and
 * are set back before each one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DeviceHostError } from '../errors.ts'
import { DeviceCapabilityGenerationReconciler } from './generation-reconciler.ts'

/**
 * The reconciler reads this same object through `runtimeStatus`, so a test changes `ready` in
 * place.
 */
const status = { ready: true }
const logger = { info: vi.fn(), warn: vi.fn() }
const reload = vi.fn<() => Promise<boolean>>()
let reconciler: DeviceCapabilityGenerationReconciler

beforeEach(() => {
  vi.useFakeTimers()
  vi.resetAllMocks()
  status.ready = true
  // The reset before this also takes away what `reload` answers, so its default has to be set each
  // time.
  reload.mockResolvedValue(true)
  const runtimeStatus = () => status
  reconciler = new DeviceCapabilityGenerationReconciler({ runtimeStatus, reload, logger, logLabel: 'Test' })
})

afterEach(() => vi.useRealTimers())

test('reloads once for a capability that the running generation lacks', async () => {
  reconciler.captureBootstrapRevision()
  reconciler.markCapabilityReady()
  await vi.runAllTimersAsync()
  // The bootstrap was captured at revision 0, so this start puts the running revision back from 1
  // to 0 and brings the second reload.
  reconciler.markRuntimeReady()
  await vi.runAllTimersAsync()
  expect(reload).toHaveBeenCalledTimes(2)

  // Now revision 1 is captured, the new generation has it, and nothing is left to reload.
  reconciler.captureBootstrapRevision()
  reconciler.markRuntimeReady()
  await vi.runAllTimersAsync()
  expect(reload).toHaveBeenCalledTimes(2)
})

test('waits for the runtime', async () => {
  status.ready = false
  reconciler.markCapabilityReady()
  expect(reload).not.toHaveBeenCalled()
  status.ready = true
  reconciler.markRuntimeReady()
  // No timers need to run here: `reload` is called before the first await.
  expect(reload).toHaveBeenCalledOnce()
})

test('a capability that becomes ready during a reload brings one more', async () => {
  // The revision was noted as 1 before this call raises it to 2, so success covers only the first
  // and the loop goes round again.
  reload.mockImplementationOnce(async () => {
    reconciler.markCapabilityReady()
    return true
  })
  reconciler.markCapabilityReady()
  await vi.runAllTimersAsync()
  expect(reload).toHaveBeenCalledTimes(2)
})

test('a generation that cannot apply its bootstrap is not reloaded for ever', async () => {
  reload.mockImplementation(async () => {
    reconciler.captureBootstrapRevision()
    // This sets the running revision to 0, yet no second reload may follow from it: one is still
    // running, and its answer `false` ends the loop.
    reconciler.markRuntimeReady({ bootstrapApplied: false })
    return false
  })
  reconciler.markCapabilityReady()
  await vi.runAllTimersAsync()
  expect(reload).toHaveBeenCalledOnce()
})

test('tries again after the hinted time while tasks run, and reports other failures', async () => {
  const conflict = new DeviceHostError('DEVICE_PROCESS_ACTIVE_RUN_CONFLICT', 'busy', { retryAfterMs: 400 })
  reload.mockRejectedValueOnce(conflict).mockRejectedValueOnce(conflict).mockRejectedValueOnce(null)
  reconciler.markCapabilityReady()
  await vi.advanceTimersByTimeAsync(399)
  expect(reload).toHaveBeenCalledTimes(1)
  // This reaches 800 ms: the retry at 400 meets the second conflict, the one at 800 the rejection
  // with `null`. Waiting is logged once, not per conflict.
  await vi.advanceTimersByTimeAsync(401)
  expect(reload).toHaveBeenCalledTimes(3)
  expect(logger.info).toHaveBeenCalledOnce()
  expect(logger.warn).toHaveBeenCalledOnce()
})

test('after close nothing begins, and close waits for the reload that runs', async () => {
  const running = Promise.withResolvers<boolean>()
  reload.mockReturnValueOnce(running.promise)
  reconciler.markCapabilityReady()
  // Raises the revision to 2 while the reload for 1 runs. Without `close` that would bring
  // another.
  reconciler.markCapabilityReady()
  let closed = false
  const closing = reconciler.close().then(() => (closed = true))
  await vi.advanceTimersByTimeAsync(10)
  expect(closed).toBe(false)
  running.resolve(true)
  await closing
  reconciler.markCapabilityReady()
  reconciler.markRuntimeReady()
  expect(reload).toHaveBeenCalledOnce()
})
