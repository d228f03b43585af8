import { existsSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'

export const CORRUPT = 11
const NOT_A_DATABASE = 26

/** SQLite's number of an error, 0 for errors of others. Extended codes carry the plain one in their low byte. */
export function sqliteCode(error: unknown): number {
  return error instanceof Error && 'errcode' in error ? Number(error.errcode) & 0xff : 0
}

/** Whether an error says that the database can't be read any more. */
export function isDamage(error: unknown): boolean {
  return [CORRUPT, NOT_A_DATABASE].includes(sqliteCode(error))
}

/** Under which a damaged file is kept from now on. */
export function keptNameOf(file: string): string {
  return `${file}.damaged-${new Date().toISOString().replace(/[:.]/g, '-')}`
}

/** Keeps a damaged file or database beside the new one that takes its place. Somebody may still save what it holds. */
export function setAside(file: string, kept = keptNameOf(file)): void {
  // A database itself goes last: without it, a second try would find nothing to keep.
  for (const part of ['-shm', '-wal', '']) {
    try {
      renameSync(file + part, kept + part)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
  }
}

/** Has the next one who opens the database look for the damage that a statement has met. */
export function suspectDamage(file: string): void {
  try {
    writeFileSync(suspicionOf(file), '')
  } catch {
    // Then the next statement that meets the damage tries again.
  }
}

/** Answers whether damage was suspected, which it isn't any more. */
export function takeSuspicion(file: string): boolean {
  const isSuspected = existsSync(suspicionOf(file))
  if (isSuspected) rmSync(suspicionOf(file))
  return isSuspected
}

const suspicionOf = (file: string): string => `${file}.suspect`

/** Ends a recovery that was killed just before its end. For before the database is opened. */
export function finishRecovery(file: string): void {
  if (!existsSync(file) && existsSync(recoveredName(file))) renameSync(recoveredName(file), file)
}

/** Whether a database that others belong to has become an empty file. A new one is empty for a moment, too. */
export function isEmptied(file: string, neighbour: string): boolean {
  return existsSync(neighbour) && (statSync(file, { throwIfNoEntry: false })?.size ?? -1) === 0
}

/** Of the database that is to take the place of a damaged one. */
export const recoveredName = (file: string): string => `${file}.recovered`
