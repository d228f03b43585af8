/*
 * Keeps picked files in a map from random ids to paths, and hands out only the id, name, type and
 * size. Picking checks the files and fills the map; storing looks up an id, passes its path to the
 * given storeFile and forgets the entry on success. Expired entries are swept when either begins,
 * not by a timer. The map lives in memory, so ids don't outlast the process.
 */
import { randomUUID } from 'node:crypto'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import type { LocalAttachmentSelection } from '@quillstead/types/workspace-files'
import { mapAtOnce } from '../disk/at-once.ts'
import { AttachmentError } from './attachment-error.ts'

export const LOCAL_ATTACHMENT_SELECTION_TTL_MS = 30 * 60 * 1000

export interface AttachmentSelectionDependencies<Attachment> {
  pickFiles(): Promise<{ canceled: boolean; filePaths: string[] }>
  storeFile(filePath: string, labels: { fileName: string; mimeType: string }): Promise<Attachment>
  guessMime(filePath: string): string
}

/** Files that the user has picked, until they are stored. Pages never learn where the files lie. */
export interface AttachmentSelections<Attachment> {
  select(): Promise<{ canceled: boolean; items: LocalAttachmentSelection[] }>
  /** A selection can be stored once; after a failure it can be tried again. */
  store(selectionId: string): Promise<Attachment>
  selectAndStore(): Promise<{ canceled: boolean; items: Attachment[] }>
  /** False when there was no such selection. */
  release(selectionId: string): boolean
}

export function createAttachmentSelections<Attachment>({
  pickFiles,
  storeFile,
  guessMime,
}: AttachmentSelectionDependencies<Attachment>): AttachmentSelections<Attachment> {
  const selectedFiles = new Map<string, SelectedFile>()

  function dropExpired(): void {
    const oldest = Date.now() - LOCAL_ATTACHMENT_SELECTION_TTL_MS
    // An entry of exactly 30 minutes still counts: picked at 12:00:00.000, it can be stored at
    // 12:30:00.000 but not a millisecond later.
    for (const [id, { selectedAt }] of selectedFiles) if (selectedAt < oldest) selectedFiles.delete(id)
  }

  async function select(): Promise<{ canceled: boolean; items: LocalAttachmentSelection[] }> {
    dropExpired()
    const { canceled, filePaths } = await pickFiles()
    if (canceled) return { canceled: true, items: [] }
    // One folder or empty file among the picked ones rejects the whole pick, before the map has
    // any of them.
    const files = await Promise.all(filePaths.map((filePath) => describeFile(path.resolve(filePath), guessMime)))
    // The path and the time are split off here, so that they reach the map but not the returned
    // item.
    const items = files.map(({ sourcePath, selectedAt, ...file }) => {
      const selectionId = randomUUID()
      selectedFiles.set(selectionId, { sourcePath, selectedAt, ...file })
      return { selectionId, ...file }
    })
    return { canceled: false, items }
  }

  async function store(selectionId: string): Promise<Attachment> {
    dropExpired()
    const file = selectedFiles.get(selectionId)
    if (!file) throw new AttachmentError('ATTACHMENT_SELECTION_EXPIRED')
    const attachment = await storeFile(file.sourcePath, { fileName: file.fileName, mimeType: file.mimeType })
    // Reached only when storeFile succeeded; after a failure the entry stays for another try until
    // it expires.
    selectedFiles.delete(selectionId)
    return attachment
  }

  return {
    select,
    store,
    async selectAndStore() {
      const { canceled, items } = await select()
      if (canceled) return { canceled, items: [] }
      try {
        return { canceled, items: await mapAtOnce(items, FILES_AT_ONCE, ({ selectionId }) => store(selectionId)) }
      } finally {
        // After a failure the caller gets no ids, so entries not yet stored could be neither
        // retried nor released. For stored ones this does nothing.
        for (const { selectionId } of items) selectedFiles.delete(selectionId)
      }
    },
    release: (selectionId) => selectedFiles.delete(selectionId),
  }
}

interface SelectedFile {
  sourcePath: string
  fileName: string
  mimeType: string
  size: number
  selectedAt: number
}

/** Each may be large. */
const FILES_AT_ONCE = 4

/**
 * Follows links, so a link to a regular file passes. The time to expiry starts here, after the
 * dialog has closed.
 */
async function describeFile(sourcePath: string, guessMime: (filePath: string) => string): Promise<SelectedFile> {
  const status = await stat(sourcePath)
  if (!status.isFile()) throw new AttachmentError('ATTACHMENT_NOT_A_FILE')
  if (status.size === 0) throw new AttachmentError('ATTACHMENT_EMPTY')
  return {
    sourcePath,
    fileName: path.basename(sourcePath),
    mimeType: guessMime(sourcePath),
    size: status.size,
    selectedAt: Date.now(),
  }
}
