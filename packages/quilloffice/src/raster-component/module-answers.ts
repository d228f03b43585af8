import type { RasterReply } from '../contracts/components.ts'
import { MAX_FRAME_BYTES, MAX_FRAME_SIDE } from '../contracts/limits.ts'
import type { ModuleObject } from '../contracts/loaders.ts'
import { isInside, type MemoryRange } from '../contracts/module-memory.ts'

export function callModule(module: ModuleObject, name: string, ...values: number[]): number | undefined {
  const exported = module.exports[name]
  if (!exported) throw new Error(`Missing raster function: ${name}`)
  return exported(...values)
}

/** 0 is success. Anything else comes with nothing. */
export function isFrameStatus(status: number | undefined): status is number {
  return Number.isInteger(status) && status! >= 0 && status! <= 4
}

/** The module is of no more use. */
export function isFatalStatus(status: number): boolean {
  return status === 2 || status === 4
}

export function rejected(status: number): RasterReply {
  return { status, pixels: new Uint8Array() }
}

/** Whether these bytes of the module are a picture of that size. */
export function isPicture(module: ModuleObject, range: MemoryRange, width: number, height: number): boolean {
  const isSide = (side: number): boolean => side >= 1 && side <= MAX_FRAME_SIDE
  const hasSize = isSide(width) && isSide(height) && range.byteLength === width * height * 4
  return hasSize && range.byteLength <= MAX_FRAME_BYTES && isInside(module, range)
}

/** Copies what the module hands out, and gives it back. */
export function takePixels(module: ModuleObject, { pointer, byteLength }: MemoryRange): Uint8Array<ArrayBuffer> {
  const pixels = module.bytes.slice(pointer, pointer + byteLength)
  callModule(module, '_qo_skia_free', pointer)
  return pixels
}
