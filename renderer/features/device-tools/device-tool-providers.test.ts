/*
 * Runs updateDeviceToolProvider against a fake desktop bridge that emits progress while it handles
 * the command. Thus the filter by operation, the closing stage and the end of listening show in
 * what the callback hears.
 */
import { expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../../shell/bridge/desktop-bridge.fixture.ts'
import { memberOf } from '../../shell/diagnostics/thrown-values.ts'
import { updateDeviceToolProvider, type DeviceToolUpdateProgress } from './device-tool-providers.ts'

const EVENT = 'device-tool-provider-update-progress'

test.each([
  [{ activation_pending: true }, 'activation_pending'],
  [{ installed: true }, 'complete'],
])('an update that answers %j ends as %s, and tells of itself alone', async (reply, lastStage) => {
  const { emit } = installDesktopBridge(({ payload }) => {
    emit(EVENT, { operationId: memberOf(payload, 'operationId'), stage: 'downloading' })
    // The id of another run, so it must not be heard. The next event has no id and must pass.
    emit(EVENT, { operationId: 'browser-initial-a', stage: 'checking' })
    emit(EVENT, { stage: 'verifying' })
    return reply
  })
  const heard: DeviceToolUpdateProgress[] = []
  const onProgress = (progress: DeviceToolUpdateProgress) => void heard.push(progress)
  expect(await updateDeviceToolProvider({ tool: 'browser_use', onProgress })).toEqual(reply)
  // Sent after the update has settled. A listener left behind would add "late" to the list.
  emit(EVENT, { stage: 'late' })
  expect(heard.map(({ stage }) => stage)).toEqual(['downloading', 'verifying', lastStage])
  expect(heard.at(-1)).toMatchObject({ tool: 'browser_use', progress: 100 })
})

test('a failed update says so, and stops listening', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { emit } = installDesktopBridge(() => ({ error: { code: 'BUSY', message: 'Another update runs' } }))
  const onProgress = vi.fn()
  await expect(updateDeviceToolProvider({ tool: 'computer_use', onProgress })).rejects.toMatchObject({ code: 'BUSY' })
  emit(EVENT, { stage: 'late' })
  // Covers two things: a failure reports no closing stage to the callback, and the listener is
  // gone.
  expect(onProgress).not.toHaveBeenCalled()
})
