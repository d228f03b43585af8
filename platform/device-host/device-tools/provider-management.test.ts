/*
 * Exercises the tool commands end to end, from payload through the management layer and the
 * runtime down to a key-value store held in a `Map`. The cases cover a switch that survives a
 * restart, two changes racing on one revision, and the answers for tools or operations that can't
 * be served.
 */
import { expect, test } from 'vitest'
import { createDeviceProviderManagement } from './provider-management.ts'
import { createDeviceToolProviderRuntime, type DeviceToolProviderRuntimeOptions } from './provider-runtime.ts'

function start(kept: Map<string, unknown>, canBrowse = true) {
  // The cast admits a partial object. `status` needs the version and `canBrowse`; the two storage
  // functions serve the switches.
  const options = {
    applicationVersion: '1.2.0',
    canBrowse: () => canBrowse,
    readAppLocalKv: async (key: string, fallback: unknown) => kept.get(key) ?? fallback,
    // `void` drops the `Map` that `set` returns, so the promise resolves to undefined.
    writeAppLocalKv: async (key: string, value: unknown) => void kept.set(key, value),
  } as DeviceToolProviderRuntimeOptions
  const { invoke } = createDeviceProviderManagement({
    deviceToolProviderRuntime: createDeviceToolProviderRuntime(options),
  })
  const change = (operation: string, expectedRevision: string) =>
    invoke('device_tool_provider_set_state', { tool: 'browser_use', operation, expectedRevision })
  return { change, read: (tool = 'browser_use') => invoke('device_tool_provider_status', { tool }) }
}

test('a tool that was switched off stays so, and nobody undoes what they have not seen', async () => {
  const kept = new Map<string, unknown>()
  const { change, read } = start(kept)
  const ready = { supported: true, installed: true, provisioned: true, enabled: true, error: null }
  expect(await read()).toMatchObject({ ...ready, configuration_revision: '0', current_version: '1.2.0' })
  // Both changes start before either has settled and both name revision '0'. The first moves the
  // revision to '1', so the second is stale by the time it is judged and must reject instead of
  // switching the tool on again.
  const answers = await Promise.allSettled([change('disable', '0'), change('enable', '0')])
  expect(answers).toMatchObject([
    { status: 'fulfilled', value: { enabled: false, configuration_revision: '1' } },
    { status: 'rejected', reason: { code: 'CONFIGURATION_CHANGED' } },
  ])
  // A new runtime over the same `Map` stands for a restart: the switch must come back from
  // storage, not from memory.
  expect(await start(kept).read()).toMatchObject({ enabled: false, configuration_revision: '1' })
})

test('what this device cannot do says why, and other tools are unknown', async () => {
  const { change, read } = start(new Map(), false)
  const missing = { supported: false, installed: false, enabled: false, error: expect.stringContaining('Chrom') }
  expect(await read()).toMatchObject(missing)
  expect(await read('computer_use')).toMatchObject({ supported: false, error: expect.stringContaining('Computer') })
  // A name that every object inherits must not pass as a tool, which a lookup in a plain object
  // would allow.
  await expect(read('constructor')).rejects.toMatchObject({ code: 'INVALID_PAYLOAD' })
  await expect(change('remove', '0')).rejects.toMatchObject({ code: 'INVALID_PAYLOAD' })
})
