/*
 * Plays the part of the playback kernel and its raster backend in tests, answering from a mutable
 * script instead of computing anything. Requests arrive as JSON text, and the usual replies carry
 * the script's current info, which advance and resize requests rewrite first, so later replies
 * show the new generation or viewport. Session, raster and the frames they hand out share that one
 * script and one log of names, to which freeing, closing or invalidating them appends. A test can
 * therefore change the script between calls and afterwards check what was released, and in which
 * order.
 */
import type { ImageDecoderComponent, RasterBackend, ShapingBackend } from '../contracts/components.ts'
import type {
  CompletedPlaybackRaster,
  KernelModule,
  PptxPlaybackSession,
  PreparedPlaybackRaster,
} from '../contracts/kernel.ts'
import type { Viewport } from './viewport.ts'

export const BINDING = { session: 's', revision: 1, generation: 1 }
export const VIEWPORT: Viewport = {
  width: 2,
  height: 1,
  origin: { x: 0, y: 0 },
  scale: { numerator: 1, denominator: 1 },
  coordinateTolerance: 0,
  background: [255, 255, 255, 255],
}
/**
 * Slide, hash and viewport equal those of the default script info, so a prepare request made from
 * this passes the comparison with the reply. Change both together.
 */
export const PAGE = { page: { slide: '256', expectedSourceSha256: 'abc', viewport: VIEWPORT } }
export const AT = { ticks: 1, timescale: 2 }

const refusal = { status: 'error', error: { code: 'invalid_input', message: 'No' } }

/** What the scripted kernel answers. A test changes what it is about. */
export interface KernelScript {
  info: Record<string, unknown>
  rendered: Record<string, unknown>
  size: Record<string, unknown>
  pixels: Uint8Array
  /** Instead of the answer to that operation. */
  replies: Partial<Record<string, unknown>>
  prepareFails: string
  beginStatus: number
  /**
   * Read at two points: `begin_validation` reports it as `failed`, and `complete_validation` turns
   * it into a refusal without pixels.
   */
  validationFails: boolean
  invalidatesBackend: unknown
  freeFails: boolean
}

/** One playback of a kernel that does what the script says, and a note of whatever is freed or ended. */
export function scriptedKernel(changes: Partial<KernelScript> = {}) {
  const ended: string[] = []
  const script: KernelScript = {
    info: { binding: BINDING, profile: 'p', planId: 'plan', slide: '256', sourceSha256: 'abc' },
    rendered: { sourceSha256: 'abc', slide: '256', evaluated: { state: { binding: BINDING, time: AT } } },
    size: { width: 2, height: 1, byteLength: '8' },
    pixels: new Uint8Array(8),
    replies: {},
    prepareFails: '',
    beginStatus: 0,
    validationFails: false,
    invalidatesBackend: false,
    freeFails: false,
    ...changes,
  }
  // The spread comes last, so a test's own viewport or revision wins, while a test that replaces
  // `info` as a whole still gets these two.
  script.info = { viewportRevision: 0, viewport: VIEWPORT, ...script.info }

  const answer = (request: string, status: string): string => {
    const { operation, generation, viewport, ...box } = JSON.parse(request) as Record<string, unknown>
    if (operation === 'advance') script.info = { ...script.info, binding: { ...BINDING, generation } }
    if (operation === 'resize' || operation === 'resizeToFit') {
      const [width, height] = [box.width, box.height]
      const viewportRevision = (script.info.viewportRevision as number) + 1
      // Without a viewport in the request, only the sides change: a box of 1 by 1 at revision 0
      // gives `VIEWPORT` with both sides 1, at revision 1.
      script.info = { ...script.info, viewportRevision, viewport: viewport ?? { ...VIEWPORT, width, height } }
    }
    const reply = { status, info: script.info, binding: script.info.binding }
    // A scripted reply replaces only the text. The change to `script.info` above has happened by
    // then and shows in later replies.
    return JSON.stringify(script.replies[String(operation)] ?? reply)
  }

  const rendered = (reply?: unknown): CompletedPlaybackRaster => {
    const info = { playback: script.rendered, page: { page: { scene: { raster: script.size } } } }
    return {
      metadata: JSON.stringify(reply ?? script.replies.render ?? { status: 'rendered', info }),
      invalidates_backend: script.invalidatesBackend as boolean,
      // Only a refusal passed as `reply` empties the pixels. With `replies.render` the metadata
      // changes and the script's pixels stay. They are looked up when taken, not when the frame is
      // made.
      take_pixels: () => (reply ? new Uint8Array() : script.pixels),
      free: () => void ended.push('frame'),
    }
  }

  class Session implements PptxPlaybackSession {
    prepare = (request: string): string => answer(request, 'prepared')
    resize = (request: string): string => answer(request, 'resized')
    render = () => rendered()
    complete_render = () => rendered(refusal)
    complete_validation = () => rendered(script.validationFails ? refusal : undefined)

    command(request: string): string {
      // Any operation not listed here, 'prepare' included, is answered as 'disposed' unless
      // `replies` has an entry for it.
      const statuses: Partial<Record<string, string>> = { inspectTiming: 'timingInspected', advance: 'advanced' }
      return answer(request, statuses[(JSON.parse(request) as { operation: string }).operation] ?? 'disposed')
    }

    prepare_render(): PreparedPlaybackRaster {
      return {
        failure: script.prepareFails,
        begin: (raster) => raster.beginRaster(new Uint32Array()),
        begin_validation: () => ({
          failed: script.validationFails,
          step: () => true,
          free: () => void ended.push('validation'),
        }),
        free: () => void ended.push('prepared'),
      }
    }

    free(): void {
      // Noted before the throw, so that a failed attempt to free shows in the log too.
      ended.push('session')
      if (script.freeFails) throw new Error('Can’t be freed')
    }
  }

  const raster = {
    beginRaster: () =>
      script.beginStatus === 0
        ? {
            status: 0,
            execution: {
              step: () => ({ status: 0, complete: true }),
              take: () => ({ status: 0, pixels: script.pixels }),
              close: () => void ended.push('task'),
            },
          }
        : { status: script.beginStatus, pixels: new Uint8Array() },
    invalidate: () => void ended.push('raster'),
  } as unknown as RasterBackend
  // Both names lead to the same class, so author and source playbacks run against the same script.
  const kernel = { PptxPlaybackSession: Session, PlaybackSession: Session } as unknown as KernelModule
  const none = {} as ImageDecoderComponent & ShapingBackend
  const inputs = { source: new Uint8Array(), fonts: new Uint8Array(), decoder: none, shaping: none }
  return { kernel, script, raster, ended, inputs }
}
