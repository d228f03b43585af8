/*
 * Answers a presentation as pictures of its pages, joined with what two JSON files beside it say
 * about it. A request first takes its turn in a queue keyed by the presentation's path, then the
 * side files are read, then the preview is drawn. The digest that the preview reports for its
 * source decides whether the description still holds. If it doesn't, the pictures are answered all
 * the same, with numbered titles and page ids.
 */
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { slideLeftOut } from '@quillstead/types/file-reference'
import type { WorkspacePresentationBundle } from '@quillstead/types/workspace-files'
import { normalizeArray, normalizeObject, text } from '../environment/shared-helpers.ts'
import { openConfinedFile } from './confined-file.ts'
import { createQueuePerFile } from './queue-per-file.ts'

export interface PresentationWorkspaceService {
  /** Every slide of the presentation as a picture, with the titles that the agent gave them if they still hold. */
  bundle(presentationPath: string, options?: { workspaceRoot?: string }): Promise<WorkspacePresentationBundle>
}

export interface PresentationWorkspaceServiceDependencies {
  createLocalPreviewUrl(filePath: string): string
  /** Draws the slides as they are in the file now. */
  previewPresentation(request: { source_pptx: string; workspace_root: string }): Promise<object>
}

export function createQuillsteadPresentationWorkspaceService({
  createLocalPreviewUrl,
  previewPresentation,
}: PresentationWorkspaceServiceDependencies): PresentationWorkspaceService {
  // A dependency that is missing shows when the service is created, not at the first request.
  if (typeof createLocalPreviewUrl !== 'function') {
    throw new Error('presentation workspace service requires createLocalPreviewUrl')
  }
  if (typeof previewPresentation !== 'function') {
    throw new Error('presentation workspace service requires a native preview engine')
  }
  const oneAtATime = createQueuePerFile()

  return {
    // Without a root the presentation's own folder is the limit: "/w/deck.pptx" gives "/w", where
    // the side files lie as well.
    bundle: (presentationPath, { workspaceRoot = path.dirname(presentationPath) } = {}) =>
      oneAtATime(presentationPath, () => createBundle(presentationPath, workspaceRoot)),
  }

  async function createBundle(presentationPath: string, workspaceRoot: string): Promise<WorkspacePresentationBundle> {
    const { dir, name } = path.parse(presentationPath)
    // The extension is dropped: "/w/deck.pptx" leads to "/w/deck.slidespec.json" and
    // "/w/.deck.presentation.json".
    const slidespecPath = path.join(dir, `${name}.slidespec.json`)
    const slidespec = await readSidecar(slidespecPath, workspaceRoot)
    const quality = await readSidecar(path.join(dir, `.${name}.presentation.json`), workspaceRoot)

    const request = { source_pptx: presentationPath, workspace_root: workspaceRoot }
    const answer = normalizeObject(await previewPresentation(request))
    // The engine may wrap the preview in a field or answer it directly; from here on both look
    // alike.
    const preview = answer.preview ? normalizeObject(answer.preview) : answer
    const images = normalizeArray(preview.page_images)
    if (images.length === 0) throw new Error('Native presentation converter returned no page previews')

    const leftOut = normalizeArray(preview.pages_left_out)
    // The file may have been edited since the agent described it.
    const { output_sha256, pages } = normalizeObject(slidespec)
    // The first condition matters when neither side has a digest: undefined equals undefined and
    // would pass for a match.
    const isDescribed = Boolean(output_sha256) && output_sha256 === preview.source_sha256
    const described = isDescribed ? normalizeArray(pages).map(normalizeObject) : []
    return {
      path: presentationPath,
      editable: false,
      native_editable: true,
      conversation_editable: isDescribed,
      slidespec_path: isDescribed ? slidespecPath : '',
      slidespec: isDescribed ? slidespec : null,
      quality: isDescribed ? quality : null,
      preview,
      templates: [],
      slides: images.map((image, index) => {
        // Entries belong to pictures by position. The third picture without one becomes "p3" and
        // "Slide 3"; otherwise the title in the content goes before that of the page.
        const { id, title, content } = described[index] ?? {}
        return {
          index,
          page_id: text(id) || `p${index + 1}`,
          title: text(normalizeObject(content).title) || text(title) || `Slide ${index + 1}`,
          image_path: String(image),
          image_url: createLocalPreviewUrl(String(image)),
          left_out: slideLeftOut(leftOut[index]),
        }
      }),
    }
  }
}

/** What the agent left beside the presentation; null unless it is a file with JSON. Links would show other files. */
async function readSidecar(filePath: string, workspaceRoot: string): Promise<unknown> {
  // A missing file, a refused path and broken JSON all end as null, so that the pictures are still
  // shown.
  try {
    // lstat describes a link itself, so its inode differs from that of a file opened through it.
    // Bigint keeps large inode numbers exact, which the comparison needs.
    const entry = await lstat(filePath, { bigint: true })
    await using file = await openConfinedFile(filePath, workspaceRoot)
    return entry.ino === file.status.ino ? JSON.parse(await file.handle.readFile('utf8')) : null
  } catch {
    return null
  }
}
