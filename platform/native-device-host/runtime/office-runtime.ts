import path from 'node:path'
import type { SlideLeftOut } from '@quillstead/types/file-reference'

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
  /** What each of them lacks. */
  pages_left_out: SlideLeftOut[][]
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
      return {
        source_sha256: sourceSha256,
        page_images: pages.map(({ file }) => file),
        pages_left_out: pages.map(({ leftOut }) => leftOut),
      } satisfies PresentationPictures
    },
  }
}
