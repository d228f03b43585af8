import { writeFileSync } from 'node:fs'
import { rename, rm, stat } from 'node:fs/promises'
import type { DatabaseSync } from 'node:sqlite'
import { sqliteDatabaseFamily } from '../environment/product-storage-layout.ts'
import { fileExists } from '../environment/shared-helpers.ts'

/** Checking takes 2 ms for each MiB, and the shell stands still meanwhile. Larger ones are checked on suspicion only. */
const MAX_CHECKED_BYTES = 16 * 1024 * 1024

const SQLITE_CORRUPT = 11
/** Such pages are lost room, and nothing else. */
const NEVER_USED = /^Page \d+: never used$/

/** Has the next opening check the database, however large it is. */
export function suspectDamage(dbPath: string): void {
  try {
    writeFileSync(suspicionOf(dbPath), '')
  } catch {
    // Then the next statement that meets the damage tries again.
  }
}

/** Fails when pages of the database contradict each other. */
export async function findDamage(db: DatabaseSync, dbPath: string): Promise<void> {
  const [{ size }, isSuspected] = await Promise.all([stat(dbPath), fileExists(suspicionOf(dbPath))])
  if (size > MAX_CHECKED_BYTES && !isSuspected) return
  if (isSuspected) await rm(suspicionOf(dbPath))
  const findings = db.prepare('PRAGMA quick_check').all()
  // Other findings are rows that break a rule of their table; such a database works.
  const aboutPages = findings.map((row) => String(row.quick_check)).find((text) => text.startsWith('*** in database'))
  const [, ...lines] = aboutPages?.split('\n') ?? []
  const damage = lines.filter((line) => !NEVER_USED.test(line))
  if (damage.length > 0) throw Object.assign(new Error(damage.join('\n')), { errcode: SQLITE_CORRUPT })
}

/** Tells where each database is kept that is found damaged from now on. Answers how to stop. */
export function onDamagedDatabase(listener: (keptPath: string) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Keeps the files of the database beside the new one, for whoever wants to recover what they hold. */
export async function setDamagedDatabaseAside(
  dbPath: string,
  damage: unknown,
  logger: Pick<Console, 'error'> = console,
): Promise<void> {
  const stamp = new Date().toISOString().replace(/[:.]/g, '-')
  const keptPath = `${dbPath}.damaged-${stamp}`
  const [main, ...logs] = sqliteDatabaseFamily(dbPath)
  const [keptMain, ...keptLogs] = sqliteDatabaseFamily(keptPath)
  // The main file goes last: without it, a second try would find nothing to keep.
  for (const [index, log] of logs.entries()) await renameIfPresent(log, keptLogs[index] ?? log)
  await rename(main, keptMain)
  logger.error('[quillstead-state-db] damaged database set aside; a new one begins', {
    keptPath,
    error: damage instanceof Error ? damage.message : String(damage),
  })
  for (const listener of listeners) listener(keptMain)
}

const listeners = new Set<(keptPath: string) => void>()

function suspicionOf(dbPath: string): string {
  return `${dbPath}.suspect`
}

async function renameIfPresent(source: string, target: string): Promise<void> {
  try {
    await rename(source, target)
  } catch (error) {
    if (!(error instanceof Error && 'code' in error && error.code === 'ENOENT')) throw error
  }
}
