/*
 * Plays one page through a session of the kernel: draws frames, changes the size, moves on to
 * another generation and ends the session. Calls that use the session go through its owner, which
 * lets in one at a time. Requests carry the binding from the info kept here, and that info is
 * replaced after a reply has passed its checks. A reply that fails them costs the session, while a
 * clean refusal leaves it usable. The two players differ in how a resize reaches the kernel and in
 * where a rendered frame keeps its particulars.
 */
import type { ImageDecoderComponent, RasterBackend } from '../contracts/components.ts'
import { PlaybackComputationError, type PlaybackKind } from '../contracts/errors.ts'
import type { PlaybackSession, PptxPlaybackSession, RenderedRaster } from '../contracts/kernel.ts'
import { encode, frameSize, inputBytes, type KernelReply, requireResponse, requireStatus, takeFrame } from './codec.ts'
import { type PlaybackBinding, type PlaybackInstant, sameBinding, sameTime, type Unproven } from './identity.ts'
import type { Owner } from './owner.ts'
import { PlaybackExecution } from './playback-execution.ts'
import { fitsViewport, sameViewport, type Viewport, type ViewportBox } from './viewport.ts'

/** What the kernel says of a playback. It has more members than are known here. */
export interface PlaybackInfo {
  binding: PlaybackBinding
  profile: string
  planId: string
  slide: string
  /** Of the document that is played, */
  documentSha256?: string
  /** or of the presentation. */
  sourceSha256?: string
  /** Grows by 1 with each change of size. */
  viewportRevision: number
  viewport: Viewport
}

export interface PlaybackFrame {
  info: unknown
  /** Red, green, blue and opacity of each pixel, row by row. */
  pixels: Uint8Array<ArrayBuffer>
  /**
   * Tells which size the frame was drawn for, as the size may have changed since.
   */
  viewportRevision: number
}

/** Where the pictures of a presentation are read again when its size changes. */
export interface PlaybackPictures {
  source: Uint8Array
  decoder: ImageDecoderComponent
}

/** What a rendered frame says of itself. */
interface RenderedFrame {
  binding: Unproven<PlaybackBinding> | undefined
  time: Unproven<PlaybackInstant> | undefined
  size: { width?: unknown; height?: unknown; byteLength?: unknown } | null | undefined
  /**
   * False if the frame names another source or slide than the one being played.
   */
  isOfSamePage: boolean
}

/** One page at any time and in any size. What a frame shows depends on the time and on what the user has done by then. */
abstract class Playback<Session extends PlaybackSession> {
  protected abstract readonly kind: PlaybackKind
  protected readonly owner: Owner<Session>
  /**
   * The last state that the kernel has confirmed. Requests are built from it and replies are
   * measured against it, so it must not be replaced before the checks are through.
   */
  #info: PlaybackInfo

  constructor(owner: Owner<Session>, info: PlaybackInfo) {
    this.owner = owner
    this.#info = info
  }

  /** A copy. */
  get info(): PlaybackInfo {
    // The caller may change what it gets without disturbing the checks that rely on the original.
    return structuredClone(this.#info)
  }

  get closed(): boolean {
    return this.owner.closed
  }

  sample(at: PlaybackInstant, raster: RasterBackend, history: unknown = null): PlaybackFrame {
    return this.owner.run((session) => {
      const time = { ...at }
      // A frame drawn in one call is read with the flag false, so a refusal here leaves the
      // session alive.
      return this.#read(session.render(this.#renderRequest(time, history), raster), false, time)
    })
  }

  /** The same in steps. */
  beginSample(at: PlaybackInstant, raster: RasterBackend, history: unknown = null): PlaybackExecution<PlaybackFrame> {
    // The frame is read some steps later and compared with this time, so a change the caller makes
    // to `at` meanwhile must not count.
    const time = { ...at }
    // Encoded before the owner is leased, so a request that is too large throws without touching
    // the session.
    const request = this.#renderRequest(time, history)
    return PlaybackExecution.start(this.owner, request, this.kind, raster, (completed, invalidatesBackend) =>
      this.#read(completed, invalidatesBackend, time),
    )
  }

  timing(): unknown {
    return this.owner.run((session) => {
      const { info } = this.#command(session, { operation: 'inspectTiming' }, 'timingInspected')
      requireResponse(sameBinding((info as Unproven<PlaybackInfo> | undefined)?.binding, this.#info.binding))
      return info
    })
  }

  advance(generation: unknown): PlaybackInfo {
    return this.owner.run((session) => {
      const { info } = this.#command(session, { operation: 'advance', generation }, 'advanced')
      const { binding, planId, viewport, viewportRevision } = this.#info
      const next = info as Unproven<PlaybackInfo> | undefined
      // The generation must be the one asked for, while session and revision stay. With generation
      // 2 wanted, a reply that still says 1 is refused. Plan, viewport and its revision may not
      // change either.
      requireResponse(sameBinding(next?.binding, { ...binding, generation }) && this.#isSamePlayback(next))
      requireResponse(next?.planId === planId && next.viewportRevision === viewportRevision)
      requireResponse(sameViewport(next.viewport, viewport))
      this.#info = info as PlaybackInfo
      return this.info
    })
  }

  /** Ends the playback in the kernel too. */
  dispose(): void {
    // The reply is checked, but the owner frees the session whatever comes of it, and reports both
    // failures if there are two.
    this.owner.dispose((session) => {
      const { binding } = this.#command(session, { operation: 'dispose' }, 'disposed')
      requireResponse(sameBinding(binding as Unproven<PlaybackBinding>, this.#info.binding))
    })
  }

  /**
   * Frees the session without sending the kernel a command. It throws BUSY while a frame in steps
   * holds the lease.
   */
  close(): void {
    this.owner.close()
  }

  /**
   * Picks the particulars out of the kernel's answer without judging them. What is missing should
   * come back undefined, so that `#read` refuses it.
   */
  protected abstract readRendered(info: unknown): RenderedFrame

  /** `send` hands the request to the kernel. */
  protected changeSize(
    target: { viewport: Viewport } | ViewportBox,
    send: (session: Session, request: string) => string,
  ): PlaybackInfo {
    return this.owner.run((session) => {
      // One copy is both sent and compared with the reply, so changes to the caller's object can't
      // come between.
      const wanted = structuredClone(target)
      const { binding, viewportRevision } = this.#info
      const operation = 'viewport' in wanted ? 'resize' : 'resizeToFit'
      // The kernel is told which revision this side believes in, and the reply has to be exactly
      // one higher: from 0 the first resize leads to 1.
      const request = encode({ operation, binding, expectedViewportRevision: viewportRevision, ...wanted })
      const { info } = requireStatus(this.kind, send(session, request), 'resized')
      const next = info as Unproven<PlaybackInfo> | undefined
      // The plan isn't compared here, unlike in `advance`. Binding, profile, slide and hashes must
      // stay.
      requireResponse(sameBinding(next?.binding, binding) && this.#isSamePlayback(next))
      requireResponse(next?.viewportRevision === viewportRevision + 1 && fitsViewport(next.viewport, wanted))
      this.#info = info as PlaybackInfo
      return this.info
    })
  }

  /**
   * Takes the session as an argument because it has to run inside the owner's `run`. An error
   * status is thrown as a computation error, and any other than the expected one is an invalid
   * response.
   */
  #command(session: Session, command: { operation: string; generation?: unknown }, status: string): KernelReply {
    const { operation, ...more } = command
    const request = encode({ operation, binding: this.#info.binding, ...more })
    return requireStatus(this.kind, session.command(request), status)
  }

  #isSamePlayback(next: Unproven<PlaybackInfo> | undefined): boolean {
    const { profile, slide, documentSha256, sourceSha256 } = this.#info
    // A hash that is missing on both sides counts as the same, so one comparison serves documents
    // and presentations.
    const isSameMaterial = next?.documentSha256 === documentSha256 && next?.sourceSha256 === sourceSha256
    return isSameMaterial && next?.profile === profile && next.slide === slide
  }

  #renderRequest(at: PlaybackInstant, history: unknown): string {
    return encode({ operation: 'render', sample: { binding: this.#info.binding, at, history } })
  }

  #read(raster: RenderedRaster, invalidatesBackend: boolean, at: PlaybackInstant): PlaybackFrame {
    // The frame is emptied before anything is judged, so that its pixels are out of the kernel's
    // object on every path that follows.
    const { response, pixels } = takeFrame(raster)
    const { status, error, info } = response
    if (status === 'error') {
      // A refusal that brings pixels contradicts itself. It is treated as an invalid response,
      // which costs the session, and not as a clean refusal.
      requireResponse(pixels.length === 0)
      throw new PlaybackComputationError(this.kind, error, invalidatesBackend)
    }
    // A component that was lost can't have delivered a good frame, so the flag is accepted
    // together with an error only.
    requireResponse(!invalidatesBackend && status === 'rendered')
    const { binding, time, size, isOfSamePage } = this.readRendered(info)
    // The present binding also fits a frame drawn in steps, since the lease keeps `advance` and
    // the resizing out until the frame is taken.
    requireResponse(isOfSamePage && sameBinding(binding, this.#info.binding) && sameTime(time, at))
    const { width, height } = this.#info.viewport
    // For 2 × 1 pixels the reply must give these sides and the text '8', and 8 bytes must have
    // arrived.
    frameSize(size?.width, size?.height, size?.byteLength, pixels, [width, height])
    return { info, pixels, viewportRevision: this.#info.viewportRevision }
  }
}

/** Plays a document that is being edited. */
export class AuthorPlayback extends Playback<PlaybackSession> {
  protected readonly kind = 'author'

  resize(viewport: Viewport): PlaybackInfo {
    // A document's size is changed by an ordinary command, as no pictures have to be handed over.
    return this.changeSize({ viewport }, (session, request) => session.command(request))
  }

  resizeToFit(width: number, height: number): PlaybackInfo {
    return this.changeSize({ width, height }, (session, request) => session.command(request))
  }

  protected readRendered(info: unknown): RenderedFrame {
    const { frame, page } = (info ?? {}) as Unproven<{ frame: { state: FrameState }; page: DrawnPage }> & object
    const { binding, time } = frame?.state ?? {}
    // This answer is compared by binding, time and size, with no source or slide to check, hence
    // the fixed `true`.
    return { binding, time, size: page?.scene?.raster, isOfSamePage: true }
  }
}

/** Plays a page of a .pptx. */
export class SourcePlayback extends Playback<PptxPlaybackSession> {
  protected readonly kind = 'source'

  resize(viewport: Viewport, pictures: PlaybackPictures): PlaybackInfo {
    return this.#changeSize({ viewport }, pictures)
  }

  resizeToFit(width: number, height: number, pictures: PlaybackPictures): PlaybackInfo {
    return this.#changeSize({ width, height }, pictures)
  }

  protected readRendered(info: unknown): RenderedFrame {
    const { playback, page } = (info ?? {}) as Unproven<{ playback: PlayedPage; page: { page: DrawnPage } }> & object
    // Any level may be missing. The values then end up undefined and are refused by the
    // comparisons in `#read`.
    const { binding, time } = playback?.evaluated?.state ?? {}
    const { sourceSha256, slide } = this.info
    const isOfSamePage = playback?.sourceSha256 === sourceSha256 && playback?.slide === slide
    return { binding, time, size: page?.page?.scene?.raster, isOfSamePage }
  }

  #changeSize(target: { viewport: Viewport } | ViewportBox, { source, decoder }: PlaybackPictures): PlaybackInfo {
    // The pictures are passed in with each change of size, as the playback keeps neither the bytes
    // nor the decoder.
    return this.changeSize(target, (session, request) => session.resize(request, inputBytes(source), decoder))
  }
}

interface FrameState {
  binding: PlaybackBinding
  time: PlaybackInstant
}

interface PlayedPage {
  sourceSha256: string
  slide: string
  evaluated: { state: FrameState }
}

interface DrawnPage {
  /**
   * The length is a decimal text and is compared as such, so '08' doesn't stand for 8 bytes.
   */
  scene: { raster: { width: number; height: number; byteLength: string } }
}
