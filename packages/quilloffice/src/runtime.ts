/*
 * Loads the three engine modules and puts the runtime together from them. The returned starter
 * checks the compiled code, loads the kernel, then opens one raster and one shaping component side
 * by side. Playback, editor and editor pages share the one kernel, while createRaster and
 * createShaping load a further module each time.
 */
import type { KernelModule } from './contracts/kernel.ts'
import type { CompiledModules, EngineLoaders } from './contracts/loaders.ts'
import { PresentationEditor } from './editor-client/presentation-editor.ts'
import { PresentationEditorPage } from './editor-client/presentation-editor-page.ts'
import { WasmPlayback } from './playback-client/wasm-playback.ts'
import { RasterComponent } from './raster-component/raster-component.ts'
import { ShapingComponent } from './text-component/shaping-component.ts'

/** The office engine at work. */
export interface PlaybackRuntime {
  playback: WasmPlayback
  editor: PresentationEditor
  createEditorPage(): PresentationEditorPage
  raster: RasterComponent
  shaping: ShapingComponent
  /** Others, with a memory of their own. */
  createRaster(): Promise<RasterComponent>
  createShaping(): Promise<ShapingComponent>
}

/** Brings the engine to life, once in a worker: whoever wants a fresh one takes a fresh worker. */
export type CreatePlaybackRuntime = (modules: CompiledModules) => Promise<PlaybackRuntime>

export function createRuntimeEntry(loaders: EngineLoaders): CreatePlaybackRuntime {
  // Belongs to this one entry and is never reset, not even when the start fails.
  let isClaimed = false

  return async (modules) => {
    if (isClaimed) throw new Error('Playback runtime already initialized in this module; use a new host Worker')
    // Set before the first await, so a second call made while the first is still loading is
    // refused as well.
    isClaimed = true
    const { kernel: kernelCode, raster: rasterCode, text: textCode } = modules
    requireCompiled('kernel', kernelCode)
    requireCompiled('raster', rasterCode)
    requireCompiled('text', textCode)

    const kernel: KernelModule = await loaders.kernel(kernelCode)
    const createRaster = (): Promise<RasterComponent> => RasterComponent.create(loaders.raster, rasterCode)
    const createShaping = (): Promise<ShapingComponent> => ShapingComponent.create(loaders.text, textCode)
    // If either component fails, the whole start rejects and no runtime is handed out.
    const [raster, shaping] = await Promise.all([createRaster(), createShaping()])
    return {
      playback: new WasmPlayback(kernel),
      editor: new PresentationEditor(kernel),
      createEditorPage: () => new PresentationEditorPage(kernel),
      raster,
      shaping,
      createRaster,
      createShaping,
    }
  }
}

/**
 * Raw bytes are refused too; the caller has to compile them beforehand.
 */
function requireCompiled(field: string, value: unknown): void {
  if (!(value instanceof WebAssembly.Module)) throw new TypeError(`Expected explicit compiled ${field} module`)
}
