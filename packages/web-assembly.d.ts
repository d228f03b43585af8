// What all runtimes know of WebAssembly. The types of Node leave it out.

declare namespace WebAssembly {
  class Module {
    constructor(bytes: Uint8Array<ArrayBuffer>)
    static imports(module: Module): { module: string; name: string; kind: string }[]
  }
  class Instance {
    constructor(module: Module, imports?: Imports)
    readonly exports: Record<string, unknown>
  }
  class Memory {
    readonly buffer: ArrayBuffer
    /** By pages of 64 KiB. Former views of the buffer end. */
    grow(pages: number): number
  }
  type Imports = Record<string, Record<string, unknown>>
}
