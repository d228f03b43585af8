/*
 * Checks frames and encoded images, runs them through a WebAssembly module and hands back pixels,
 * picked words or decoded pictures. Drawing, picking and decoding first make sure that the
 * component is idle and that the module offers what is needed, then run inside #work, which lends
 * module memory for that one call. beginRaster instead passes the module to a RasterExecution,
 * which keeps the component busy until it calls finish. Two fields carry the state between calls:
 * #module, which turns null for good when something breaks, and #isBusy.
 */
import type { BeginRasterReply, ImageDecoderComponent, RasterBackend, RasterReply } from '../contracts/components.ts'
import { MAX_FRAME_IMAGE_BYTES } from '../contracts/limits.ts'
import type { ModuleLoader, ModuleObject } from '../contracts/loaders.ts'
import { isIndependent, LentMemory, readWords } from '../contracts/module-memory.ts'
import { type DecodedImage, decodeImage, requireSampleDemand, untouchedImage } from './decoding.ts'
import {
  CLIPS,
  COMPOSITING,
  ELLIPTIC_GRADIENTS,
  type FrameExtension,
  GRADIENT_PLANES,
  isFrameLength,
  isSteppedFrameLength,
  OFFICE_GRADIENTS,
  OPACITY_GROUPS,
  OUTER_SHADOWS,
  RECT_GRADIENTS,
  SNAPSHOT_SCOPES,
  STEPPED_FRAME_EXTENSIONS,
  WHOLE_FRAME_EXTENSIONS,
} from './extensions.ts'
import { callModule, isFatalStatus, isFrameStatus, isPicture, rejected, takePixels } from './module-answers.ts'
import { openRasterModule } from './open-raster-module.ts'
import { isPickFrameLength, type PickReply, pickObjects } from './picking.ts'
import { RasterExecution } from './raster-execution.ts'

/**
 * What _qo_skia_abi has to return exactly; create refuses any other number, higher ones included.
 */
const INTERFACE_NUMBER = 4

/** Modules that belong to a component of this worker. */
const owned = new WeakSet<ModuleObject>()

/**
 * The only way into a raster module: copies what it gets and what comes out, tests every answer, and does one thing at a time.
 * A module that does anything wrong is never called again.
 */
export class RasterComponent implements RasterBackend, ImageDecoderComponent {
  /**
   * Null once the component has ended. No method sets it again, so the way on is a new component
   * from create.
   */
  #module: ModuleObject | null
  /**
   * True while #work runs its body, and from beginRaster until the execution calls finish, which
   * can span many separate calls from outside.
   */
  #isBusy = false

  private constructor(module: ModuleObject) {
    this.#module = module
  }

  /**
   * The module is marked as owned before its interface number is asked for, so one that fails the
   * number test stays claimed too. A loader has to give a fresh module for each component.
   */
  static async create(factory: ModuleLoader, compiled: WebAssembly.Module): Promise<RasterComponent> {
    const module = await openRasterModule(factory, compiled)
    if (owned.has(module)) throw new Error('Raster module already owned')
    owned.add(module)
    if (callModule(module, '_qo_skia_abi') !== INTERFACE_NUMBER) throw new Error('Raster component ABI mismatch')
    return new RasterComponent(module)
  }

  get invalid(): boolean {
    return this.#module === null
  }

  invalidate(): void {
    this.#module = null
  }

  /**
   * Needs the probe to answer 1 and all four step functions to be exported; with one of them
   * absent the answer is false.
   */
  get supportsExecution(): boolean {
    const steps = ['begin', 'step', 'take', 'drop'].map((step) => `_qo_skia_raster_${step}`)
    return this.#has('_qo_skia_execution_abi', [1], ...steps)
  }

  get supportsOuterShadows(): boolean {
    return this.#has(OUTER_SHADOWS.probe)
  }

  get supportsSnapshotScopes(): boolean {
    return this.#has(SNAPSHOT_SCOPES.probe)
  }

  get supportsOpacityGroups(): boolean {
    return this.#has(OPACITY_GROUPS.probe)
  }

  get supportsClips(): boolean {
    return this.#has(CLIPS.probe)
  }

  get supportsRectGradients(): boolean {
    return this.#has(RECT_GRADIENTS.probe)
  }

  get supportsEllipticGradients(): boolean {
    return this.#has(ELLIPTIC_GRADIENTS.probe)
  }

  get supportsOfficeGradients(): boolean {
    return this.#has(OFFICE_GRADIENTS.probe)
  }

  get supportsGradientPlanes(): boolean {
    return this.#has(GRADIENT_PLANES.probe)
  }

  get supportsCompositing(): boolean {
    return this.#has(COMPOSITING.probe)
  }

  /**
   * Version 1 and version 2 both draw images, but only version 2 counts for supportsImageDomains,
   * which frames of format 6 need.
   */
  get supportsImages(): boolean {
    return this.#has('_qo_skia_images_abi', [1, 2], '_qo_skia_raster_images')
  }

  get supportsImageDomains(): boolean {
    return this.#has('_qo_skia_images_abi', [2], '_qo_skia_raster_images')
  }

  get supportsPicking(): boolean {
    return this.#has('_qo_skia_pick_abi', [1], '_qo_skia_pick')
  }

  get supportsDecode(): boolean {
    return this.#has('qo_image_decode_abi', [1], 'qo_image_decode')
  }

  raster(frame: Uint32Array): RasterReply {
    return this.#draw(frame)
  }

  rasterImages(frame: Uint32Array, images: Uint8Array): RasterReply {
    if (!this.supportsImages) throw new Error('Raster image extension unavailable')
    if (frame[1] === FORMAT_WITH_DOMAINS && !this.supportsImageDomains) {
      throw new Error('Image source domain extension unavailable')
    }
    return this.#draw(frame, images)
  }

  /**
   * Unusable input throws, while a frame of the wrong length or too many image bytes gets a
   * rejected reply and leaves the component idle. On success the component stays busy until the
   * execution is taken, closed or fails.
   */
  beginRaster(frame: Uint32Array, images?: Uint8Array): BeginRasterReply {
    const module = this.#requireIdle()
    if (!this.supportsExecution) throw new Error('Raster execution extension unavailable')
    // Without images the frame stands in for them, so the test gets two arrays either way.
    if (!isIndependent(module, frame, images ?? frame)) {
      throw new Error('Execution inputs must use independent host ArrayBuffers')
    }
    this.#requireExtensions(frame, STEPPED_FRAME_EXTENSIONS)
    if (!isSteppedFrameLength(frame) || isTooMuch(images)) return rejected(1)
    // Set before begin, because a begin that fails calls finish, which clears the flag. Set
    // afterwards, it would stay true with no execution left to clear it.
    this.#isBusy = true
    const host = {
      module,
      // Compares with the module captured above, so it turns false as soon as the component is
      // invalidated.
      isAlive: () => this.#module === module,
      poison: () => this.invalidate(),
      finish: () => void (this.#isBusy = false),
    }
    const begun = RasterExecution.begin(host, frame, images)
    return typeof begun === 'number' ? rejected(begun) : { status: 0, execution: begun }
  }

  pick(frame: Uint32Array): PickReply {
    const module = this.#requireIdle()
    if (!this.supportsPicking) throw new Error('Picking extension unavailable')
    if (!(frame instanceof Uint32Array) || !isIndependent(module, frame)) {
      throw new Error('Picking input must use an independent host ArrayBuffer')
    }
    if (!isPickFrameLength(frame)) return { status: 1, words: new Uint32Array() }
    return this.#work(module, 'Picking allocation failed', (memory) => {
      const reply = pickObjects(module, memory, frame, () => this.#module === module)
      // Once invalidated, #work no longer sees its module as held and leaves the lent memory
      // alone.
      if (isFatalStatus(reply.status)) this.invalidate()
      return reply
    })
  }

  /** Makes the picture at least that large, if the file has as much. */
  decodeImage(encoded: Uint8Array, minWidth = 0, minHeight = 0): DecodedImage {
    if (!this.supportsDecode) throw new Error('Image decode extension unavailable')
    requireSampleDemand(minWidth, minHeight)
    // Told apart from an ended component, for which #requireIdle on the next line has just one
    // message for both cases.
    if (this.#isBusy) throw new Error('Component busy')
    const module = this.#requireIdle()
    if (!isIndependent(module, encoded)) throw new Error('Encoded image must use an independent host ArrayBuffer')
    // When untouchedImage has an answer, it goes back as it is and no module memory is lent.
    const untouched = untouchedImage(encoded)
    if (untouched) return untouched
    const isSized = minWidth > 0
    // The sized entry has a probe of its own, asked only when a width is demanded, so a module
    // without it can still decode at the default size.
    if (isSized && !this.#has('qo_image_decode_sized_abi', [1], 'qo_image_decode_sized')) {
      throw new Error('Sized image decode extension unavailable')
    }
    return this.#work(module, 'Decode allocation failed', (memory) => {
      const image = decodeImage(module, memory, encoded, isSized ? [minWidth, minHeight] : [])
      if (image.status === 2) this.invalidate()
      return image
    })
  }

  /**
   * Shared by raster and rasterImages; the presence of images, even empty ones, picks the module's
   * entry.
   */
  #draw(frame: Uint32Array, images?: Uint8Array): RasterReply {
    const module = this.#requireIdle()
    if (!isIndependent(module, frame, images ?? frame)) {
      throw new Error('Raster inputs must use independent host ArrayBuffers')
    }
    this.#requireExtensions(frame, WHOLE_FRAME_EXTENSIONS)
    if (!isFrameLength(frame, images !== undefined) || isTooMuch(images)) return rejected(1)
    return this.#work(module, 'Raster input allocation failed', (memory) => {
      const words = memory.copyIn(frame)
      // Two words for the module to fill: the pointer to the pixels at slots and their byte length
      // at slots + 4.
      const slots = memory.slots(2)
      // An empty images array is still an object and so still selects the images entry, with
      // pointer 0 and length 0. Only undefined leads to the plain entry.
      const given = images && [images.length > 0 ? memory.copyIn(images) : 0, images.length]
      const entry = given ? '_qo_skia_raster_images' : '_qo_skia_raster'
      const status = callModule(module, entry, words, frame.length, ...(given ?? []), slots, slots + 4)
      const [pointer = 0, byteLength = 0] = readWords(module, slots, 2)
      // A failing status must leave both slots at zero. Anything else leaves it unclear who owns
      // the memory, so the throw makes #work end the component.
      if (!isFrameStatus(status) || (status !== 0 && (pointer !== 0 || byteLength !== 0))) {
        throw new Error('Invalid raster status or ownership')
      }
      if (isFatalStatus(status)) this.invalidate()
      if (status !== 0) return rejected(status)
      // Words 2 and 3 of the frame are width and height; the result has to match them before its
      // pixels are taken.
      const [, , width = 0, height = 0] = frame
      if (!isPicture(module, { pointer, byteLength }, width, height))
        throw new Error('Invalid raster result allocation')
      return { status, width, height, pixels: takePixels(module, { pointer, byteLength }) }
    })
  }

  #requireIdle(): ModuleObject {
    if (!this.#module || this.#isBusy) throw new Error('Raster instance unavailable')
    return this.#module
  }

  /**
   * Word 1 of the frame is its format, read as 0 when the frame is too short. A format that no
   * extension lists passes here.
   */
  #requireExtensions({ 1: format = 0 }: Uint32Array, extensions: readonly FrameExtension[]): void {
    const missing = extensions.find(({ formats, probe }) => formats.includes(format) && !this.#has(probe))
    if (missing) throw new Error(`Raster ${missing.name} extension unavailable`)
  }

  /**
   * Calls the probe anew each time and gives false for an ended component. A probe that throws
   * ends the component, so even reading one of the supports getters can invalidate it.
   */
  #has(probe: string, versions: readonly number[] = [1], ...functions: readonly string[]): boolean {
    const exports = this.#module?.exports
    if (!exports?.[probe] || !functions.every((name) => exports[name])) return false
    try {
      return versions.includes(exports[probe]()!)
    } catch (error) {
      this.invalidate()
      throw error
    }
  }

  /** Every failure ends the component, and then nothing is cleaned up any more. */
  #work<Result>(module: ModuleObject, allocationFailed: string, body: (memory: LentMemory) => Result): Result {
    const isHeld = (): boolean => this.#module === module
    const memory = new LentMemory(module, isHeld, allocationFailed)
    this.#isBusy = true
    try {
      const result = body(memory)
      // Skipped when the body has invalidated the component after a fatal status. If freeing
      // throws, the catch below ends the component as well.
      if (isHeld()) memory.free()
      return result
    } catch (error) {
      this.invalidate()
      throw error
    } finally {
      this.#isBusy = false
    }
  }
}

const FORMAT_WITH_DOMAINS = 6

/**
 * No images count as 0 bytes, and exactly MAX_FRAME_IMAGE_BYTES is still accepted.
 */
function isTooMuch(images: Uint8Array | undefined): boolean {
  return (images?.length ?? 0) > MAX_FRAME_IMAGE_BYTES
}
