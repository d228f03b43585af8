/*
 * Drives the provider and resource commands through a small in-memory registrar, with the real
 * runtime behind the provider commands. `start` wires a runtime to a map that plays the key-value
 * storage, so two calls with the same map act like two launches of the application. The cases
 * cover switching with revisions, the reasons for a missing tool, and the choice of a file or
 * folder.
 */
import type { CommandRegistrar } from '@quillstead/types/desktop-commands'
import { expect, test, vi } from 'vitest'
import { registerDeviceToolProviderCommands, registerHostedDeviceResourceCommands } from './provider-management.ts'
import { createDeviceToolProviderRuntime, type DeviceToolProviderRuntimeOptions } from './provider-runtime.ts'

/**
 * Node's own executable serves as the helper because the installation check asks for a file that
 * may be executed.
 */
const EVERYTHING = { canBrowse: true, canReachScreens: true, helper: process.execPath }

function recordCommands(): CommandRegistrar & { call(name: string, payload: object): Promise<unknown> } {
  const handlers = new Map<string, (payload: object) => unknown>()
  return {
    register: (name, handler) => void handlers.set(name, handler as (payload: object) => unknown),
    // A handler that throws at once still becomes a rejection, since this function is async. An
    // unregistered name rejects too.
    call: async (name, payload) => handlers.get(name)!(payload),
  }
}

/**
 * `has` replaces single abilities of the machine; what it omits stays available.
 */
function start(kept: Map<string, unknown>, has: Partial<typeof EVERYTHING> = {}) {
  const { canBrowse, canReachScreens, helper } = { ...EVERYTHING, ...has }
  const onSwitched = vi.fn()
  const options = {
    onSwitched,
    applicationVersion: '1.2.0',
    canBrowse: () => canBrowse,
    canReachScreens: () => canReachScreens,
    computerUseHelperPath: () => helper,
    // Like the real storage, it answers the fallback for a key that was never written, which is
    // how a tool begins enabled at revision "0".
    readAppLocalKv: async (key: string, fallback: unknown) => kept.get(key) ?? fallback,
    writeAppLocalKv: async (key: string, value: unknown) => void kept.set(key, value),
  } as Partial<DeviceToolProviderRuntimeOptions> as DeviceToolProviderRuntimeOptions
  const runtime = createDeviceToolProviderRuntime(options)
  const commands = recordCommands()
  registerDeviceToolProviderCommands(commands, { deviceToolProviderRuntime: runtime })
  const invoke = (name: string, payload: object) => commands.call(name, payload)
  // Goes through the command and not the runtime, so the payload checks are exercised as well.
  const change = (operation: string, expectedRevision: string) =>
    invoke('device_tool_provider_set_state', { tool: 'browser_use', operation, expectedRevision })
  const told = async () => (await runtime.bootstrapDescriptors()).map(({ id }) => id)
  return { change, told, onSwitched, read: (tool = 'browser_use') => invoke('device_tool_provider_status', { tool }) }
}

test('a tool that was switched off stays so, and nobody undoes what they have not seen', async () => {
  const kept = new Map<string, unknown>()
  const { change, read, told, onSwitched } = start(kept)
  expect(await told()).toContain('browser_use')
  const ready = { supported: true, installed: true, provisioned: true, enabled: true, error: null }
  expect(await read()).toMatchObject({ ...ready, configuration_revision: '0', current_version: '1.2.0' })
  // Both start from revision "0" without waiting for each other. The changes take turns: the first
  // writes "1", then the second compares its "0" with "1" and is refused.
  const answers = await Promise.allSettled([change('disable', '0'), change('enable', '0')])
  expect(answers).toMatchObject([
    { status: 'fulfilled', value: { enabled: false, configuration_revision: '1' } },
    { status: 'rejected', reason: { code: 'CONFIGURATION_CHANGED' } },
  ])
  // The refused change must not announce a switch.
  expect(onSwitched).toHaveBeenCalledOnce()
  expect(await told()).not.toContain('browser_use')
  // A new runtime over the same map has no memory of the first, so this answer comes from what was
  // stored.
  expect(await start(kept).read()).toMatchObject({ enabled: false, configuration_revision: '1' })
})

test('what this device cannot do says why, and other tools are unknown', async () => {
  const { change, read } = start(new Map(), { canBrowse: false, canReachScreens: false })
  const missing = { supported: false, installed: false, enabled: false, error: expect.stringContaining('Chrom') }
  expect(await read()).toMatchObject(missing)
  // The spread comes first so that the X11 text replaces the one about the browser.
  expect(await read('computer_use')).toMatchObject({ ...missing, error: expect.stringContaining('X11') })
  // The screens can be reached but the helper can't be executed. The tool is therefore supported
  // and not installed, and `enabled` is false although its stored switch is on.
  const incomplete = start(new Map(), { helper: '/nowhere' })
  expect(await incomplete.read('computer_use')).toMatchObject({ supported: true, installed: false, enabled: false })
  // Every plain object inherits a member of this name, so a lookup by key would find something.
  // The comparison with the two known names refuses it.
  await expect(read('constructor')).rejects.toMatchObject({ code: 'INVALID_PAYLOAD' })
  await expect(change('remove', '0')).rejects.toMatchObject({ code: 'INVALID_PAYLOAD' })
})

test('the user chooses what a project may read, or nothing', async () => {
  const chosen: string[] = ['/home/ada/photos']
  // `splice(0)` hands out the whole list and empties it: the first call answers one path, the
  // second none, as if the user had cancelled.
  const open = vi.fn(async () => chosen.splice(0))
  const commands = recordCommands()
  registerHostedDeviceResourceCommands(commands, { dialog: { open }, getMainWindow: () => 'window' })
  const pick = (payload: object) => commands.call('hosted_device_resource_pick', payload)
  expect(await pick({ kind: 2 })).toEqual({ path: '/home/ada/photos' })
  expect(open).toHaveBeenCalledWith('window', { folders: true })
  // An empty selection becomes `null`, not a missing member.
  expect(await pick({ kind: 1 })).toEqual({ path: null })
  await expect(pick({ kind: 4 })).rejects.toMatchObject({ code: 'INVALID_PAYLOAD' })
})
