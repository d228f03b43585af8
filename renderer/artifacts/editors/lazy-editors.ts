import { normalizeMediaType } from '@quillstead/artifact-contract/media-types'
import type { Component } from 'vue'
import { extensionOfArtifact } from '../model/artifact-paths.ts'
import { chooseEditor } from '../model/editor-choice.ts'
import type { PreviewArtifact } from '../model/preview-artifact.ts'

/** What is large comes when a file needs it, and once for all files. */
export const EDITOR_LOADERS = {
  source: () => import('./QuillsteadSourceEditor.vue'),
  document: () => import('./QuillsteadDocumentEditor.vue'),
  visual: () => import('../../shell/markdown/QuillsteadMarkdownVisualEditor.vue'),
  table: () => import('./QuillsteadDelimitedTableEditor.vue'),
  presentation: () => import('../presentation/QuillsteadPptPreview.vue'),
  /** Reads office documents. */
  archive: () => import('../formats/read-format.ts'),
} satisfies Record<string, () => Promise<object | { default: Component }>>

const PRESENTATION_MANIFEST = 'application/vnd.quillstead.presentation-manifest+json'

/** Starts the loads that a file will need, so that they run while its content is read. */
export async function warmUpArtifactEditors(
  artifact: Pick<PreviewArtifact, 'title' | 'path' | 'mimeType' | 'runtimeContentRef'>,
  { editable }: { editable: boolean },
): Promise<void> {
  const { title, path, runtimeContentRef } = artifact
  const extension = extensionOfArtifact(artifact)
  const mimeType = artifact.mimeType.toLowerCase()
  const choice = chooseEditor({ extension, mimeType })
  const loads: Promise<unknown>[] = []

  if (choice?.kind === 'markdown') {
    if (editable) loads.push(EDITOR_LOADERS.document(), EDITOR_LOADERS.visual())
  } else if (choice?.kind === 'delimited-table') {
    if (editable) loads.push(EDITOR_LOADERS.table())
  } else if (choice && choice.kind !== 'html') {
    loads.push(EDITOR_LOADERS.source())
    if (choice.sourceLanguage === 'auto') loads.push(loadLanguage(title || path))
  }
  const isManifest = normalizeMediaType(runtimeContentRef?.media_type ?? '') === PRESENTATION_MANIFEST
  const isOffice =
    /^(docx|xls[xm]|pptx)$/.test(extension) || /(wordprocessing|spreadsheet|presentation)ml/.test(mimeType)
  if (isOffice && !isManifest) loads.push(EDITOR_LOADERS.archive())
  if (extension === 'pptx' || mimeType.includes('presentationml')) loads.push(EDITOR_LOADERS.presentation())
  // What fails now is loaded again when it is shown.
  await Promise.allSettled(loads)
}

async function loadLanguage(fileName: string): Promise<unknown> {
  const { loadSourceLanguage } = await import('./source-language.ts')
  return loadSourceLanguage(fileName)
}
