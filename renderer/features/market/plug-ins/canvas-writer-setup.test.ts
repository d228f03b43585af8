/*
 * Drives the canvas writer setup through its phases, with a clock run by hand and a client whose
 * answers the tests choose. `open` starts with the guide already open, so preparation begins at
 * once. Each test then changes the status or the open flag, lets the promises settle, and reads
 * the phase along with the number of polls still due.
 */
import type { CanvasWriterInstallation, CanvasWriterStatus } from '@quillstead/types/desktop-commands/application'
import { flushPromises } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { useCanvasWriterSetup } from './canvas-writer-setup.ts'

function open() {
  const isOpen = ref(true)
  const status: { current: Partial<CanvasWriterStatus> | null } = { current: { companionConnected: false } }
  const install = vi.fn(
    async () => ({ manifestPath: 'C:\\writer\\manifest.json', version: '1' }) as CanvasWriterInstallation,
  )
  const onConnected = vi.fn()
  const due: Array<() => void> = []
  const options = {
    isOpen: () => isOpen.value,
    onConnected,
    client: {
      getFigmaCanvasWriterStatus: async () => status.current as CanvasWriterStatus | null,
      installFigmaCanvasWriter: install,
      copyText: async () => {},
    },
    scheduler: {
      now: () => 0,
      schedule(_: number, callback: () => void) {
        due.push(callback)
        // Empties and refills the same array, because the tests hold on to `due` itself.
        return () => void due.splice(0, due.length, ...due.filter((other) => other !== callback))
      },
    },
  }
  const setup = effectScope().run(() => useCanvasWriterSetup(options))!
  const wait = async () => {
    // Taken out before they run, so a poll that is scheduled meanwhile waits for the next call.
    for (const callback of due.splice(0)) callback()
    await flushPromises()
  }
  return { isOpen, status, install, onConnected, due, setup, wait }
}

test('the guide waits until the plug-in in Figma reads and draws', async () => {
  const { status, onConnected, due, setup, wait } = open()
  await flushPromises()
  expect(setup.phase.value).toBe('waiting')
  expect(setup.pathKeys.value.paste).toBe('Ctrl V')
  status.current = { companionConnected: true, fullDuplexReady: false }
  await wait()
  expect([setup.restartRequired.value, due.length]).toEqual([true, 1])
  // Nothing is known for a moment.
  status.current = null
  // Two checks overlap here. Each cancels the poll on record before scheduling its own, so one is
  // left, and a null status keeps the earlier restart hint.
  await Promise.all([setup.checkNow(), wait()])
  expect([setup.restartRequired.value, due.length]).toEqual([true, 1])
  status.current = { companionConnected: true, fullDuplexReady: true }
  // The first check to finish leaves 'waiting'; the second sees that and stops, hence a single
  // `onConnected`.
  await Promise.all([setup.checkNow(), wait()])
  expect([setup.phase.value, setup.doneSteps.value, due.length]).toEqual(['ready', 4, 0])
  expect(onConnected).toHaveBeenCalledOnce()
})

test('what was begun before the guide was closed says nothing any more', async () => {
  const { isOpen, install, due, setup } = open()
  const first = Promise.withResolvers<CanvasWriterInstallation>()
  // Still in time: preparation is awaiting the status and hasn't called `install` yet.
  install.mockReturnValueOnce(first.promise)
  await flushPromises()
  isOpen.value = false
  await flushPromises()
  expect(setup.phase.value).toBe('idle')
  isOpen.value = true
  await flushPromises()
  first.resolve({ version: 'old' } as CanvasWriterInstallation)
  await flushPromises()
  // Closing and reopening raised the preparation number, so the late 'old' is dropped and '1'
  // stays.
  expect([setup.installation.value?.version, due.length]).toEqual(['1', 1])

  install.mockRejectedValueOnce(new Error('It isn’t part of this version'))
  await setup.prepare()
  expect([setup.phase.value, setup.errorText.value, due.length]).toEqual(['error', 'It isn’t part of this version', 0])
})
