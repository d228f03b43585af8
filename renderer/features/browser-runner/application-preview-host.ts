import type { PreviewBundle, ReadPreviewFile } from './preview-bundle.ts'

/** Shows web sites apart from the application. */
export interface ApplicationPreviewHost {
  /** Lazy files need a reader. A failure leaves nothing behind. */
  open(bundle: PreviewBundle, signal: AbortSignal, reader?: ReadPreviewFile): Promise<ApplicationPreview>
}

export interface ApplicationPreview {
  /** For a sandboxed frame. */
  url: string
  /** In milliseconds since the epoch. Drop the preview then. */
  expiresAt: number
  /** May be called any number of times. */
  release(): Promise<void>
}
