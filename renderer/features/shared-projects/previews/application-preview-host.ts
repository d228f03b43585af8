/** A built web site for the frame that shows it, on an origin of its own. */
export interface PreviewBundle {
  schemaVersion: typeof PREVIEW_BUNDLE_SCHEMA
  sessionId: string
  /** Becomes part of the site's address: 64 hexadecimal digits that nobody can guess. */
  capabilityKey: string
  /** In milliseconds since the epoch. */
  expiresAt: number
  entrypoint: string
  sourceRevisionHash: string
  previewProfile: 'static-safe' | 'interactive-isolated'
  routing: { mode: 'spa'; fallback: string } | { mode: 'multi-page' }
  files: readonly PreviewFile[]
}

export interface PreviewFile {
  path: string
  mediaType: string
  sha256: string
  byteLength: number
  /** Without them the frame asks for the file once the site wants it. */
  bytes?: Uint8Array<ArrayBuffer>
}

export interface ApplicationPreview {
  url: string
  expiresAt: number
  release(): Promise<void>
}

export interface ApplicationPreviewHost {
  open(
    bundle: PreviewBundle,
    signal: AbortSignal,
    reader?: (path: string, signal: AbortSignal) => Promise<Uint8Array>,
  ): Promise<ApplicationPreview>
}

export const PREVIEW_BUNDLE_SCHEMA = 'quillstead.preview-bundle.v1'
