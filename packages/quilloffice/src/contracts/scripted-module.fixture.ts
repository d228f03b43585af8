import type { ModuleFunction, ModuleLoader, ModuleObject } from './loaders.ts'

/** WebAssembly without anything in it. */
export const EMPTY_MODULE = new WebAssembly.Module(Uint8Array.of(0, 0x61, 0x73, 0x6d, 1, 0, 0, 0))

export interface ScriptedModule extends ModuleObject {
  exports: Record<string, ModuleFunction | undefined>
  /** What is allocated now. */
  readonly lent: Set<number>
  /** Allocates words, and writes where they are into two slots. */
  handOut(words: readonly number[], slots: number, unit?: number): void
}

/** A module whose functions a test writes, over real memory. */
export function scriptedModule(exports: Record<string, ModuleFunction> = {}): ScriptedModule {
  const memory = new ArrayBuffer(4 * 1024 * 1024)
  const lent = new Set<number>()
  let next = 64
  const module: ScriptedModule = {
    exports,
    lent,
    bytes: new Uint8Array(memory),
    words: new Uint32Array(memory),
    malloc(byteLength) {
      const pointer = next
      next += Math.ceil(byteLength / 16) * 16
      lent.add(pointer)
      return pointer
    },
    free: (pointer) => void lent.delete(pointer),
    handOut(words, slots, unit = 1) {
      const pointer = module.malloc(words.length * 4)
      module.words.set(words, pointer / 4)
      module.words.set([pointer, words.length * unit], slots / 4)
    },
  }
  return module
}

export function loaderOf(module: ModuleObject): ModuleLoader {
  return async () => module
}
