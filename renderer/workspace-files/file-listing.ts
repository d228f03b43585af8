import type {
  FileCoverage,
  FileEntry,
  FileListQuery,
  FilePage,
  FileQueryTarget,
  FileReference,
  FileRetractionStatus,
} from '@quillstead/types/file-reference'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import { fileReferenceTarget, fileTargetKey } from '../shell/bridge/file-reference.ts'
import { FileQueryFailure } from './file-query-failure.ts'
import { fileReferenceIdentityKey } from './file-reference-keys.ts'

/** What was read of a list so far. */
export interface FileListing {
  entries: readonly FileEntry[]
  revision: string
  coverage: FileCoverage
  retractionStatus?: FileRetractionStatus
  /** Leads to the next page; null once the list is complete. */
  nextCursor: string | null
}

export type FileListPort = Pick<ProductFilePort, 'listFiles'> & Partial<Pick<ProductFilePort, 'inspectFile'>>

export interface FileListRequest {
  target: FileQueryTarget
  /** Pages have a size of their own, whatever limit stands here. */
  query: Omit<FileListQuery, 'cursor'>
  /** Reads one more page of this listing. Without it the list is read from its start. */
  after?: FileListing
  /** Pages are read until there are as many entries, or no more. */
  atLeast: number
  atMost: number
  signal: AbortSignal
}

/** The pages of one list belong together only as long as they tell of the same revision of it. */
export class FileListChanged extends Error {
  override readonly name = 'FileListChanged'
}

export async function readFileListing(port: FileListPort, request: FileListRequest): Promise<FileListing> {
  const { target, query, after, atLeast, atMost, signal } = request
  const parent = query.parent && (await refreshFolder(port, target, query.parent, signal))
  const isOfThisList = createEntryCheck(target, query, parent)
  const entries = [...(after?.entries ?? [])]
  const newKeys = new Set<string>()
  const cursors = new Set<string>()
  let held: Pick<FilePage, 'revision' | 'coverage'> | undefined = after
  let cursor = after?.nextCursor ?? null

  for (;;) {
    signal.throwIfAborted()
    if (cursor !== null) cursors.add(cursor)
    const pageQuery = { ...query, parent, name_query: query.name_query || undefined, cursor, limit: PAGE_SIZE }
    const page = await port.listFiles(target, pageQuery, { signal })
    held ??= page
    if (page.revision !== held.revision || page.coverage !== held.coverage) throw new FileListChanged()
    for (const entry of page.entries) {
      isOfThisList(entry)
      const key = fileReferenceIdentityKey(entry.file_ref)
      if (newKeys.has(key)) throw new FileQueryFailure('failure.listRepeats')
      newKeys.add(key)
      entries.push(entry)
    }
    if (after?.entries.some(({ file_ref }) => newKeys.has(fileReferenceIdentityKey(file_ref)))) {
      throw new FileQueryFailure('failure.listRepeats')
    }
    if (entries.length > atMost) throw new FileQueryFailure('failure.listTooLong')
    cursor = page.next_cursor
    if (cursor !== null && (page.entries.length === 0 || cursors.has(cursor))) {
      throw new FileQueryFailure('failure.listStuck')
    }
    if (after || cursor === null || entries.length >= atLeast) {
      const { revision, coverage, retraction_status } = page
      const listing = { entries, revision, coverage, nextCursor: cursor }
      return retraction_status ? { ...listing, retractionStatus: retraction_status } : listing
    }
  }
}

const PAGE_SIZE = 100

/** A folder is listed by its current revision. */
async function refreshFolder(
  port: FileListPort,
  target: FileQueryTarget,
  folder: FileReference,
  signal: AbortSignal,
): Promise<FileReference> {
  if (!port.inspectFile) throw new FileQueryFailure('failure.noFolders')
  const entry = await port.inspectFile(target, folder, { signal, refreshReference: true })
  if (!entry.is_directory || entry.availability === 'unavailable') {
    throw new FileQueryFailure('failure.folderGone', 'file_query_not_found')
  }
  return entry.file_ref
}

function createEntryCheck(target: FileQueryTarget, { scope }: Pick<FileListQuery, 'scope'>, parent?: FileReference) {
  const targetKey = fileTargetKey(target)
  const parentKey = parent && fileReferenceIdentityKey(parent)
  return ({ file_ref }: FileEntry) => {
    if (fileTargetKey(fileReferenceTarget(file_ref)) !== targetKey || file_ref.scope !== scope) {
      throw new FileQueryFailure('failure.elsewhere')
    }
    if (fileReferenceIdentityKey(file_ref) === parentKey) throw new FileQueryFailure('failure.folderInItself')
  }
}
