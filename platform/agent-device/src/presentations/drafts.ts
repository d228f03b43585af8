import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { syncDirectory } from '@quillstead/desktop-host-storage/durable-files'
import type { Finding } from '@quillstead/office-engine/writing/page'
import type { Ledger } from '../ledger/ledger.ts'
import { SHOWN_RUNS } from '../ledger/shown-runs.ts'
import type { PresentationDraftRow } from '../ledger/tables/presentations.ts'

/**
 * Presentations that the agent works on. Each step writes another file, and the ledger names the one that counts: a kill
 * leaves a draft as before or after a step.
 */
export interface Drafts {
  /** Those that count in a conversation, the latest first. */
  ofConversation(conversationId: string): Draft[]
  fileOf(draft: DraftFile): string
  /** A folder for files that a step needs besides. Whoever asks for it removes it. */
  folderFor(invocationId: string): string
  /** Where the next step writes. A new draft begins with the number 0, which has no file. */
  nextOf(draft: DraftFile): Promise<DraftFile>
  /** Makes the file count. Without a transaction around it, that is written at once. */
  keep(draft: Draft): void
  /** Nothing has come of a new one. */
  discard(draftId: string): void
  /** The presentation is published. */
  remove(draft: DraftFile): void
}

export interface DraftFile {
  id: string
  number: number
}

export interface Draft extends DraftFile {
  conversationId: string
  /** The run that has begun it. */
  runId: string
  title: string
  /** Whose next version it becomes. */
  artifactId: string | null
  notes: DraftNotes
}

export interface DraftNotes {
  /** That new slides are copied from; null for the draft's own. */
  templateRef: string | null
  pageIds: string[]
  /** The slides that the agent has made or changed: others are none of its business. */
  changed: string[]
  /** What doesn't look right on those. */
  findings: Finding[]
  /** Slides that couldn't be made. */
  missing: string[]
  /** Whether the model has heard of all that when it wanted to publish. */
  isWarned: boolean
  /** The file that it was opened from. People may go on working on that. */
  opened?: OpenedFile
}

export interface OpenedFile {
  /** Of a file that was named; others are found by their artifact. */
  path?: string
  sha256: string
}

const DAY_MS = 24 * 60 * 60 * 1000
const MAX_AGE_MS = 30 * DAY_MS
/** Only drafts have names like this in the folder. */
const NUMBERED = /^\d+\.pptx$/

/** Removes at once what no draft needs any more. */
export function createDrafts({ store, now }: Ledger, ownFolder: string): Drafts {
  const root = path.join(ownFolder, 'drafts')
  const folderOf = ({ id }: { id: string }): string => path.join(root, id)
  const removeFolder = (folder: string): void => rmSync(folder, { recursive: true, force: true })

  function tidyUp(): void {
    mkdirSync(root, { recursive: true, mode: 0o700 })
    store.run('DELETE FROM presentation_draft WHERE changed_at < ?', now() - MAX_AGE_MS)
    const rows = store.all<DraftFile>('SELECT id, number FROM presentation_draft')
    const kept = new Map(rows.map(({ id, number }) => [id, `${number}.pptx`]))
    for (const id of readdirSync(root)) {
      const folder = folderOf({ id })
      if (!kept.has(id)) removeFolder(folder)
      else for (const name of readdirSync(folder)) if (name !== kept.get(id)) removeFolder(path.join(folder, name))
    }
  }
  tidyUp()

  return {
    ofConversation: (conversationId) =>
      store
        .all<PresentationDraftRow>(
          `SELECT * FROM presentation_draft WHERE conversation = ?1 AND run IN (SELECT id FROM (${SHOWN_RUNS}))
            ORDER BY changed_at DESC`,
          conversationId,
        )
        .map(draftOf),

    fileOf: (draft) => path.join(folderOf(draft), `${draft.number}.pptx`),

    folderFor(invocationId) {
      const folder = path.join(root, `call-${invocationId}`)
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      return folder
    },

    async nextOf({ id, number }) {
      await mkdir(folderOf({ id }), { recursive: true, mode: 0o700 })
      // The ledger may name a file only once a power cut would leave it there.
      if (number === 0) await syncDirectory(root)
      return { id, number: number + 1 }
    },

    keep(draft) {
      const { id, number, conversationId, runId, title, artifactId, notes } = draft
      store.run(
        `INSERT INTO presentation_draft (id, conversation, run, title, artifact, number, notes, changed_at)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?)
          ON CONFLICT (id) DO UPDATE SET number = excluded.number, notes = excluded.notes,
            changed_at = excluded.changed_at`,
        id,
        conversationId,
        runId,
        title,
        artifactId,
        number,
        JSON.stringify(notes),
        now(),
      )
      store.afterCommit(() => {
        for (const name of readdirSync(folderOf(draft))) {
          if (NUMBERED.test(name) && name !== `${number}.pptx`) removeFolder(path.join(folderOf(draft), name))
        }
      })
    },

    discard: (draftId) => removeFolder(folderOf({ id: draftId })),

    remove(draft) {
      store.run('DELETE FROM presentation_draft WHERE id = ?', draft.id)
      store.afterCommit(() => removeFolder(folderOf(draft)))
    },
  }
}

function draftOf(row: PresentationDraftRow): Draft {
  return {
    id: row.id,
    number: row.number,
    conversationId: row.conversation,
    runId: row.run,
    title: row.title,
    artifactId: row.artifact,
    notes: JSON.parse(row.notes) as DraftNotes,
  }
}
