import { existsSync, readdirSync, statSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { LEDGER_VERSION } from './agent-device/wire/ledger-version.ts'
import { MIGRATIONS } from './cloud/migrations.ts'

/** Whether a newer version of the application has worked with these data, which this one can't read any more. */
export function isDataNewer(userDataRoot: string): boolean {
  const devices = path.join(userDataRoot, 'runtime/agent-runtime-device/devices')
  const ids = existsSync(devices) ? readdirSync(devices) : []
  return (
    versionOf(path.join(userDataRoot, 'cloud/cloud.db')) > MIGRATIONS.length ||
    ids.some((id) => versionOf(path.join(devices, id, 'state/state/ledger.db')) > LEDGER_VERSION)
  )
}

/** 0 for what can't be read: a device that still runs holds its ledger, and of damage its owner knows more. */
function versionOf(file: string): number {
  // Opened by SQLite, an empty one would lose its log.
  if (!statSync(file, { throwIfNoEntry: false })?.size) return 0
  let database: DatabaseSync | null = null
  try {
    // On its end a writer would write back the log, and pass over what is damaged of it.
    database = new DatabaseSync(file, { readOnly: existsSync(`${file}-wal`), timeout: 0 })
    const row = database.prepare('PRAGMA user_version').get() as { user_version: number }
    return row.user_version
  } catch {
    return 0
  } finally {
    database?.close()
  }
}
