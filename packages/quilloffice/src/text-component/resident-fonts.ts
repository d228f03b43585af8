/*
 * Copies fonts into module memory and keeps their ranges by handle, within a limit on count and on
 * total bytes. The map and the byte total change together, and only after a copy has succeeded.
 */
import { MAX_RESIDENT_FONT_BYTES, MAX_RESIDENT_FONTS } from '../contracts/limits.ts'
import type { ModuleObject } from '../contracts/loaders.ts'
import type { MemoryRange } from '../contracts/module-memory.ts'

const MAX_HANDLE = 4_294_967_295

/** Fonts that stay in a module's memory, by handles that are never given twice. */
export class ResidentFonts {
  readonly #fonts = new Map<number, MemoryRange>()
  #byteLength = 0
  #lastHandle = 0

  get(handle: number): MemoryRange | undefined {
    return this.#fonts.get(handle)
  }

  add(module: ModuleObject, font: Uint8Array): number {
    const { length: byteLength } = font
    const hasRoom =
      byteLength >= 1 &&
      this.#byteLength + byteLength <= MAX_RESIDENT_FONT_BYTES &&
      this.#fonts.size < MAX_RESIDENT_FONTS &&
      this.#lastHandle < MAX_HANDLE
    if (!hasRoom) throw new Error('Resident font budget exceeded')
    const pointer = module.malloc(byteLength)
    if (pointer === 0) throw new Error('Resident font allocation failed')
    try {
      // If the copy fails, the allocation is given back and no handle is used up.
      module.bytes.set(font, pointer)
    } catch (error) {
      module.free(pointer)
      throw error
    }
    this.#lastHandle += 1
    this.#byteLength += byteLength
    this.#fonts.set(this.#lastHandle, { pointer, byteLength })
    return this.#lastHandle
  }

  remove(module: ModuleObject, handle: number): void {
    // The handle must be known, so callers look it up with get first.
    const { pointer, byteLength } = this.#fonts.get(handle)!
    module.free(pointer)
    this.#fonts.delete(handle)
    this.#byteLength -= byteLength
  }

  /** Without the module, which is gone. */
  forget(): void {
    // #lastHandle stays: after handles 1 and 2 the next is 3, even with the map empty.
    this.#fonts.clear()
    this.#byteLength = 0
  }
}
