/*
 * Lets a caller draw and check a frame piece by piece. `begin` starts the drawing, the finished
 * reply goes into `begin_validation`, and `step` is then called until it answers true, after which
 * `complete` gives the frame or a refusal. A refusal from preparing is carried along as `failure`.
 */
import type { RasterReply } from '@quillstead/quilloffice/contracts/components'
import type {
  CompletedPlaybackRaster,
  PlaybackRasterValidation,
  PreparedPlaybackRaster,
} from '@quillstead/quilloffice/contracts/kernel'
import { lastFrame, type ShownLayer } from './frames.ts'
import { completedRaster, errorReply, Refusal, renderedRaster } from './replies.ts'
import type { Viewport } from './viewport.ts'

/** A frame that only has to be drawn. */
export interface PreparedFrame {
  /** To be drawn one after the other. */
  groups: ShownLayer[][]
  viewport: Viewport
  metadata: string
}

/** The same frame for whoever wants to stop in between. */
export function steppedFrame(prepared: PreparedFrame | Refusal): PreparedPlaybackRaster {
  // Reached with a refusal only if a caller goes on in spite of `failure`, so it throws.
  const requireFrame = (): PreparedFrame => {
    if (prepared instanceof Refusal) throw prepared
    return prepared
  }
  return {
    failure: prepared instanceof Refusal ? errorReply(prepared) : '',
    begin(raster) {
      const { groups, viewport } = requireFrame()
      // The lower groups are drawn at once in here, and only the last one is left to be drawn in
      // steps. If a lower one fails, its reply is returned in place of an execution.
      const frame = lastFrame(groups, viewport, raster)
      return 'words' in frame ? raster.beginRaster(frame.words, frame.images) : frame
    },
    begin_validation: (reply) => new FrameValidation(reply as RasterReply, requireFrame()),
    free() {},
  }
}

/**
 * That is 16384 pixels, a multiple of 4 bytes, so whole units always end between two pixels.
 */
const BYTES_OF_A_UNIT = 64 * 1024

/** Looks through the drawn frame: the background leaves nothing transparent. */
export class FrameValidation implements PlaybackRasterValidation {
  failed: boolean
  readonly #metadata: string
  readonly #pixels: Uint8Array
  #next = 0

  constructor({ pixels }: RasterReply, { viewport, metadata }: PreparedFrame) {
    // A copy, so later changes to the reply's bytes don't reach the frame that was checked.
    this.#pixels = pixels.slice()
    this.#metadata = metadata
    this.failed = pixels.length !== viewport.width * viewport.height * 4
  }

  step(workUnits: number): boolean {
    const end = Math.min(this.#pixels.length, this.#next + workUnits * BYTES_OF_A_UNIT)
    // Alpha is the last of the four bytes, hence the 3. One pixel that isn't opaque is enough, and
    // `failed` is never set back by later steps.
    for (let alpha = this.#next + 3; alpha < end; alpha += 4) if (this.#pixels[alpha] !== 255) this.failed = true
    this.#next = end
    return end === this.#pixels.length
  }

  complete(): CompletedPlaybackRaster {
    if (!this.failed) return completedRaster(renderedRaster(this.#metadata, this.#pixels), false)
    const refusal = new Refusal('raster_failed', 'The drawn frame is damaged')
    // A damaged frame also marks the backend as no longer usable, unlike the good frame above.
    return completedRaster(renderedRaster(errorReply(refusal)), true)
  }

  free(): void {}
}
