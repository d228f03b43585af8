import path from 'node:path'

export interface OfficeRuntime {
  /** Draws every slide as it is in the file now. Answers `PresentationPictures`. */
  previewPresentation(request: PresentationPreviewRequest): Promise<object>
}

export interface PresentationPreviewRequest {
  /** The caller has made sure that it lies in the workspace. */
  sourcePath: string
  workspaceRoot: string
}

export interface PresentationPictures {
  source_sha256: string
  /** Files, in the order of the slides. */
  page_images: string[]
}

export interface PackagedOfficeRuntimeOptions {
  isDevelopment: boolean
  binaryPath: string
  resourcesRoot: string
  runtimeRoot: string
}

/** The device's own program draws, so there is nothing to load. */
export async function loadPackagedOfficeRuntime({
  binaryPath,
  runtimeRoot,
}: PackagedOfficeRuntimeOptions): Promise<OfficeRuntime> {
  const folder = path.join(runtimeRoot, 'drawn-decks')
  return {
    async previewPresentation({ sourcePath }) {
      const { runDrawDeck } = await import('@quillstead/office-engine/deck/deck-drawer')
      const { sourceSha256, pages } = await runDrawDeck(binaryPath, { file: sourcePath, folder })
      const pictures = pages.map(({ file }) => file)
      return { source_sha256: sourceSha256, page_images: pictures } satisfies PresentationPictures
    },
  }
}
