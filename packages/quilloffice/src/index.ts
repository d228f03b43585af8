// All that the built engine offers to the worker that hosts it.

export * from './contracts/errors.ts'
export { PresentationEditor } from './editor-client/presentation-editor.ts'
export { PresentationEditorPage } from './editor-client/presentation-editor-page.ts'
export { AuthorPlayback, SourcePlayback } from './playback-client/playback.ts'
export { PlaybackExecution } from './playback-client/playback-execution.ts'
export { WasmPlayback } from './playback-client/wasm-playback.ts'
export { RasterComponent } from './raster-component/raster-component.ts'
export { RasterExecution } from './raster-component/raster-execution.ts'
export { createRuntimeEntry } from './runtime.ts'
export { ShapingComponent } from './text-component/shaping-component.ts'
