/*
 * Sends a frame to the raster module's picking function and returns the words it answers with. The
 * module writes a pointer and a word count into two lent slots; both are checked before the reply
 * is read, and the reply is then freed. A failure status must come with neither.
 */
import type { ModuleObject } from '../contracts/loaders.ts'
import { isInside, type LentMemory, readWords } from '../contracts/module-memory.ts'
import { callModule, isFrameStatus } from './module-answers.ts'

export interface PickReply {
  status: number
  words: Uint32Array<ArrayBuffer>
}

export const MAX_PICK_FRAME_WORDS = 10 + 4096 * 2 + 262_144 * 7 + 4096 * 4 + 8192 * 4 + 65_536 * 5 + 64 * 3
const MIN_PICK_FRAME_WORDS = 10
const MIN_REPLY_WORDS = 7
const MAX_REPLY_WORDS = 7 + 64 * (2048 * 2 + 257)

export function isPickFrameLength({ length }: Uint32Array): boolean {
  return length >= MIN_PICK_FRAME_WORDS && length <= MAX_PICK_FRAME_WORDS
}

/** Asks the module what lies at a place. `isHeld` says whether the component still has the module. */
export function pickObjects(
  module: ModuleObject,
  memory: LentMemory,
  frame: Uint32Array,
  isHeld: () => boolean,
): PickReply {
  const words = memory.copyIn(frame)
  const slots = memory.slots(2)
  const status = callModule(module, '_qo_skia_pick', words, frame.length, slots, slots + 4)
  const [pointer = 0, count = 0] = readWords(module, slots, 2)
  if (!isFrameStatus(status) || (status !== 0 && (pointer !== 0 || count !== 0))) {
    throw new Error('Invalid picking ownership')
  }
  if (status !== 0) return { status, words: new Uint32Array() }
  const range = { pointer, byteLength: count * 4 }
  const isCount = count >= MIN_REPLY_WORDS && count <= MAX_REPLY_WORDS
  // `isHeld` is asked after the call, as the component may have lost the module meanwhile. A reply
  // that overlaps lent memory, such as the frame itself, is refused, because freeing it here would
  // release what was only lent.
  const isSound = isHeld() && isCount && pointer % 4 === 0 && isInside(module, range) && !memory.overlaps(range)
  if (!isSound) throw new Error('Invalid picking output')
  // Read before the free, after which the module may reuse that memory.
  const found = readWords(module, pointer, count)
  callModule(module, '_qo_skia_free', pointer)
  return { status, words: found }
}
