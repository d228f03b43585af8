import type { ModuleObject } from './loaders.ts'

/** The one thing that a module may have of its surroundings. */
export const MEMORY_GROWTH = 'emscripten_resize_heap'

/** A place in a module's memory, in bytes. */
export interface MemoryRange {
  pointer: number
  byteLength: number
}

/**
 * What a component has in its module's memory for one piece of work. The message is for when the module hands out what can't
 * be used.
 */
export class LentMemory {
  readonly #module: ModuleObject
  readonly #isHeld: () => boolean
  readonly #message: string
  #ranges: MemoryRange[] = []

  constructor(module: ModuleObject, isHeld: () => boolean, message: string) {
    this.#module = module
    this.#isHeld = isHeld
    this.#message = message
  }

  allocate(byteLength: number): number {
    const pointer = this.#module.malloc(byteLength)
    const range = { pointer, byteLength }
    const isUsable = pointer % 4 === 0 && isInside(this.#module, range) && !this.overlaps(range)
    if (!this.#isHeld() || !isUsable) throw new Error(this.#message)
    this.#ranges.push(range)
    return pointer
  }

  copyIn(content: Uint8Array | Uint32Array): number {
    const pointer = this.allocate(content.byteLength)
    this.#module.bytes.set(new Uint8Array(content.buffer, content.byteOffset, content.byteLength), pointer)
    return pointer
  }

  /** Words for answers, all 0. */
  slots(count: number): number {
    const pointer = this.allocate(count * 4)
    clearWords(this.#module, pointer, count)
    return pointer
  }

  overlaps({ pointer, byteLength }: MemoryRange): boolean {
    return this.#ranges.some(
      (range) => pointer < range.pointer + range.byteLength && range.pointer < pointer + byteLength,
    )
  }

  free(): void {
    const ranges = this.#ranges
    this.#ranges = []
    for (const { pointer } of ranges) this.#module.free(pointer)
  }
}

export function isInside(module: ModuleObject, { pointer, byteLength }: MemoryRange): boolean {
  return Number.isSafeInteger(pointer) && pointer > 0 && pointer + byteLength <= module.bytes.length
}

export function clearWords(module: ModuleObject, pointer: number, count: number): void {
  module.words.fill(0, pointer / 4, pointer / 4 + count)
}

/** Copies. */
export function readWords(module: ModuleObject, pointer: number, count: number): Uint32Array<ArrayBuffer> {
  return module.words.slice(pointer / 4, pointer / 4 + count)
}

/** What a module may read while it writes: not its own memory, and nothing that others write too. */
export function isIndependent(module: ModuleObject, ...inputs: (Uint8Array | Uint32Array)[]): boolean {
  return inputs.every(({ buffer }) => buffer instanceof ArrayBuffer && buffer !== module.bytes.buffer)
}
