// What the kernel calls while it works. All that it hands over lies in its own memory, and only for that one call.

/** Draws the frames. */
export interface RasterBackend {
  raster(frame: Uint32Array): RasterReply
  rasterImages(frame: Uint32Array, images: Uint8Array): RasterReply
  /** Begins to draw in steps. */
  beginRaster(frame: Uint32Array, images?: Uint8Array): BeginRasterReply
  /** Tells what lies at a place. */
  pick(frame: Uint32Array): { status: number; words: Uint32Array }
  /** Ends the use of the module behind it, for good. */
  invalidate(): void
}

/** Status 0 is success. Anything else comes without pixels. */
export interface RasterReply {
  status: number
  width?: number
  height?: number
  pixels: Uint8Array
}

export type BeginRasterReply = { status: 0; execution: SteppedRaster } | { status: number; pixels: Uint8Array }

export interface SteppedRaster {
  readonly closed: boolean
  readonly complete: boolean
  step(workUnits?: number): { status: number; complete?: boolean; pixels?: Uint8Array }
  take(): RasterReply
  close(): void
}

export interface ImageDecoderComponent {
  /** The nine words tell the size of the picture, among others. */
  decodeImage(
    encoded: Uint8Array,
    minWidth?: number,
    minHeight?: number,
  ): { status: number; words: Uint32Array; pixels: Uint8Array }
  invalidate(): void
}

/** Finds the signs of a font that draw a text, and measures them. Answers are words with a status in front. */
export interface ShapingBackend {
  /** Keeps the font, and answers its handle. */
  registerFont(font: Uint8Array): number
  unregisterFont(handle: number): void
  shapeBatch(font: Uint8Array, frame: Uint32Array): Uint32Array
  measureBatch(font: Uint8Array, frame: Uint32Array): Uint32Array
  outlineBatch(font: Uint8Array, frame: Uint32Array): Uint32Array
  caretBatch(font: Uint8Array, frame: Uint32Array): Uint32Array
  shapeRegistered(handle: number, frame: Uint32Array): Uint32Array
  measureRegistered(handle: number, frame: Uint32Array): Uint32Array
  outlineRegistered(handle: number, frame: Uint32Array): Uint32Array
  caretRegistered(handle: number, frame: Uint32Array): Uint32Array
  invalidate(): void
}
