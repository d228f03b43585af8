/** Reads single files of a workspace, whole or in parts. Payloads come authorised. */
import path from 'node:path'
import type {
  WorkspaceFileChunk,
  WorkspaceFileContent,
  WorkspaceFileStatus,
  WorkspacePresentationBundle,
} from '@quillstead/types/workspace-files'
import { fileIdentityFromStat } from '../environment/shared-helpers.ts'
import { confinedStatus, openConfinedFile, unlessMissing } from './confined-file.ts'
import { readAsText, readRange, toBase64 } from './file-content.ts'
import type { PresentationWorkspaceService } from './quillstead-presentation-workspace-service.ts'
import { modifiedMsOf } from './workspace-entries.ts'
import {
  type AuthorizedPayload,
  type WorkspacePaths,
  assertRealPathInsideWorkspace,
  createWorkspaceFilePayloadError,
  payloadText,
} from './workspace-paths.ts'

/**
 * Bounds the size of a file that may be read whole, not the length of the reply, unless the
 * environment gives a usable number instead.
 */
export const DEFAULT_WORKSPACE_FULL_READ_MAX_BYTES = 32 * 1024 * 1024
/**
 * Bounds a single chunk, and is also its length when the payload asks for none.
 */
export const DEFAULT_WORKSPACE_CHUNK_READ_MAX_BYTES = 8 * 1024 * 1024

export interface WorkspaceReads {
  /** The whole file, refused when it is too large for that. A missing one is no error. */
  readLocalFile(payload: AuthorizedPayload): Promise<WorkspaceFileContent>
  /**
   * Offset and length count bytes, so a chunk may begin or end inside a character; that is why its
   * content is base64. A missing file rejects here, unlike in a whole read.
   */
  readLocalFileChunk(payload: AuthorizedPayload): Promise<WorkspaceFileChunk>
  statLocalFile(payload: AuthorizedPayload): Promise<WorkspaceFileStatus>
  createPreviewUrl(payload: AuthorizedPayload): Promise<{ previewUrl: string }>
  /**
   * Rejects for names that don't end with .pptx, and when no presentation service was given.
   */
  readPresentation(payload: AuthorizedPayload): Promise<WorkspacePresentationBundle>
  /** The path that the payload names; empty when it names none. */
  confinedFilePath(payload: AuthorizedPayload): Promise<string>
}

export interface WorkspaceReadDependencies extends Pick<WorkspacePaths, 'resolveScopedWorkspacePath'> {
  guessMime(filePath: string): string
  createLocalPreviewUrl(filePath: string): string
  /** For a web page that shows with the files beside it. */
  createSiteUrl(pagePath: string, workspace: { id: string; root: string }, hosts?: readonly string[]): Promise<string>
  /**
   * Looked up when a presentation is asked for, so the other reads work without it.
   */
  quillsteadPresentationWorkspaceService?: PresentationWorkspaceService | null
}

export function createWorkspaceReads(dependencies: WorkspaceReadDependencies): WorkspaceReads {
  const { resolveScopedWorkspacePath, guessMime, createLocalPreviewUrl, createSiteUrl } = dependencies
  // Callers name the file in any of these three fields; every method gets its path here, so they
  // agree on it.
  const filePathOf = (payload: AuthorizedPayload) =>
    resolveScopedWorkspacePath(payload, 'file_path', 'filePath', 'path')

  return {
    async readLocalFile(payload) {
      const filePath = filePathOf(payload)
      const described = { path: filePath, fileName: path.basename(filePath), mimeType: guessMime(filePath) }
      const limit = limitFrom('QUILLSTEAD_WORKSPACE_FULL_READ_MAX_BYTES', DEFAULT_WORKSPACE_FULL_READ_MAX_BYTES)
      // What the caller wants back, which is apart from the limit: a 20 MiB file is accepted under
      // a limit of 32 MiB, but only its first 8 MiB are answered unless more is asked for.
      const wanted = firstSize(payload.max_bytes, payload.maxBytes) ?? DEFAULT_REPLY_BYTES

      const root = payload.workspace_root
      // The handle is closed however the method ends, also when a size check throws. A missing
      // file leaves nothing here, which `await using` accepts.
      await using file = await unlessMissing(openConfinedFile(filePath, root), filePath, root)
      if (!file) return { ...described, size: 0, isBinary: false, truncated: false, missing: true }
      // Refuses by the known size before any content is read.
      if (file.status.size > limit) throw tooLarge(file.status.size, limit)
      // A lowered limit also shortens the reply: with a limit of 1 MiB and nothing asked for, 1
      // MiB is kept rather than 8.
      const keep = Math.min(wanted, limit)
      const { text, isBinary, size, sha256 } = await readAsText(file.handle, file.status.size, { keep, limit })
      // Checked again with the size found while reading, since the file may have grown after its
      // status was taken.
      if (size > limit) throw tooLarge(size, limit)

      // `size` and the hash come from the read itself, and `truncated` compares that size with
      // what was kept. The content stands in one of two fields, so a reader must look at
      // `isBinary` or at which field is there.
      return {
        ...described,
        size,
        isBinary,
        truncated: size > keep,
        fileIdentity: fileIdentityFromStat(file.status),
        modifiedMs: modifiedMsOf(file.status),
        contentSha256: sha256,
        ...(isBinary ? { base64Content: text } : { textContent: text }),
      }
    },

    async readLocalFileChunk(payload) {
      const filePath = filePathOf(payload)
      await using file = await openConfinedFile(filePath, payload.workspace_root)
      // Made a plain number because `Math.min` throws on a bigint.
      const size = Number(file.status.size)
      // Fractions are dropped and negatives start at the beginning: 1.9 becomes 1, and -1 becomes
      // 0.
      const offset = Math.max(0, Math.trunc(Number(payload.offset ?? 0)))
      const limit = limitFrom('QUILLSTEAD_WORKSPACE_CHUNK_READ_MAX_BYTES', DEFAULT_WORKSPACE_CHUNK_READ_MAX_BYTES)
      // The first usable size wins in this order, so `length` counts only when neither spelling of
      // the maximum holds a positive number.
      const wanted = firstSize(payload.max_bytes, payload.maxBytes, payload.length, payload.chunkSize) ?? limit
      // The smallest bound wins: in a file of 10 bytes, offset 8 with 5 wanted reads 2. An offset
      // past the end makes the remainder negative, which the outer `Math.max` turns into an empty
      // read.
      const bytes = await readRange(file.handle, offset, Math.max(0, Math.min(wanted, limit, size - offset)))
      // `offset` is the corrected one and `byteLength` counts what was really read, so their sum
      // is where the next chunk starts.
      return {
        path: filePath,
        fileName: path.basename(filePath),
        size,
        mimeType: guessMime(filePath),
        offset,
        byteLength: bytes.length,
        base64Content: await toBase64(bytes),
      }
    },

    async statLocalFile(payload) {
      const filePath = filePathOf(payload)
      // Folders and other things than files are described too; the caller tells them apart by the
      // flags. A missing path rejects.
      const { status } = await confinedStatus(filePath, payload.workspace_root)
      const modifiedMs = modifiedMsOf(status)
      return {
        path: filePath,
        size: Number(status.size),
        modifiedMs,
        isFile: status.isFile(),
        isDirectory: status.isDirectory(),
        modifiedAtMs: modifiedMs,
        dev: String(status.dev),
        ino: String(status.ino),
        fileIdentity: fileIdentityFromStat(status),
      }
    },

    async createPreviewUrl(payload) {
      const filePath = filePathOf(payload)
      const { workspace_root: root, workspace_id: id } = payload
      // Only a literal `true` asks for a site. The path then goes on unresolved, together with the
      // workspace's id and root.
      if (payload.asSite === true) {
        // Hosts come as one text separated by spaces; the filter drops the empty pieces that
        // doubled spaces leave, so "a  b" gives two hosts.
        const hosts = payloadText(payload, 'hosts').split(' ').filter(Boolean)
        return { previewUrl: await createSiteUrl(filePath, { id, root }, hosts) }
      }
      // A missing file still gets a URL, made from the path as it was named.
      const found = await unlessMissing(confinedStatus(filePath, root), filePath, root)
      // By its real path, so that a link can't be pointed elsewhere while the URL is valid.
      return { previewUrl: createLocalPreviewUrl(found?.realPath ?? filePath) }
    },

    async readPresentation(payload) {
      const filePath = filePathOf(payload)
      await assertRealPathInsideWorkspace(filePath, payload.workspace_root)
      // Goes by the name alone, in any case: Deck.PPTX passes.
      if (!filePath.toLowerCase().endsWith('.pptx')) {
        throw createWorkspaceFilePayloadError('presentation path must end with .pptx')
      }
      const service = dependencies.quillsteadPresentationWorkspaceService
      if (!service) throw new Error('presentation workspace service is unavailable')
      return service.bundle(filePath, { workspaceRoot: payload.workspace_root })
    },

    async confinedFilePath(payload) {
      const filePath = filePathOf(payload)
      // The file may be missing, so a path can be confirmed before anything is written there. An
      // empty path skips the check and is returned as it is.
      if (filePath) await assertRealPathInsideWorkspace(filePath, payload.workspace_root, { allowMissing: true })
      return filePath
    },
  }
}

/** More is answered only when it is asked for. */
const DEFAULT_REPLY_BYTES = 8 * 1024 * 1024

function tooLarge(size: number | bigint, limit: number): Error {
  return createWorkspaceFilePayloadError(
    `文件大小 ${size} bytes 超过整读上限 ${limit} bytes，请使用 workspace_read_local_file_chunk 分块读取`,
  )
}

/**
 * An unset variable becomes NaN, and zero or a negative number is no usable size either, so all of
 * them give the fallback.
 */
function limitFrom(variable: string, fallback: number): number {
  return firstSize(Number(process.env[variable])) ?? fallback
}

/** The first usable number of bytes. */
function firstSize(...values: unknown[]): number | undefined {
  // Numbers written as text are passed over, as are 0, negatives, NaN and Infinity; 3.7 counts as
  // 3.
  const size = values.find((value) => typeof value === 'number' && Number.isFinite(value) && value > 0)
  return size === undefined ? undefined : Math.trunc(size as number)
}
