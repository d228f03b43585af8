/*
 * Holds one page of a presentation and answers requests about it as JSON. `prepare` checks the
 * file and draws the layers, and must succeed before anything else is accepted. After that
 * `render` gives a frame at once, while `prepare_render` gives the same frame to be drawn in
 * steps. Both go through `#prepareFrame`, which turns a time and a history into opacities for the
 * layers already drawn. Every request names a binding that has to match the one held here.
 */
import type { RasterBackend, RasterReply } from '@quillstead/quilloffice/contracts/components'
import type {
  CompletedPlaybackRaster,
  PlaybackRasterValidation,
  PptxPlaybackSession,
  PreparedPlaybackRaster,
  RenderedRaster,
} from '@quillstead/quilloffice/contracts/kernel'
import type { PageRequest } from './delivery.ts'
import { digestOf } from './digest.ts'
import { framesOf, lastFrame } from './frames.ts'
import { type DrawnLayer, drawLayers, readPictures } from './layers.ts'
import { completedRaster, errorReply, Refusal, refuse, renderedRaster, replyTo } from './replies.ts'
import { type FrameValidation, type PreparedFrame, steppedFrame } from './stepped-frame.ts'
import { opacitiesAt, type PlaybackHistory } from './timeline.ts'
import { type Box, requireDrawable, type Viewport, viewportWithin } from './viewport.ts'

interface Binding {
  session: unknown
  revision: unknown
  generation: unknown
}

interface Instant {
  ticks: number | string
  timescale: number
}

interface Info {
  binding: Binding
  profile: string
  planId: string
  slide: string
  sourceSha256: string
  viewportRevision: number
  viewport: Viewport
}

/**
 * `advance` names two generations: the one in `binding` must be the current one, the other takes
 * its place.
 */
type Command =
  | { operation: 'inspectTiming' | 'dispose'; binding: Binding }
  | { operation: 'advance'; binding: Binding; generation: unknown }

type ResizeRequest = { binding: Binding; expectedViewportRevision: number } & (
  | { operation: 'resize'; viewport: Viewport }
  | ({ operation: 'resizeToFit' } & Box)
)

interface RenderRequest {
  sample: { binding: Binding; at: Instant; history: PlaybackHistory }
}

const PROFILE = 'pptx-playback-v1'

/** Plays one page of a presentation: its layers are drawn once, and each frame lays them over each other. */
export class PptxPlayback implements PptxPlaybackSession {
  /**
   * Page, info and layers belong together: the layers are the page drawn at the viewport in
   * `#info`. A null `#info` means that nothing is prepared.
   */
  #page: PageRequest['scene'] | null = null
  #info: Info | null = null
  #layers: readonly DrawnLayer[] = []

  prepare(request: string, source: Uint8Array): string {
    return replyTo(() => {
      const { binding, page } = (JSON.parse(request) as { request: { binding: Binding; page: PageRequest } }).request
      const { viewport, expectedSourceSha256: sourceSha256, slide } = page.page
      // The layers take their pictures from `source`, so it has to be the very file for which the
      // scene was delivered.
      if (digestOf(source) !== sourceSha256) refuse('invalid_input', 'This is another presentation')
      // Drawing can refuse, so it comes before `#info` is set. After a refused first `prepare` the
      // session still counts as not prepared.
      this.#draw(page.scene, viewport, source)
      const planId = `${sourceSha256}:${slide}`
      this.#info = { binding, profile: PROFILE, planId, slide, sourceSha256, viewportRevision: 0, viewport }
      return { status: 'prepared', info: this.#info }
    })
  }

  resize(request: string, source: Uint8Array): string {
    return replyTo(() => {
      const wanted = JSON.parse(request) as ResizeRequest
      const info = this.#requireInfo(wanted.binding)
      // Of two requests that both expect revision 0, the first makes it 1 and the second is
      // refused, instead of undoing a size that its sender hasn't seen.
      if (wanted.expectedViewportRevision !== info.viewportRevision) refuse('invalid_input', 'The size has changed')
      const viewport = wanted.operation === 'resize' ? wanted.viewport : viewportWithin(this.#page!, wanted)
      // The layers are pixels of a fixed size, so another size means drawing them anew from the
      // source. If that is refused, the old layers and the old info both stay.
      this.#draw(this.#page!, viewport, source)
      this.#info = { ...info, viewport, viewportRevision: info.viewportRevision + 1 }
      return { status: 'resized', info: this.#info }
    })
  }

  command(request: string): string {
    return replyTo(() => {
      const command = JSON.parse(request) as Command
      const info = this.#requireInfo(command.binding)
      switch (command.operation) {
        case 'inspectTiming':
          return { status: 'timingInspected', info: { binding: info.binding, steps: this.#page!.steps } }
        case 'advance':
          // From here on requests with the old generation are refused, so late ones can't be
          // answered for a newer state. The layers are kept.
          this.#info = { ...info, binding: { ...info.binding, generation: command.generation } }
          return { status: 'advanced', info: this.#info }
        case 'dispose':
          // Only confirms. The memory is let go in `free`.
          return { status: 'disposed', binding: info.binding }
      }
    })
  }

  render(request: string, raster: RasterBackend): RenderedRaster {
    const prepared = this.#prepareFrame(request)
    if (prepared instanceof Refusal) return renderedRaster(errorReply(prepared))
    const frame = lastFrame(prepared.groups, prepared.viewport, raster)
    // `lastFrame` answers a frame when everything below it could be drawn, and otherwise the reply
    // that failed, which has no `words`. That reply is passed on without drawing further.
    const reply = 'words' in frame ? raster.rasterImages(frame.words, frame.images) : frame
    if (reply.status !== 0) return renderedRaster(errorReply(rasterFailure(reply)))
    return renderedRaster(prepared.metadata, reply.pixels)
  }

  prepare_render(request: string): PreparedPlaybackRaster {
    return steppedFrame(this.#prepareFrame(request))
  }

  /**
   * Takes the reply for a failed one: its status goes into the message and decides whether the
   * backend can still be used. Good frames come in through `complete_validation`.
   */
  complete_render(_prepared: PreparedPlaybackRaster, reply: unknown): CompletedPlaybackRaster {
    const failed = reply as RasterReply
    return completedRaster(renderedRaster(errorReply(rasterFailure(failed))), isFatal(failed))
  }

  complete_validation(validation: PlaybackRasterValidation): CompletedPlaybackRaster {
    // The cast holds for validations that came from `steppedFrame`, which makes them as
    // `FrameValidation`.
    return (validation as FrameValidation).complete()
  }

  /**
   * Without `#info` every later request but `prepare` is refused.
   */
  free(): void {
    this.#info = null
    this.#layers = []
  }

  #draw(page: PageRequest['scene'], viewport: Viewport, source: Uint8Array): void {
    // Comes first, so that a viewport that can't be drawn costs no unpacking. The fields are set
    // only once all layers are drawn.
    requireDrawable(viewport)
    this.#layers = drawLayers(page, viewport, readPictures(page, source))
    this.#page = page
  }

  #requireInfo(binding: Binding): Info {
    const info = this.#info
    // All three values are compared strictly, so a number doesn't match the same number as text.
    const isSame =
      info && (['session', 'revision', 'generation'] as const).every((key) => info.binding[key] === binding[key])
    return isSame ? info : refuse('invalid_input', 'This playback is not prepared')
  }

  /**
   * Answers a refusal instead of throwing it, since `render` and `prepare_render` put it into
   * replies of different shapes.
   */
  #prepareFrame(request: string): PreparedFrame | Refusal {
    try {
      const { binding, at, history } = (JSON.parse(request) as RenderRequest).sample
      const { viewport, sourceSha256, slide } = this.#requireInfo(binding)
      // Changes the time to milliseconds: 45 ticks at a timescale of 30 are 45 * 1000 / 30 = 1500.
      // Ticks may come as text, hence `Number`. There has to be one opacity for each layer, in the
      // same order.
      const opacities = opacitiesAt(this.#page!, (Number(at.ticks) * 1000) / at.timescale, history)
      const groups = framesOf(
        this.#layers.map((layer, index) => ({ ...layer, opacity: opacities[index]! })),
        viewport,
      )
      const { width, height } = viewport
      // The length goes out as text, '3686400' for 1280 by 720, as the lengths in a delivery do.
      const size = { width, height, byteLength: String(width * height * 4) }
      const playback = { sourceSha256, slide, evaluated: { state: { binding, time: at } } }
      const info = { playback, page: { page: { scene: { raster: size } } } }
      return { groups, viewport, metadata: JSON.stringify({ status: 'rendered', info }) }
    } catch (error) {
      if (error instanceof Refusal) return error
      throw error
    }
  }
}

function rasterFailure({ status }: RasterReply): Refusal {
  return new Refusal('raster_failed', `The frame could not be drawn (${status})`)
}

/**
 * Decides `invalidates_backend`, which tells the caller whether to give up the raster backend
 * along with this frame.
 */
function isFatal({ status }: RasterReply): boolean {
  return status === 2 || status === 4
}
