import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { writeNewFile } from '@quillstead/desktop-host-storage/durable-files'
import type { DocumentImageStored } from '@quillstead/types/workspace-files'
import { text } from '../environment/shared-helpers.ts'
import { openOrMakeFolder } from './confined-file.ts'
import { sha256Of } from './file-content.ts'
import { type AuthorizedPayload, type WorkspacePaths, createWorkspaceFilePayloadError } from './workspace-paths.ts'

export const MAX_DOCUMENT_IMAGE_BYTES = 10 * 1024 * 1024

/** Keeps an image that the user puts into a document in a folder beside it, so that the two can move together. */
export function createDocumentImages({
  resolveScopedWorkspacePath,
}: Pick<WorkspacePaths, 'resolveScopedWorkspacePath'>) {
  return async function storeDocumentImage(payload: AuthorizedPayload): Promise<DocumentImageStored> {
    const documentPath = resolveScopedWorkspacePath(payload, 'file_path', 'filePath', 'path')
    const extension = EXTENSIONS.get(text(payload.mimeType))
    if (!extension) throw createWorkspaceFilePayloadError('mimeType must name a kind of image')
    const { bytes } = payload
    if (!(bytes instanceof Uint8Array) || bytes.length === 0 || bytes.length > MAX_DOCUMENT_IMAGE_BYTES) {
      throw createWorkspaceFilePayloadError(`bytes must hold 1 to ${MAX_DOCUMENT_IMAGE_BYTES} bytes`)
    }
    // Its digest in the name keeps different images apart, and stores the same one only once.
    const digest = (await sha256Of(bytes)).slice(0, 12)
    const name = `${plainName(text(payload.fileName))}-${digest}${extension}`

    using folder = await openOrMakeFolder(path.dirname(documentPath), [IMAGE_FOLDER], payload.workspace_root)
    await writeNewFile(folder.at(name), bytes, { flushesName: true }).catch((error: unknown) => {
      if (!hasCode(error, 'EEXIST')) throw error
    })
    return { source: `${IMAGE_FOLDER}/${name}` }
  }
}

const IMAGE_FOLDER = 'images'

const EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ['image/jpeg', '.jpg'],
  ['image/png', '.png'],
  ['image/gif', '.gif'],
  ['image/webp', '.webp'],
  ['image/svg+xml', '.svg'],
])

/** What neither Markdown nor any file system reads as anything but a name. */
function plainName(fileName: string): string {
  const name = path.parse(fileName).name.replaceAll(/[^\p{L}\p{M}\p{N}]+/gu, '-')
  return /^.{0,40}/u.exec(name)![0].replaceAll(/^-|-$/g, '') || 'image'
}
