import { openDB, type DBSchema, type IDBPDatabase } from 'idb'

/** A text that isn't in its file yet. */
export interface FileDraft {
  text: string
  /** What the file held when the user began to change it, and in which version. */
  baseText: string
  version?: string
  /** What a save has written that nobody has answered yet. */
  writtenText?: string
}

interface DraftSchema extends DBSchema {
  drafts: { key: string; value: FileDraft }
}

export type DraftDatabase = IDBPDatabase<DraftSchema>

export function openDraftDatabase(): Promise<DraftDatabase> {
  return openDB<DraftSchema>('quillstead-file-drafts', 1, {
    upgrade: (database) => void database.createObjectStore('drafts'),
    blocking(_current, _blocked, { target }) {
      // Another page wants a newer version.
      if (target instanceof IDBDatabase) target.close()
    },
  })
}
