import type { EngineLoaders } from '@quillstead/quilloffice/contracts/loaders'
import { createRuntimeEntry } from '@quillstead/quilloffice/runtime'
import { createKernel } from './kernel/kernel.ts'
import { loadRaster } from './raster/load-raster.ts'
import { loadText } from './text/load-text.ts'

// The engine as pages get it: built into one file, which their worker imports.

export * from '@quillstead/quilloffice/index'

const engineLoaders: EngineLoaders = { kernel: createKernel, raster: loadRaster, text: loadText }
export const createPlaybackRuntime = createRuntimeEntry(engineLoaders)
