/*
 * Remembers stopped runs twice: in a set for this process and in a table that outlasts it. `add`
 * fills the set before it touches the database, and `has` asks the set before and after its query.
 */
import type { CreateStateDbAccess } from '@quillstead/desktop-host-storage/sql-state'

export interface InteractionStopStoreOptions {
  stateDbPath: () => string
  createStateDbAccess: CreateStateDbAccess
}

/** Runs that the user has stopped while they used the browser or the computer. They never do so again. */
export interface InteractionStopStore {
  /** Counts at once. */
  add(runId: string): Promise<void>
  has(runId: string): Promise<boolean>
}

export function createDeviceInteractionStopStore(options: InteractionStopStoreOptions): InteractionStopStore {
  const { openStateDb } = options.createStateDbAccess({
    stateDbPath: options.stateDbPath,
    initializeKey: 'device-interaction-stops',
    ownedTables: ['device_interaction_stops'],
    // `IF NOT EXISTS` keeps the rows of earlier starts.
    async initialize(state) {
      await state.exec('CREATE TABLE IF NOT EXISTS device_interaction_stops (run_id TEXT PRIMARY KEY)')
    },
  })
  const stopped = new Set<string>()

  return {
    async add(runId) {
      // Must precede the first `await`: a failed write still leaves the run stopped in this
      // process.
      stopped.add(runId)
      // Stopping a run twice keeps one row.
      await (await openStateDb()).run('INSERT OR IGNORE INTO device_interaction_stops (run_id) VALUES (?)', [runId])
    },
    async has(runId) {
      if (stopped.has(runId)) return true
      const row = await (await openStateDb()).get('SELECT 1 FROM device_interaction_stops WHERE run_id = ?', [runId])
      // The second look catches a run that was added while the query was under way and had found
      // no row.
      return row !== undefined || stopped.has(runId)
    },
  }
}
