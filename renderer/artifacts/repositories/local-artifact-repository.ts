/*
 * Reads, streams and saves files in a workspace folder through the desktop bridge. Reading a text
 * records its identity and digest under its path; a save sends that record along and replaces it
 * with the one in the answer, so a read has to come before the first save. A .pptx is shown by
 * pictures of its slides where these can be had, and as a plain file otherwise. The records belong
 * to one repository object, so a second one knows nothing of what the first has read.
 */
import { decodeFile, encodingOf } from '@quillstead/types/decode-file'
import type { WorkspaceFileContent, WorkspaceTextSaved } from '@quillstead/types/workspace-files'
import { requireCommandResult } from '../../shell/bridge/desktop-bridge.ts'
import {
  createLocalPreviewUrl,
  listLocalFileOpenMethods,
  type LocalFileOptions,
  openLocalFile,
  readLocalFile,
  readLocalFileChunk,
  revealLocalFileInManager,
  writeLocalTextFile,
} from '../../shell/bridge/local-files.ts'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import { displayTitleOfArtifact, extensionOfArtifact } from '../model/artifact-paths.ts'
import {
  type ArtifactRepository,
  type ArtifactRequest,
  NO_ARTIFACT_CAPABILITIES,
} from '../model/artifact-repository.ts'
import { chooseEditor, isKnownTextExtension } from '../model/editor-choice.ts'
import type { ArtifactSharing } from '../publication/artifact-sharing.ts'
import { bytesOfBase64 } from '../reading/base64.ts'
import { findLocalPresentation } from './local-presentation.ts'

/**
 * A whole read is limited to 32 MiB, while a text read in parts asks for 512 KiB at a time.
 */
const MAX_READ_BYTES = 32 * 1024 * 1024
const PART_BYTES = 512 * 1024

/**
 * Files in the folders of the user. A text is saved only over the version that this repository has read or written last.
 * Without `sharing` nothing is shared.
 */
export function createLocalArtifactRepository({ sharing }: { sharing?: ArtifactSharing } = {}) {
  const baselines = new Map<string, Pick<WorkspaceTextSaved, 'fileIdentity' | 'contentSha256'>>()

  return {
    list: async () => [],

    getCapabilities({ artifact }) {
      const extension = extensionOfArtifact(artifact)
      const choice = chooseEditor({ extension, mimeType: artifact.mimeType })
      const isText = choice?.editable === true && isKnownTextExtension(extension)
      const isRich = extension === 'pptx' || choice?.kind === 'markdown'
      // Rich wins where both hold, so Markdown gets 'rich' although it is a text too. Where
      // neither holds, as for a .pdf, `inlineEditMode` isn't overridden here at all.
      return {
        ...NO_ARTIFACT_CAPABILITIES,
        canShare: sharing?.isOffered() ?? false,
        canOpenInFileManager: true,
        canInlineEdit: isText || extension === 'pptx',
        ...((isText || isRich) && { inlineEditMode: isRich ? 'rich' : 'source' }),
        canOpenWith: true,
        canCopyPath: true,
      }
    },

    async read(request) {
      const { artifact } = request
      const { path, options } = placeOf(request)
      const extension = extensionOfArtifact(artifact)
      // A failed drawing gives undefined instead of throwing, and the file is then read like any
      // other below.
      const presentation = extension === 'pptx' ? await findLocalPresentation(path, options) : undefined
      if (presentation) {
        return {
          path,
          fileName: displayTitleOfArtifact(artifact),
          size: artifact.size,
          mimeType: artifact.mimeType,
          isBinary: true,
          truncated: false,
          presentation,
        }
      }
      const read = requireCommandResult(await readLocalFile(path, MAX_READ_BYTES, options))
      const { fileIdentity, contentSha256 } = read
      // Saving needs both the identity and the digest. A text that comes without them is still
      // shown, but gets no baseline and no `editable`.
      const isText = !read.isBinary && fileIdentity !== undefined && contentSha256 !== undefined
      if (isText) baselines.set(path, { fileIdentity, contentSha256 })
      const isPage = extension === 'html' || extension === 'htm'
      // The order of the spreads matters: a text decoded anew has to come after `read` to replace
      // its `textContent`.
      return {
        ...read,
        ...(await inOwnEncoding(read, options)),
        ...(isText && { editable: isKnownTextExtension(extension) }),
        ...(isPage && { previewUrl: await createLocalPreviewUrl(path, options) }),
      }
    },

    async *readTextParts(request) {
      const { path, options } = placeOf(request)
      let decoder = new TextDecoder('utf-8', { ignoreBOM: true })
      let isPlain = true
      // The true size comes with the first part. Starting at 1 lets the loop run once to learn it.
      for (let offset = 0, size = 1; offset < size;) {
        const part = requireCommandResult(await readLocalFileChunk(path, offset, PART_BYTES, options))
        const bytes = bytesOfBase64(part.base64Content)
        // Ends the reading of an empty file, or of one that has become shorter meanwhile. Without
        // this, `offset` would stand still and the loop would never end.
        if (bytes.length === 0) return
        // The first sign beyond English letters tells the encoding.
        if (isPlain) decoder = new TextDecoder(encodingOf(withoutCutSign(bytes)), { ignoreBOM: true })
        // Once a byte from 0x80 up has come, the decoder is kept for the rest of the file. It may
        // hold the first bytes of a sign that the next part completes, and a new decoder would
        // lose them.
        isPlain &&= bytes.every((byte) => byte < 0x80)
        size = part.size
        offset += bytes.length
        // The last part is decoded with `stream` false, which makes the decoder give out what it
        // still holds back.
        yield decoder.decode(bytes, { stream: offset < size })
      }
    },

    async saveText({ text, autosave, ...request }) {
      const { path, options } = placeOf(request)
      const baseline = baselines.get(path)
      if (!baseline) throw new ArtifactFailure('noBaseline')
      const saved = requireCommandResult(await writeLocalTextFile(path, text, baseline, { ...options, autosave }))
      // The file now has the digest of this save, so the next save passes without another read. If
      // the write throws, the old baseline stays.
      baselines.set(path, { fileIdentity: saved.fileIdentity, contentSha256: saved.contentSha256 })
    },

    ...(sharing && {
      getShareState: sharing.getShareState,
      getShareContents: sharing.getShareContents,
      // A share named in the request goes before the one noted on the artifact; with neither, null
      // is passed.
      share: (request) =>
        sharing.share({ ...request, existingShare: request.existingShare ?? request.artifact.share ?? null }),
      revokeShare: sharing.revokeShare,
    }),

    async listOpenMethods(request) {
      const { path, options } = placeOf(request)
      return requireCommandResult(await listLocalFileOpenMethods(path, options))
    },

    async openWithMethod({ method, ...request }) {
      const { path, options } = placeOf(request)
      await openLocalFile(path, { mode: method.mode, preferredApp: method.preferredApp, ...options })
    },

    async openInFileManager(request) {
      const { path, options } = placeOf(request)
      await revealLocalFileInManager(path, options)
    },
  } satisfies ArtifactRepository
}

function placeOf({ artifact, workspace }: ArtifactRequest) {
  return { path: artifact.localPath ?? artifact.path, options: { workspaceRoot: workspace.path } }
}

/** So that a sign of several bytes at the end isn't taken for one of an older encoding. */
function withoutCutSign(bytes: Uint8Array): Uint8Array {
  // For the bytes 61 C3 only 61 is kept, as C3 may begin a sign that the next part ends. If no
  // byte is below 0x80, there is no sure place to cut and all are kept.
  const end = bytes.findLastIndex((byte) => byte < 0x80)
  return end < 0 ? bytes : bytes.subarray(0, end + 1)
}

/** Texts come as if all were UTF-8. What isn't is read anew by its bytes. */
async function inOwnEncoding(
  { path, size, textContent }: WorkspaceFileContent,
  options: LocalFileOptions,
): Promise<{ textContent?: string }> {
  // U+FFFD is what a decoder puts in place of bytes it can't read. Without it the empty object
  // leaves the text as it was.
  if (!textContent?.includes('\ufffd')) return {}
  const bytes = new Uint8Array(size)
  // An answer may be shorter than what was asked for, so it goes on from wherever the last one
  // ended.
  for (let offset = 0; offset < size;) {
    const { base64Content } = requireCommandResult(await readLocalFileChunk(path, offset, size - offset, options))
    const part = bytesOfBase64(base64Content)
    // It has changed since, and will soon be read again.
    if (part.length === 0) return {}
    // `set` throws when a part reaches beyond the array, so anything past `size` is cut off.
    bytes.set(part.subarray(0, size - offset), offset)
    offset += part.length
  }
  return { textContent: decodeFile(bytes) }
}
