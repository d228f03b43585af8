import { expect, it, vi } from 'vitest'
import { createMemoryHost } from '../../platform/memory-host/memory-host.ts'
import { createQuillsteadPowerSaveController, QUILLSTEAD_KEEP_AWAKE_STATE_KEY } from './power-save.ts'

function setUp(stored?: unknown) {
  const { power } = createMemoryHost()
  const start = vi.spyOn(power, 'start')
  const preferences = new Map([[QUILLSTEAD_KEEP_AWAKE_STATE_KEY, stored]])
  const create = () =>
    createQuillsteadPowerSaveController({
      blocker: power,
      readPreference: async (key, fallback) => preferences.get(key) ?? fallback,
      writePreference: async (key, value) => preferences.set(key, value),
    })
  return { create, power, start, stored: () => preferences.get(QUILLSTEAD_KEEP_AWAKE_STATE_KEY) }
}

it('keeps the choice across a quit and restores it once', async () => {
  const { create, power, start, stored } = setUp()
  const controller = create()
  expect(await controller.get()).toEqual({ enabled: false })
  await controller.set(true)
  expect(await controller.set(true)).toEqual({ enabled: true })
  expect(start.mock.calls).toEqual([['prevent-app-suspension']])
  expect(controller.release()).toEqual({ enabled: false })
  expect(power.isStarted(1)).toBe(false)
  expect(stored()).toBe(true)

  const next = create()
  expect(await Promise.all([next.initialize(), next.get()])).toEqual([{ enabled: true }, { enabled: true }])
  expect(start).toHaveBeenCalledTimes(2)
})

it.each(['true', 1, null])('takes a stored %j for off', async (value) => {
  expect(await setUp(value).create().get()).toEqual({ enabled: false })
})

it('lets a change win over the restoration that it interrupts', async () => {
  const controller = setUp(true).create()
  const restored = controller.initialize()
  await controller.set(false)
  expect(await restored).toEqual({ enabled: false })
})

it('stores the state that was reached, not the one asked for', async () => {
  const { create, power, stored } = setUp()
  vi.spyOn(power, 'isStarted').mockReturnValue(false)
  expect(await create().set(true)).toEqual({ enabled: false })
  expect(stored()).toBe(false)
})

it('reads the preference again after a failed read', async () => {
  const readPreference = vi.fn().mockRejectedValueOnce(new Error('database is locked')).mockResolvedValue(true)
  const controller = createQuillsteadPowerSaveController({ blocker: createMemoryHost().power, readPreference })
  await expect(controller.get()).rejects.toThrow('locked')
  expect(await controller.get()).toEqual({ enabled: true })
})
