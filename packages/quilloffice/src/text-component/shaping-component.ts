/*
 * Sends batches of text runs to a WebAssembly module for shaping, measuring, outlines or carets,
 * and packs the answers into one array of words. The batch methods for font bytes and those for
 * registered handles meet in one private method, which lends the call its memory, takes the runs
 * of the frame one by one and frees the memory at the end. A busy flag and a module field that
 * turns null guard the way in. An error thrown during the work, or a fatal status, ends the
 * component for good.
 */
import type { ShapingBackend } from '../contracts/components.ts'
import { MAX_INPUT_BYTES } from '../contracts/limits.ts'
import type { ModuleLoader, ModuleObject } from '../contracts/loaders.ts'
import { clearWords, isInside, LentMemory, type MemoryRange, readWords } from '../contracts/module-memory.ts'
import { openTextModule } from './open-text-module.ts'
import { ResidentFonts } from './resident-fonts.ts'
import {
  CARET,
  ENGINE_VERSION,
  MAX_LANGUAGE,
  MEASURE,
  OUTLINE,
  requireFrame,
  runsOf,
  SHAPE,
  type TextOperation,
  type TextRun,
} from './transport.ts'

/**
 * The only way into a text module: keeps fonts in its memory, and works on many runs of text in one call. A module that does
 * anything wrong is never called again.
 */
export class ShapingComponent implements ShapingBackend {
  /**
   * Null once the component is invalid. Nothing sets it again, so going on takes a new component.
   */
  #module: ModuleObject | null
  /**
   * Calls are synchronous, so only a call made from inside a running one can find this set.
   */
  #isBusy = false
  readonly #fonts = new ResidentFonts()

  private constructor(module: ModuleObject) {
    this.#module = module
  }

  static async create(factory: ModuleLoader, compiled: WebAssembly.Module): Promise<ShapingComponent> {
    const module = await openTextModule(factory, compiled)
    // Frames carry the same number in their third word, so the module has to agree with it before
    // an instance exists.
    if (call(module, '_qo_hb_version') !== ENGINE_VERSION) throw new Error('Shaping component version mismatch')
    return new ShapingComponent(module)
  }

  get invalid(): boolean {
    return this.#module === null
  }

  invalidate(): void {
    this.#fonts.forget()
    this.#module = null
  }

  registerFont(font: Uint8Array): number {
    const module = this.#requireIdle()
    return this.#orInvalidate(() => this.#fonts.add(module, font))
  }

  unregisterFont(handle: number): void {
    // Tested outside #orInvalidate, so an unknown handle throws but leaves the component usable.
    if (!this.#module || this.#isBusy || !this.#fonts.get(handle)) throw new Error('Unknown resident font')
    const module = this.#module
    this.#orInvalidate(() => this.#fonts.remove(module, handle))
  }

  shapeBatch(font: Uint8Array, frame: Uint32Array): Uint32Array {
    return this.#run(SHAPE, font, frame)
  }

  measureBatch(font: Uint8Array, frame: Uint32Array): Uint32Array {
    return this.#run(MEASURE, font, frame)
  }

  outlineBatch(font: Uint8Array, frame: Uint32Array): Uint32Array {
    return this.#run(OUTLINE, font, frame)
  }

  caretBatch(font: Uint8Array, frame: Uint32Array): Uint32Array {
    return this.#run(CARET, font, frame)
  }

  shapeRegistered(handle: number, frame: Uint32Array): Uint32Array {
    return this.#run(SHAPE, handle, frame)
  }

  measureRegistered(handle: number, frame: Uint32Array): Uint32Array {
    return this.#run(MEASURE, handle, frame)
  }

  outlineRegistered(handle: number, frame: Uint32Array): Uint32Array {
    return this.#run(OUTLINE, handle, frame)
  }

  caretRegistered(handle: number, frame: Uint32Array): Uint32Array {
    return this.#run(CARET, handle, frame)
  }

  /** Memory is given back on the module that was used, also when it is used for the last time. */
  #run(operation: TextOperation, font: Uint8Array | number, frame: Uint32Array): Uint32Array {
    // Stands before the try, because a call refused as busy must not reach the finally that clears
    // the flag of the call still running.
    const module = this.#requireIdle()
    const memory = new LentMemory(module, () => true, 'Shaping input allocation failed')
    this.#isBusy = true
    try {
      // The memory is freed inside this guard, so an error while freeing invalidates the component
      // too.
      return this.#orInvalidate(() => {
        try {
          return this.#answer(module, memory, operation, font, frame)
        } finally {
          memory.free()
        }
      })
    } finally {
      this.#isBusy = false
    }
  }

  #answer(
    module: ModuleObject,
    memory: LentMemory,
    operation: TextOperation,
    font: Uint8Array | number,
    frame: Uint32Array,
  ): Uint32Array {
    const resident = typeof font === 'number' ? this.#fonts.get(font) : undefined
    // An unknown handle counts as 0 bytes and is refused below like an empty font.
    const fontBytes = typeof font === 'number' ? (resident?.byteLength ?? 0) : font.length
    if (fontBytes < 1 || fontBytes > MAX_INPUT_BYTES) throw new Error('Invalid shaping transport frame')
    requireFrame(frame, operation)
    // Allocated once and used again by each run. The request area is as large as the whole frame,
    // so the request of any run fits.
    const places: RunPlaces = {
      font: resident ?? { pointer: memory.copyIn(font as Uint8Array), byteLength: fontBytes },
      slots: memory.slots(2),
      request: memory.allocate(frame.byteLength),
      language: operation.hasLanguage ? memory.allocate(MAX_LANGUAGE + 1) : 0,
    }

    const replies: Uint32Array[] = []
    // The two words in front of the replies: a status and the number of replies.
    let length = 2
    for (const run of runsOf(frame, operation)) {
      const index = replies.length
      // The last 1 is the length word in front of each reply. When measuring, maxReply is 2 + 256
      // * 91 = 23298, so the first run has room for 23295 words; after a reply of 90 words, length
      // is 93 and the next has 23204.
      const reply = runModule(module, operation, places, run, operation.maxReply - length - 1)
      if (typeof reply === 'number') {
        // Drops the module for later calls, yet the caller still gets the status. #run holds its
        // own reference, with which it frees the memory.
        if (isFatalStatus(reply)) this.invalidate()
        // A failed run ends the batch: the answer is its status and its index, without the replies
        // before it.
        return Uint32Array.of(reply, index)
      }
      replies.push(reply)
      length += 1 + reply.length
    }
    return joinReplies(replies, length)
  }

  #requireIdle(): ModuleObject {
    if (!this.#module || this.#isBusy) throw new Error('Shaping instance unavailable')
    return this.#module
  }

  /**
   * Any error in the body costs the module, also one about a malformed frame.
   */
  #orInvalidate<Result>(body: () => Result): Result {
    try {
      return body()
    } catch (error) {
      this.invalidate()
      throw error
    }
  }
}

/** Where the module finds what it needs, and where it tells what came of it. */
interface RunPlaces {
  font: MemoryRange
  slots: number
  request: number
  language: number
}

const TOO_MUCH = 4
const MAX_STATUS = 6

function isFatalStatus(status: number): boolean {
  return status === 2 || status === 6
}

/** Answers the words, or a status when there are none or more than there is room for. */
function runModule(
  module: ModuleObject,
  { entry, hasLanguage, minReply, maxReply }: TextOperation,
  { font, slots, request, language }: RunPlaces,
  run: TextRun,
  room: number,
): Uint32Array | number {
  if (hasLanguage) module.bytes.set(run.language, language)
  module.words.set(run.request, request / 4)
  // Cleared before each call, so that a pointer left by the run before can't pass for a new reply.
  clearWords(module, slots, 2)
  const spoken = hasLanguage ? [language, run.language.length] : []
  const given = [font.pointer, font.byteLength, request, run.request.length, ...spoken, slots, slots + 4]
  const status = call(module, entry, ...given)
  const [pointer = 0, count = 0] = readWords(module, slots, 2)
  const isStatus = status !== undefined && Number.isInteger(status) && status >= 0 && status <= MAX_STATUS
  // Only status 0 may come with a reply. Any other has to leave both slots at 0, or it would be
  // unclear who frees the memory.
  if (!isStatus || (status !== 0 && (pointer !== 0 || count !== 0))) {
    throw new Error('Invalid shaping status or ownership')
  }
  if (status !== 0) return status
  try {
    const isReply = pointer % 4 === 0 && count >= minReply && count <= maxReply
    if (!isReply || !isInside(module, { pointer, byteLength: count * 4 })) {
      throw new Error('Invalid shaping result allocation')
    }
    // The count is within the limit of the operation here, but earlier runs may have used up the
    // room. This status isn't fatal.
    return count > room ? TOO_MUCH : readWords(module, pointer, count)
  } finally {
    if (pointer !== 0) call(module, '_qo_hb_free', pointer)
  }
}

function joinReplies(replies: readonly Uint32Array[], length: number): Uint32Array {
  // Word 0 stays 0, the status of success. Replies of 6 and 8 words make 18 words: their lengths
  // stand at 2 and 9.
  const words = new Uint32Array(length)
  words[1] = replies.length
  let at = 2
  for (const reply of replies) {
    words[at] = reply.length
    words.set(reply, at + 1)
    at += 1 + reply.length
  }
  return words
}

function call(module: ModuleObject, name: string, ...values: number[]): number | undefined {
  const exported = module.exports[name]
  if (!exported) throw new Error(`Missing shaping function: ${name}`)
  return exported(...values)
}
