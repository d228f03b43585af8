/** Small stateless helpers that several owners of the shell share. */
import { randomUUID } from 'node:crypto'
import { access, mkdir, rename, stat } from 'node:fs/promises'
import path from 'node:path'
import type { SQLInputValue } from 'node:sqlite'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'

export function nowIso(): string {
  return new Date().toISOString()
}

/** Trimmed text; whatever counts as false gives the empty text. */
export function text(value: unknown): string {
  return String(value || '').trim()
}

export { text as normalizeText, text as textValue }

export function normalizeArray(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

export { normalizeArray as normalizeStoreArray }

export function normalizeObject(value: unknown): Record<string, unknown> {
  return value !== null && typeof value === 'object' && !Array.isArray(value) ? { ...value } : {}
}

export function normalizeSlug(value: unknown, fallback = 'agent'): string {
  const slug = text(value)
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '-')
    .replace(/^-+|-+$/g, '')
  return slug.slice(0, 48) || fallback
}

export function compactError(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

/** Creates a directory with its parents, moving aside whatever else stands in the way. */
export async function ensureDirectoryPath(dirPath: string): Promise<void> {
  const absolute = path.resolve(dirPath)
  const { root } = path.parse(absolute)
  let prefix = root
  await ensureSingleDirectoryPath(prefix)
  for (const segment of absolute.slice(root.length).split(path.sep).filter(Boolean)) {
    prefix = path.join(prefix, segment)
    await ensureSingleDirectoryPath(prefix)
  }
}

export async function ensureSingleDirectoryPath(dirPath: string): Promise<void> {
  // Asked first: creating a drive's root, or a folder on a read-only volume, fails even where it exists.
  if (await isDirectory(dirPath)) return
  try {
    await mkdir(dirPath)
  } catch (error) {
    if (!hasCode(error, 'EEXIST')) throw error
    if (await isDirectory(dirPath)) return
    await rename(dirPath, `${dirPath}.invalid-${Date.now()}-${randomUUID().slice(0, 8)}`)
    await mkdir(dirPath)
  }
}

export async function fileExists(filePath: string): Promise<boolean> {
  return access(filePath).then(
    () => true,
    () => false,
  )
}

export interface FileStatus {
  dev?: number | bigint
  ino?: number | bigint
  isDirectory(): boolean
}

/** Tells two files apart whatever their paths are; empty for a directory. */
export function fileIdentityFromStat(status: FileStatus | null | undefined): string {
  if (!status || status.isDirectory() || status.dev === undefined || status.ino === undefined) return ''
  return `${status.dev}:${status.ino}`
}

/** True for the parent itself too. */
export function isChildPathInside(childPath: string, parentPath: string): boolean {
  const child = path.resolve(childPath)
  const parent = path.resolve(parentPath)
  // The root of a file system already ends with the separator.
  return child === parent || child.startsWith(parent.endsWith(path.sep) ? parent : parent + path.sep)
}

export interface SqliteConnection {
  prepare(sql: string): { all(...params: SQLInputValue[]): unknown[] }
}

export async function sqliteAll(
  db: SqliteConnection,
  sql: string,
  params: readonly SQLInputValue[] = [],
): Promise<unknown[]> {
  return db.prepare(sql).all(...params)
}

async function isDirectory(dirPath: string): Promise<boolean> {
  try {
    return (await stat(dirPath)).isDirectory()
  } catch (error) {
    // A dangling or circular link counts as something else in the way.
    if (hasCode(error, 'ENOENT', 'ELOOP')) return false
    throw error
  }
}
