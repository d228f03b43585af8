import path from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { fromBinary } from '@bufbuild/protobuf'
import { type LedgerRecord, LedgerRecordSchema } from '@quillstead/agent-protocol/records'
import type { Recovery } from '@quillstead/desktop-host-storage/damaged-database/recover-database'
import { createContentStore } from '../../content/content-store.ts'
import { createStore, type Store } from '../../storage/store.ts'
import { migrate } from '../tables/migrate.ts'
import { noteLostContents } from './lost-contents.ts'
import { restoreConversations } from './restored-conversations.ts'
import { restoreRecords } from './restored-records.ts'
import { restoreRuns } from './restored-runs.ts'

/** How a damaged ledger is put right: records are the truth, and what follows from them is made anew. */
export const LEDGER_RECOVERY: Recovery = {
  of: 'conversations',
  prepare: (database, version) => migrate(database, version || undefined),
  repair(database, { indexed }) {
    migrate(database)
    const store = createStore(database)
    const contentFolder = path.join(path.dirname(database.location()!), 'content')
    const workspaces = new Map(
      (indexed.get('conversation_by_workspace') ?? []).map(({ values: [workspace, id] }) => [id, workspace]),
    )
    return store.transaction(() => {
      const restored = restoreConversations(store, eventsOf(database), (id) => String(workspaces.get(id) ?? '') || null)
      const incomplete = new Set([...noteLostContents(store, eventsOf(database)), ...withLostRows(store)])
      restoreRuns(store, eventsOf(database))
      restoreRecords(store, createContentStore(store, contentFolder), restored)
      return { conversations: titlesOf(store, incomplete) }
    })
  },
}

/** In the order of each conversation. */
function* eventsOf(database: DatabaseSync): Generator<LedgerRecord> {
  const rows = database.prepare('SELECT bytes FROM record WHERE is_frame = 0 ORDER BY conversation, seq')
  for (const { bytes } of rows.iterate()) yield fromBinary(LedgerRecordSchema, bytes as Uint8Array)
}

function withLostRows(store: Store): string[] {
  const rows = store.all<{ id: string }>(
    `SELECT id FROM conversation WHERE head > (SELECT count(*) FROM record WHERE conversation = conversation.id)
      UNION SELECT conversation FROM record WHERE is_frame = 0 AND run NOT IN (SELECT id FROM run)`,
  )
  return rows.map(({ id }) => id)
}

/** The latest first. */
function titlesOf(store: Store, ids: ReadonlySet<string>): string[] {
  const rows = store.all<{ id: string; title: string }>(
    'SELECT id, title FROM conversation WHERE archived_at IS NULL ORDER BY active_at DESC',
  )
  return rows.flatMap(({ id, title }) => (ids.has(id) ? [title] : []))
}
