import type { ImageDecoderComponent, RasterBackend, ShapingBackend } from './components.ts'

/**
 * The document kernel. Texts are JSON, with a `status` in every answer. Its objects belong to whoever made them, who
 * frees each exactly once; a call that consumes an object has freed it, whatever comes of the call.
 */
export interface KernelModule {
  dispatch_json(request: string): string
  page_placements(request: string): string
  analyze_text(request: string): string
  paragraph_interaction(request: string, fonts: Uint8Array, shaping: ShapingBackend): string
  prepare_delivery_playback(request: string, contents: Uint8Array): string
  readonly EditorPageSession: new () => EditorPageSession
  readonly PlaybackSession: new () => PlaybackSession
  readonly PptxPlaybackSession: new () => PptxPlaybackSession
}

export interface EditorPageSession {
  /** Reads what the material is, and leaves the shown page alone. */
  inspect(request: string, material: Uint8Array): string
  prepare(
    request: string,
    material: Uint8Array,
    fonts: Uint8Array,
    decoder: ImageDecoderComponent,
    shaping: ShapingBackend,
    raster: RasterBackend,
  ): RenderedRaster
  command(request: string): string
  pick(request: string, raster: RasterBackend): string
  free(): void
}

/** Plays a document. */
export interface PlaybackSession {
  command(request: string): string
  render(request: string, raster: RasterBackend): RenderedRaster
  prepare_render(request: string): PreparedPlaybackRaster
  /** Consumes what was prepared. */
  complete_render(prepared: PreparedPlaybackRaster, reply: unknown): CompletedPlaybackRaster
  /** Consumes the validation. */
  complete_validation(validation: PlaybackRasterValidation): CompletedPlaybackRaster
  free(): void
}

/** Plays a .pptx. */
export interface PptxPlaybackSession extends PlaybackSession {
  prepare(
    request: string,
    source: Uint8Array,
    fonts: Uint8Array,
    decoder: ImageDecoderComponent,
    shaping: ShapingBackend,
  ): string
  /** Reads the pictures of the source again. */
  resize(request: string, source: Uint8Array, decoder: ImageDecoderComponent): string
}

export interface RenderedRaster {
  readonly metadata: string
  /** Consumes the picture. */
  take_pixels(): Uint8Array
  free(): void
}

export interface CompletedPlaybackRaster extends RenderedRaster {
  readonly invalidates_backend: boolean
}

export interface PreparedPlaybackRaster {
  /** Empty, or the answer that refuses the request. */
  readonly failure: string
  /** Answers what the component says to `beginRaster`. */
  begin(raster: RasterBackend): unknown
  /** Copies the whole reply, and consumes this object. */
  begin_validation(reply: unknown): PlaybackRasterValidation
  free(): void
}

export interface PlaybackRasterValidation {
  /** Stays true, whatever is done afterwards. */
  readonly failed: boolean
  /** Answers whether everything is tested. */
  step(workUnits: number): boolean
  free(): void
}
