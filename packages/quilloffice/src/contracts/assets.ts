/** Where a page finds the engine as it was built. All addresses begin at the root of the page. */
export interface OfficeRuntimeAssets {
  /** The module that the worker imports. */
  entry: string
  code: Record<'kernel' | 'raster' | 'text', EngineCode>
}

export interface EngineCode {
  url: string
  sha256: string
  bytes: number
}
