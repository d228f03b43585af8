import type { ModuleFunction, ModuleObject } from '@quillstead/quilloffice/contracts/loaders'

/** What the client sees of an instance. `more` takes the place of exports of the same names. */
export function moduleObject(
  { exports }: WebAssembly.Instance,
  more: Readonly<Record<string, ModuleFunction>> = {},
): ModuleObject {
  const memory = exports.memory as WebAssembly.Memory
  const functions = exports as Record<string, ModuleFunction>
  return {
    exports: { ...functions, ...more },
    get bytes() {
      return new Uint8Array(memory.buffer as ArrayBuffer)
    },
    get words() {
      return new Uint32Array(memory.buffer as ArrayBuffer)
    },
    malloc: (byteLength) => functions.malloc!(byteLength)! >>> 0,
    free: (pointer) => void functions.free!(pointer),
  }
}
