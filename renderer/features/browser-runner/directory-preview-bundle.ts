/*
 * Turns a descriptor's directory listing into a preview bundle, plus a function that reads one of
 * the listed files. The bundle carries paths, types, digests and sizes but no bytes, and is
 * validated before the caller gets it. Bytes come through the port only when readResource is
 * called, which looks paths up in the same listing, so a path outside it fails.
 */
import type { FileContentDescriptor } from '@quillstead/types/file-reference'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import { fileReferenceTarget } from '../../shell/bridge/file-reference.ts'
import { translate } from '../../shell/text/translate.ts'
import { newPreviewSession, validatePreviewBundle, type PreviewBundle, type ReadPreviewFile } from './preview-bundle.ts'

const LIFETIME_MILLIS = 60 * 60 * 1000

/** Shows a web page together with the files beside it, each of which is read when the page wants it. */
export function createDirectoryPreviewBundle(
  files: Pick<ProductFilePort, 'readContent'>,
  { file_tree: tree }: Pick<FileContentDescriptor, 'file_tree'>,
): { bundle: PreviewBundle; readResource: ReadPreviewFile } {
  if (!tree) throw new Error(translate('sharedProject.directoryPreviewUnavailable', {}, '文件目录预览不可用'))
  const bundle: PreviewBundle = {
    ...newPreviewSession(LIFETIME_MILLIS),
    entrypoint: tree.entrypoint,
    sourceRevisionHash: tree.revision,
    previewProfile: 'interactive-isolated',
    routing: { mode: 'multi-page' },
    files: tree.files.map(({ path, content }) => ({
      path,
      mediaType: content.media_type,
      sha256: content.sha256,
      byteLength: Number(content.byte_length),
    })),
  }
  validatePreviewBundle(bundle)
  const byPath = new Map(tree.files.map((file) => [file.path, file]))

  async function readResource(path: string, signal: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
    signal.throwIfAborted()
    const file = byPath.get(path)
    if (!file) throw new Error(translate('sharedProject.previewFileMissing', {}, '预览资源不在目录快照中'))
    const { file_ref, content } = file
    const bytes = await files.readContent(fileReferenceTarget(file_ref), file_ref, content, { signal })
    // The copy is made before the finally block runs, so the caller keeps its bytes while the
    // buffer from the port is zeroed, even when the signal was aborted during the read.
    try {
      signal.throwIfAborted()
      return new Uint8Array(bytes)
    } finally {
      bytes.fill(0)
    }
  }

  return { bundle, readResource }
}
