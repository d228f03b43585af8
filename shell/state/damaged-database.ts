import { stat } from 'node:fs/promises'
import path from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { findDamage } from '@quillstead/desktop-host-storage/damaged-database/find-damage'
import { takeSuspicion } from '@quillstead/desktop-host-storage/damaged-files'

/** The shell stands still while a database is checked, so larger ones are checked on suspicion only. */
const MAX_CHECKED_BYTES = 16 * 1024 * 1024

export async function findStateDamage(db: DatabaseSync, dbPath: string): Promise<void> {
  const { size } = await stat(dbPath)
  if (takeSuspicion(dbPath) || size <= MAX_CHECKED_BYTES) findDamage(db)
}

/** Puts all that can still be read of the settings and workspaces into a new database, and keeps the damaged one. */
export async function recoverStateDatabase(
  dbPath: string,
  damage: unknown,
  logger: Pick<Console, 'error'> = console,
): Promise<void> {
  const { recoverDatabase } = await import('@quillstead/desktop-host-storage/damaged-database/recover-database')
  const failures = recoverDatabase(dbPath, { of: 'settings' })
  logger.error('[quillstead-state-db] damaged database set aside; what can be read of it goes on', {
    error: damage instanceof Error ? damage.message : String(damage),
    failures,
  })
}

/** What the application makes soon after its settings, and of which only these know whose it is. */
export function neighbourOfState(dbPath: string): string {
  return path.join(path.dirname(dbPath), 'runtime/agent-runtime-device')
}
