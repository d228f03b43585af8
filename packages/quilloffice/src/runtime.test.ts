/*
 * Tests that a runtime entry can be started once, that its raster components are independent, and
 * that a failed start uses up the entry too. Scripted modules stand in for the real engine.
 */
import { expect, test } from 'vitest'
import type { KernelModule } from './contracts/kernel.ts'
import type { CompiledModules, EngineLoaders } from './contracts/loaders.ts'
import { EMPTY_MODULE, scriptedModule } from './contracts/scripted-module.fixture.ts'
import { createRuntimeEntry } from './runtime.ts'

const loaders: EngineLoaders = {
  kernel: async () => ({}) as KernelModule,
  // Builds a new module per call, which createRaster needs because a component refuses a module
  // that is already owned.
  raster: async () => scriptedModule({ _qo_skia_abi: () => 4 }),
  text: async () => scriptedModule({ _qo_hb_version: () => 0x0e0500 }),
}
const modules: CompiledModules = { kernel: EMPTY_MODULE, raster: EMPTY_MODULE, text: EMPTY_MODULE }
const AGAIN = 'Playback runtime already initialized in this module; use a new host Worker'

test('the engine starts once, with a component of each kind and more when they are wanted', async () => {
  const start = createRuntimeEntry(loaders)
  const { raster, createRaster } = await start(modules)
  const other = await createRaster()
  raster.invalidate()
  expect(other.invalid).toBe(false)
  await expect(start(modules)).rejects.toThrow(AGAIN)
})

test('nothing but compiled code starts the engine, and no failure gives a second try', async () => {
  const start = createRuntimeEntry(loaders)
  // Kernel and text are both wrong here, and the error names the kernel because it is checked
  // first.
  const bytes = new Uint8Array() as unknown as WebAssembly.Module
  await expect(start({ ...modules, kernel: bytes, text: bytes })).rejects.toThrow(
    new TypeError('Expected explicit compiled kernel module'),
  )
  // Good modules no longer help, as the claim was made before the check that failed.
  await expect(start(modules)).rejects.toThrow(AGAIN)
  // Each entry keeps its own claim, so this one gets as far as the version test.
  const broken = createRuntimeEntry({ ...loaders, text: async () => scriptedModule({ _qo_hb_version: () => 1 }) })
  await expect(broken(modules)).rejects.toThrow('Shaping component version mismatch')
})
