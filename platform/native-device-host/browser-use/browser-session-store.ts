/*
 * Keeps browser sessions in one table of the state database, each as JSON text under its session
 * id. The methods all reach the database through `openStateDb`, and `initialize` does no more than
 * that. Sessions are written and read whole, so a new field needs no new column.
 */
import type { CreateStateDbAccess } from '@quillstead/desktop-host-storage/sql-state'

/** What is kept of a browser session: enough to open its tabs again. */
export interface StoredBrowserSession {
  browserSessionId: string
  ownerSessionKey: string
  profileId: string
  downloadDirectory: string
  engine: string
  tabs: readonly StoredBrowserTab[]
  /**
   * With null, or an id that is not among `tabs`, a session takes its first tab as the active one.
   */
  activeTabId: string | null
  usedAt: number
}

export interface StoredBrowserTab {
  tabId: string
  url: string
  title: string
}

export interface BrowserSessionStoreOptions {
  stateDbPath: () => string
  createStateDbAccess: CreateStateDbAccess
}

export interface BrowserSessionStore {
  initialize(): Promise<void>
  list(): Promise<readonly StoredBrowserSession[]>
  save(session: StoredBrowserSession): Promise<void>
  remove(browserSessionId: string): Promise<void>
}

/** Browser sessions outlive the application here. Private ones never come here. */
export function createBrowserSessionStore(options: BrowserSessionStoreOptions): BrowserSessionStore {
  const { openStateDb } = options.createStateDbAccess({
    stateDbPath: options.stateDbPath,
    initializeKey: 'browser-use-sessions',
    ownedTables: ['browser_use_sessions'],
    async initialize(state) {
      await state.exec(`CREATE TABLE IF NOT EXISTS browser_use_sessions (
        browser_session_id TEXT PRIMARY KEY,
        session TEXT NOT NULL
      )`)
    },
  })

  return {
    async initialize() {
      await openStateDb()
    },
    async list() {
      // The query sets no order; whoever needs the latest first must sort by `usedAt`.
      const rows = await (await openStateDb()).all('SELECT session FROM browser_use_sessions')
      return rows.map(({ session }) => JSON.parse(String(session)) as StoredBrowserSession)
    },
    // Replaces the row with the same id. A session saved after a rename gets a second row, and the
    // old one stays until `remove` is called with the old id.
    async save(session) {
      await (
        await openStateDb()
      ).run('INSERT OR REPLACE INTO browser_use_sessions (browser_session_id, session) VALUES (?, ?)', [
        session.browserSessionId,
        JSON.stringify(session),
      ])
    },
    // An id without a row deletes nothing and is no error.
    async remove(browserSessionId) {
      await (
        await openStateDb()
      ).run('DELETE FROM browser_use_sessions WHERE browser_session_id = ?', [browserSessionId])
    },
  }
}
