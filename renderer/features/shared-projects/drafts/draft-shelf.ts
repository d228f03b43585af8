import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import type { DraftRecord } from '../hosted/drafts/draft-record.ts'
import type { ContentSource } from '../hosted/ports.ts'

/** A project that a member has seen. It may be out of reach when they come back to what they wrote there. */
export interface KnownProject {
  readonly accountId: string
  readonly projectId: string
  readonly name: string
  readonly ownerName: string
}

/** What a member has written in the files of a project, and not published. */
export interface KeptDraft {
  readonly id: string
  readonly accountId: string
  readonly projectId: string
  readonly record: DraftRecord
  /** The file that was on the screen. */
  readonly filePath: string
  /** When each file got its text, in milliseconds since the epoch. */
  readonly changedAt: ReadonlyMap<string, number>
}

/** A text that isn't in the draft yet. It lies beside it: whoever types changes nothing else. */
export interface KeptEdit {
  readonly path: string
  readonly before: string
  readonly text: string
}

/** Keeps unpublished drafts on this computer, with all contents that only they have. */
export interface DraftShelf {
  projects(accountId: string): Promise<KnownProject[]>
  know(project: KnownProject): Promise<void>
  drafts(accountId: string): Promise<KeptDraft[]>
  /** By the texts of their digests. */
  contents(draftId: string): Promise<ReadonlyMap<string, Blob>>
  edit(draftId: string): Promise<KeptEdit | undefined>
  /** In place of what the draft was before. Contents that lie there already aren't read again. */
  keep(draft: KeptDraft, contents: ReadonlyMap<string, ContentSource>): Promise<void>
  /** Of a draft that is kept already. */
  keepEdit(draftId: string, edit: KeptEdit | undefined): Promise<void>
  remove(draftId: string): Promise<void>
}

const DATABASE = 'quillstead-shared-drafts'
const CHUNK = BigInt(WORKSPACE_CHUNK_BYTES)
/** So many are held in memory. */
const MAX_PIECES = 128

export function createDraftShelf(): DraftShelf {
  let opening: Promise<IDBPDatabase<ShelfSchema>> | undefined

  function open(): Promise<IDBPDatabase<ShelfSchema>> {
    const forget = () => void (opening = undefined)
    opening ??= openDB<ShelfSchema>(DATABASE, 1, {
      upgrade(database) {
        database.createObjectStore('projects', { keyPath: ['accountId', 'projectId'] })
        database.createObjectStore('drafts', { keyPath: 'id' }).createIndex('account', 'accountId')
        database.createObjectStore('contents')
        database.createObjectStore('edits')
      },
      terminated: forget,
    }).catch((error: unknown) => {
      forget()
      throw error
    })
    return opening
  }

  return {
    projects: async (accountId) => (await open()).getAll('projects', IDBKeyRange.bound([accountId], [accountId, []])),
    async know(project) {
      await (await open()).put('projects', project)
    },
    drafts: async (accountId) => (await open()).getAllFromIndex('drafts', 'account', accountId),

    async contents(draftId) {
      const transaction = (await open()).transaction('contents')
      const [keys, blobs] = await Promise.all([
        transaction.store.getAllKeys(contentsOf(draftId)),
        transaction.store.getAll(contentsOf(draftId)),
      ])
      return new Map(keys.map(([, digest], index) => [digest, blobs[index]!]))
    },

    edit: async (draftId) => (await open()).get('edits', draftId),
    async keepEdit(draftId, edit) {
      const database = await open()
      await (edit ? database.put('edits', edit, draftId) : database.delete('edits', draftId))
    },

    async keep(draft, contents) {
      const database = await open()
      const known = new Set((await database.getAllKeys('contents', contentsOf(draft.id))).map(([, digest]) => digest))
      const fresh: [digest: string, content: Blob][] = []
      for (const [digest, source] of contents) if (!known.has(digest)) fresh.push([digest, await readWhole(source)])
      const transaction = database.transaction(['drafts', 'contents'], 'readwrite', { durability: 'strict' })
      const stored = transaction.objectStore('contents')
      await Promise.all([
        transaction.objectStore('drafts').put(draft),
        ...fresh.map(([digest, content]) => stored.put(content, [draft.id, digest])),
        ...[...known].filter((digest) => !contents.has(digest)).map((digest) => stored.delete([draft.id, digest])),
        transaction.done,
      ])
    },

    async remove(draftId) {
      const transaction = (await open()).transaction(['drafts', 'contents', 'edits'], 'readwrite')
      await Promise.all([
        transaction.objectStore('drafts').delete(draftId),
        transaction.objectStore('edits').delete(draftId),
        transaction.objectStore('contents').delete(contentsOf(draftId)),
        transaction.done,
      ])
    },
  }
}

interface ShelfSchema extends DBSchema {
  projects: { key: [accountId: string, projectId: string]; value: KnownProject }
  drafts: { key: string; value: KeptDraft; indexes: { account: string } }
  contents: { key: [draftId: string, digest: string]; value: Blob }
  edits: { key: string; value: KeptEdit }
}

function contentsOf(draftId: string): IDBKeyRange {
  return IDBKeyRange.bound([draftId], [draftId, []])
}

/** Piece by piece, as all sources can be read. The engine puts what is large on the disk. */
async function readWhole({ byteLength, read }: ContentSource): Promise<Blob> {
  const blobs: Blob[] = []
  let pieces: Uint8Array<ArrayBuffer>[] = []
  for (let offset = 0n; offset < byteLength; offset += CHUNK) {
    const missing = byteLength - offset
    pieces.push((await read(offset, Number(missing < CHUNK ? missing : CHUNK))) as Uint8Array<ArrayBuffer>)
    if (pieces.length < MAX_PIECES) continue
    blobs.push(new Blob(pieces))
    pieces = []
  }
  return new Blob([...blobs, ...pieces])
}
