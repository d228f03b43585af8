/*
 * Has the raster module decode an image and copies the result out of its memory. `decodeImage`
 * repeats neither the check of the wanted size nor that of the input length, so callers run those
 * first. Status, pointer and words must agree before pixels are taken, and taking them frees the
 * module's buffer.
 */
import { MAX_ENCODED_IMAGE_BYTES, MAX_FRAME_SIDE } from '../contracts/limits.ts'
import type { ModuleObject } from '../contracts/loaders.ts'
import { type LentMemory, readWords } from '../contracts/module-memory.ts'
import { callModule, isPicture, takePixels } from './module-answers.ts'

export interface DecodedImage {
  status: number
  /** Width and height come first, and the number of bytes last. */
  words: Uint32Array<ArrayBuffer>
  pixels: Uint8Array<ArrayBuffer>
}

const INFO_WORDS = 9
const STATUSES: readonly unknown[] = [0, 1, 2, 3, 5]

/** Either no size is wanted, or both sides. */
export function requireSampleDemand(minWidth: number, minHeight: number): void {
  const isSide = (side: number): boolean => Number.isInteger(side) && side >= 0 && side <= MAX_FRAME_SIDE
  // The last comparison refuses a single zero: 0 and 0 pass, as do 100 and 100, but 0 and 100
  // throw.
  if (!isSide(minWidth) || !isSide(minHeight) || (minWidth === 0) !== (minHeight === 0)) {
    throw new Error('Invalid decode sample demand')
  }
}

/** The answer to what the module needn't see. */
export function untouchedImage({ length }: Uint8Array): DecodedImage | undefined {
  if (length > 0 && length <= MAX_ENCODED_IMAGE_BYTES) return undefined
  return { status: length === 0 ? 1 : 3, words: new Uint32Array(INFO_WORDS), pixels: new Uint8Array() }
}

export function decodeImage(
  module: ModuleObject,
  memory: LentMemory,
  encoded: Uint8Array,
  minSize: readonly number[],
): DecodedImage {
  const input = memory.copyIn(encoded)
  // The first slot receives the pointer and the other nine the info words, which therefore start 4
  // bytes further on.
  const slots = memory.slots(1 + INFO_WORDS)
  const entry = minSize.length > 0 ? 'qo_image_decode_sized' : 'qo_image_decode'
  const status = callModule(module, entry, input, encoded.length, ...minSize, slots, slots + 4)
  const pointer = readWords(module, slots, 1)[0]!
  const words = readWords(module, slots + 4, INFO_WORDS)
  // A failed decode must leave pointer and words at zero, since nothing would free a buffer that
  // came with it.
  const isEmpty = pointer === 0 && words.every((word) => word === 0)
  if (status === undefined || !STATUSES.includes(status) || (status !== 0 && !isEmpty)) {
    throw new Error('Invalid decoder ownership')
  }
  if (status !== 0) return { status, words, pixels: new Uint8Array() }
  const range = { pointer, byteLength: words[8]! }
  if (!isPicture(module, range, words[0]!, words[1]!)) throw new Error('Invalid decoder allocation')
  return { status, words, pixels: takePixels(module, range) }
}
