/*
 * Loads raster.wasm from the disk and puts its raw exports behind the interface of a raster
 * backend. Frames and images are copied into the module's memory, and finished pixels are copied
 * out of it. rasterImages does this in one go; beginRaster returns an execution, to be stepped
 * until it is complete, then taken and closed.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { RasterBackend, RasterReply, SteppedRaster } from '@quillstead/quilloffice/contracts/components'
import type { ModuleObject } from '@quillstead/quilloffice/contracts/loaders'
import { loadRaster } from './load-raster.ts'

/** The raster module as the kernel uses it, without the tests that the client makes. */
export async function openTestRaster(): Promise<RasterBackend> {
  const compiled = new WebAssembly.Module(readFileSync(path.join(import.meta.dirname, 'raster.wasm')))
  const module = await loadRaster(compiled, (imports) => new WebAssembly.Instance(compiled, imports))
  const call = (name: string, ...values: number[]): number => module.exports[name]!(...values)!

  function rasterImages(frame: Uint32Array, images: Uint8Array): RasterReply {
    // The 8 bytes of the slots are two words, into which the module writes where the pixels are
    // and how many bytes they have.
    const [words, bytes, slots] = [copyIn(module, frame), copyIn(module, images), module.malloc(8)]
    const status = call('_qo_skia_raster_images', words, frame.length, bytes, images.length, slots, slots + 4)
    // The slots are read for status 0 alone. What was copied in is freed after either outcome, and
    // only once the reply has been taken out.
    const reply = status === 0 ? takeOut(module, frame, slots) : { status, pixels: new Uint8Array() }
    for (const pointer of [words, bytes, slots]) module.free(pointer)
    return reply
  }

  return {
    rasterImages,
    raster: (frame) => rasterImages(frame, new Uint8Array()),
    beginRaster(frame, images = new Uint8Array()) {
      const [words, bytes, slots] = [copyIn(module, frame), copyIn(module, images), module.malloc(8)]
      const status = call('_qo_skia_raster_begin', words, frame.length, bytes, images.length, 1, slots)
      if (status !== 0) return { status, pixels: new Uint8Array() }
      // The first slot holds the task only until the next step, which writes there whether the
      // drawing is complete. So it is read at once and kept.
      const task = module.words[slots / 4]!
      const execution: SteppedRaster = {
        closed: false,
        complete: false,
        step(units = 1) {
          return { status: call('_qo_skia_raster_step', task, units, slots), complete: module.words[slots / 4] === 1 }
        },
        take() {
          call('_qo_skia_raster_take', task, slots, slots + 4)
          // The slots now hold pointer and length, as after a drawing in one go. They have to stay
          // allocated for as long as the execution is used.
          return takeOut(module, frame, slots)
        },
        close: () => void module.exports._qo_skia_raster_drop!(task),
      }
      return { status: 0, execution }
    },
    pick() {
      throw new Error('Nobody picks')
    },
    invalidate() {},
  }
}

function copyIn(module: ModuleObject, content: Uint32Array | Uint8Array): number {
  // Without images the content is empty, and malloc is still asked for 4 bytes instead of none.
  const pointer = module.malloc(Math.max(4, content.byteLength))
  // Offset and length matter when the array is a view of part of a larger buffer. `bytes` is asked
  // for after malloc, since growing the memory detaches older views.
  module.bytes.set(new Uint8Array(content.buffer, content.byteOffset, content.byteLength), pointer)
  return pointer
}

function takeOut(module: ModuleObject, frame: Uint32Array, slots: number): RasterReply {
  const [pointer = 0, length = 0] = module.words.slice(slots / 4, slots / 4 + 2)
  // slice copies, so the pixels remain after the module's own are freed in the next line. With
  // subarray they would lie in freed memory.
  const pixels = module.bytes.slice(pointer, pointer + length)
  module.exports._qo_skia_free!(pointer)
  return { status: 0, width: frame[2], height: frame[3], pixels }
}
