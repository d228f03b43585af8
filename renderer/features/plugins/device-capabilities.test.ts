/*
 * Tests how status rounds are shared, queued and published, with a readStatus whose timing the
 * test controls. The browser's answer stays pending until the test gives it, and the computer's
 * read fails at once. That makes it possible to look at the contributions in the middle of a
 * round.
 */
import type { DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import { expect, test, vi } from 'vitest'
import { createDeviceCapabilities } from './device-capabilities.ts'

test('the browser and the computer can be used once their components say so', async () => {
  // Replaced at each browser read, so it answers the latest one.
  let answer: (status: DeviceToolProviderStatus) => void = () => {}
  const readStatus = vi.fn(({ tool }: { tool: string }) => {
    if (tool === 'computer_use') return Promise.reject(new Error('No display'))
    return new Promise<DeviceToolProviderStatus>((resolve) => (answer = resolve))
  })
  // Keeps the expected warning out of the output and, below, shows when the computer's read has
  // failed.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { contributions, isEnabled, refresh } = createDeviceCapabilities(readStatus)
  expect([...contributions.value.keys()]).toEqual(['browser', 'computer'])

  // Two calls in the same synchronous run share a round.
  const both = Promise.all([refresh(), refresh()])
  await vi.waitFor(() => expect(warn).toHaveBeenCalled())
  // Nobody sees half of it.
  expect(contributions.value.get('computer')).toMatchObject({ loaded: false, error: '' })
  answer({ installed: true, enabled: true })
  await both
  // One read for each of the two capabilities. Separate rounds would have made four.
  expect(readStatus).toHaveBeenCalledTimes(2)
  expect([isEnabled('browser'), isEnabled('computer'), isEnabled('terminal')]).toEqual([true, false, false])
  expect(contributions.value.get('browser')).toMatchObject({ source: 'plugin:browser-automation', loaded: true })
  expect(contributions.value.get('computer')).toMatchObject({ loaded: true, status: null, error: 'No display' })

  // The read starts before refresh returns, so answer already belongs to this round.
  const again = refresh()
  answer({ installed: true, enabled: true, compatible: false })
  await again
  expect(isEnabled('browser')).toBe(false)
  expect(contributions.value.get('browser')).toMatchObject({ installed: true, enabled: false })
})

test('who asks after a change is told of it, though somebody has asked before', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  let enabled = false
  const answers: Array<() => void> = []
  const { isEnabled, refresh } = createDeviceCapabilities(({ tool }) => {
    if (tool === 'computer_use') return Promise.reject(new Error('No display'))
    // The value is fixed when the question is asked, so a read begun before the change answers
    // with false even if it resolves later.
    const status = { installed: true, enabled }
    return new Promise((resolve) => answers.push(() => resolve(status)))
  })
  const before = refresh()
  // Lets the microtask run that ends the moment of joining. Without this, the later calls would
  // share the first round and never see the change.
  await Promise.resolve()
  enabled = true
  const after = Promise.all([refresh(), refresh()])
  answers.shift()!()
  await before
  expect(isEnabled('browser')).toBe(false)
  // The second round asks only after the first has ended, and its two callers cause a single
  // browser read.
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  answers.shift()!()
  await after
  expect(isEnabled('browser')).toBe(true)
})
