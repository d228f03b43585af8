import type { KernelModule } from './kernel.ts'

/** What runs of a compiled module. Places in its memory are counted in bytes. */
export interface ModuleObject {
  readonly exports: Readonly<Record<string, ModuleFunction | undefined>>
  /** The whole memory, seen anew each time: when it grows, former views end. */
  readonly bytes: Uint8Array<ArrayBuffer>
  readonly words: Uint32Array<ArrayBuffer>
  /** Answers 0 when there is no room. */
  malloc(byteLength: number): number
  free(pointer: number): void
}

export type ModuleFunction = (...values: number[]) => number | undefined

/** Brings a module to life. What it may import is up to whoever hands in `instantiate`. */
export type ModuleLoader = (
  compiled: WebAssembly.Module,
  instantiate: (imports: WebAssembly.Imports) => WebAssembly.Instance,
) => Promise<ModuleObject>

/** How the engine's modules come to life. */
export interface EngineLoaders {
  kernel(compiled: WebAssembly.Module): Promise<KernelModule>
  raster: ModuleLoader
  text: ModuleLoader
}

/** The engine's code: compiled, never an address or bytes. */
export interface CompiledModules {
  kernel: WebAssembly.Module
  raster: WebAssembly.Module
  text: WebAssembly.Module
}
