import type { BigIntStats } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { create } from '@bufbuild/protobuf'
import { type ContentRef, ContentRefSchema } from '@quillstead/agent-protocol/common'
import { FileQueryFailureCode } from '@quillstead/agent-protocol/file_query'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import { v5 } from 'uuid'
import { ToolFailure } from '../tool-contract/tool-failure.ts'
import { locate, type Workplace } from '../tool-contract/workplace.ts'
import type { Workplaces } from '../tool-contract/workplaces.ts'
import { createFileExaminer, streamFile } from './file-contents.ts'
import { fileRevision } from './file-revision.ts'
import { FileRefusal, type FileSource, type FoundFile, notFound, type OpenedFile } from './found-file.ts'
import { walk } from './walk.ts'

/** The files of the user's folders. What holds for the file tools holds here: no link leads out of a folder. */
export interface FolderFiles {
  /** From the workspace on. Nothing for what is no file of a folder. */
  pathOf(source: FileSource): string | undefined
  find(workspaceId: string, filePath: string): Promise<FoundFile>
  /** What lies in one folder, or all files below it whose names hold a text. */
  list(query: FolderQuery, signal: AbortSignal): Promise<readonly FoundFile[]>
}

export interface FolderQuery {
  workspaceId: string
  /** Empty for the workspace itself. */
  folder: string
  /** In lower case, or empty. */
  text: string
  /** One more page of a list that was read a moment ago. */
  isContinued: boolean
}

/** Pages refuse to read more at once. */
export const MAX_OPENED_BYTES = 264 * 1024 * 1024 + 12
export const MAX_FOUND = 1000
/** Whoever reads a long list page by page gets one state of it, and not the work of reading it each time. */
const KEEP_MS = 1000

export function createFolderFiles(workplaces: Workplaces): FolderFiles {
  const examine = createFileExaminer()
  let latest: { key: string; readAt: number; files: readonly FoundFile[] } | undefined

  async function enter(workspaceId: string, filePath: string): Promise<EnteredFolder> {
    const workplace = await workplaces.find(workspaceId)
    if (workplace.folder === null) {
      throw new FileRefusal(FileQueryFailureCode.UNAVAILABLE, 'The folder of this workspace is not there now')
    }
    const { real, isInside } = await locate(`./${filePath}`, workplace).catch((error: unknown) => {
      throw error instanceof ToolFailure ? denied() : error
    })
    if (!isInside) throw denied()
    return { workplace, real }
  }

  async function open(real: string, { revision, size }: { revision: string; size: bigint }): Promise<OpenedFile> {
    if (size > MAX_OPENED_BYTES) {
      throw new FileRefusal(FileQueryFailureCode.UNSUPPORTED, 'This file is too large to be opened here')
    }
    const { revision: examined, mediaType, byteLength, sha256 } = await examine(real)
    if (examined !== revision) throw new FileRefusal(FileQueryFailureCode.CHANGED, 'This file has changed')
    const content: ContentRef = create(ContentRefSchema, {
      contentId: { value: v5(revision, v5.URL) },
      mediaType,
      byteLength: BigInt(byteLength),
      sha256: { value: sha256 },
    })
    return { content, stream: () => streamFile(real, revision) }
  }

  function describe(workspaceId: string, filePath: string, real: string, status: BigIntStats): FoundFile {
    const revision = fileRevision(status)
    const isDirectory = status.isDirectory()
    const name = path.posix.basename(filePath)
    return {
      source: { case: 'nativePath', value: filePath },
      revision,
      name,
      isDirectory,
      ...(!isDirectory && { mediaType: guessMime(name), byteLength: Number(status.size) }),
      workspaceId,
      modifiedAt: Number(status.mtimeMs),
      async open() {
        if (isDirectory) throw new FileRefusal(FileQueryFailureCode.UNSUPPORTED, 'This is a folder')
        return open(real, { revision, size: status.size })
      },
    }
  }

  /** Folders first, then by name as people count. Hidden files and links are left out. */
  async function readFolder({ folder }: FolderQuery, { workplace, real }: EnteredFolder): Promise<FilePlace[]> {
    const collator = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true })
    const entries = await readdir(real, { withFileTypes: true })
    return entries
      .filter((entry) => isListed(entry.name) && (entry.isFile() || entry.isDirectory()))
      .sort(
        (one, other) =>
          Number(other.isDirectory()) - Number(one.isDirectory()) || collator.compare(one.name, other.name),
      )
      .map(({ name }) => ({ real: path.join(real, name), shown: path.posix.join(folder, name) }))
      .filter((place) => place.real !== workplace.ownFolder)
  }

  async function search(
    { folder, text }: FolderQuery,
    { workplace, real }: EnteredFolder,
    signal: AbortSignal,
  ): Promise<FilePlace[]> {
    const found: FilePlace[] = []
    for await (const file of walk(real, workplace)) {
      signal.throwIfAborted()
      const names = file.relative.split('/')
      if (!names.at(-1)!.toLowerCase().includes(text) || !names.every(isListed)) continue
      found.push({ real: file.real, shown: path.posix.join(folder, file.relative) })
      if (found.length === MAX_FOUND) break
    }
    return found
  }

  return {
    pathOf: (source) => (source.case === 'nativePath' ? source.value : undefined),

    async find(workspaceId, filePath) {
      const { real } = await enter(workspaceId, filePath)
      const status = await lstat(real, { bigint: true }).catch((error: unknown) => {
        throw hasCode(error, 'ENOENT', 'ENOTDIR') ? notFound() : error
      })
      if (!status.isFile() && !status.isDirectory()) throw notFound()
      return describe(workspaceId, filePath, real, status)
    },

    async list(query, signal) {
      const { workspaceId, folder, text, isContinued } = query
      const entered = await enter(workspaceId, folder)
      // It changes with the names in the folder.
      const revision = fileRevision(await lstat(entered.real, { bigint: true }))
      const key = JSON.stringify([workspaceId, folder, text, revision])
      if (isContinued && latest?.key === key && performance.now() - latest.readAt < KEEP_MS) return latest.files
      const places = await (text === '' ? readFolder(query, entered) : search(query, entered, signal))
      const found = places.map(async ({ real, shown }) => {
        // Without what has vanished meanwhile.
        const status = await lstat(real, { bigint: true }).catch(() => null)
        return status ? describe(workspaceId, shown, real, status) : []
      })
      const files = (await Promise.all(found)).flat()
      latest = { key, readAt: performance.now(), files }
      return files
    },
  }
}

interface EnteredFolder {
  workplace: Workplace
  /** Without links. */
  real: string
}

interface FilePlace {
  real: string
  /** From the workspace on, with slashes. */
  shown: string
}

function denied(): FileRefusal {
  return new FileRefusal(FileQueryFailureCode.DENIED, 'This file lies outside the workspace')
}

/** Pages refuse a whole list for a name that other systems would take for a path. */
export function isListed(name: string): boolean {
  // oxlint-disable-next-line no-control-regex
  return !name.startsWith('.') && name.isWellFormed() && !/[\\\u0000-\u001f\u007f]/.test(name)
}
