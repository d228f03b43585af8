/**
 * Rules for what a package brings: a folder of known files, and a manifest of known fields. Anything missing, different
 * or added refuses the whole. Each kind of artifact refuses in its own words.
 */
import { createHash } from 'node:crypto'
import type { Stats } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'

export type Refuse = (code: string, message: string) => never

export interface ArtifactEntry {
  /** From the artifact's folder on, with slashes. */
  readonly path: string
  readonly kind: string
}

/** Gives the value back once its keys are exactly these. */
export function closedObject(
  value: unknown,
  keys: readonly string[],
  label: string,
  refuse: Refuse,
): Readonly<Record<string, unknown>> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    return refuse('INVALID_MANIFEST', `${label} must be an object`)
  }
  if (Object.keys(value).length !== keys.length || !keys.every((key) => Object.hasOwn(value, key))) {
    refuse('INVALID_MANIFEST', `${label} fields do not match the closed contract`)
  }
  return value as Record<string, unknown>
}

/** Whether any text in the value, however deep, names a place on some machine. */
export function holdsAbsolutePath(value: unknown): boolean {
  if (typeof value === 'string') return /^(?:[/\\]|[A-Za-z]:[/\\]|file:\/\/)/i.test(value)
  return typeof value === 'object' && value !== null && Object.values(value).some(holdsAbsolutePath)
}

/** Brings a listing into one form and order. It may hold no link, and nothing twice. */
export function closedEntries(
  entries: unknown,
  rules: {
    label: string
    texts: { unavailable: string; unsafePath: string }
    compare: (one: string, other: string) => number
    refuse: Refuse
  },
): readonly ArtifactEntry[] {
  const { label, texts, compare, refuse } = rules
  if (!Array.isArray(entries)) return refuse('UNSAFE_ARTIFACT', texts.unavailable)
  const listed = entries.map((entry: unknown): ArtifactEntry => {
    const { path: given, kind } = (typeof entry === 'string' ? { path: entry, kind: 'file' } : (entry ?? {})) as {
      path?: unknown
      kind?: unknown
    }
    const entryPath = String(given ?? '').replaceAll('\\', '/')
    if (!isSafePath(entryPath)) refuse('UNSAFE_ARTIFACT', texts.unsafePath)
    return Object.freeze({ path: entryPath, kind: String(kind) })
  })
  listed.sort((one, other) => compare(one.path, other.path))
  if (new Set(listed.map((entry) => entry.path)).size !== listed.length) {
    refuse('UNSAFE_ARTIFACT', `${label} contains duplicate entries`)
  }
  if (listed.some(({ kind }) => kind === 'symlink')) refuse('UNSAFE_ARTIFACT', `${label} contains a symlink`)
  return Object.freeze(listed)
}

/** Everything in the folder, at any depth unless said otherwise. Links are listed and not followed. */
export async function listArtifactEntries(folder: string, { recursive = true } = {}): Promise<ArtifactEntry[]> {
  const entries = await readdir(folder, { recursive, withFileTypes: true })
  return entries.map((entry) => {
    const entryPath = path.relative(folder, path.join(entry.parentPath, entry.name)).replaceAll(path.sep, '/')
    if (entry.isSymbolicLink()) return { path: entryPath, kind: 'symlink' }
    if (entry.isDirectory()) return { path: entryPath, kind: 'directory' }
    return { path: entryPath, kind: entry.isFile() ? 'file' : 'other' }
  })
}

/** Nothing for what is missing. Links are not followed. */
export async function statusOf(file: string): Promise<Stats | null> {
  try {
    return await lstat(file)
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return null
    throw error
  }
}

export function sha256Bytes(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex')
}

/** The same with breaks: a program of 200 MB would keep everything else waiting. */
export async function sha256InTurns(bytes: Uint8Array): Promise<string> {
  const hash = createHash('sha256')
  const step = 8 * 1024 * 1024
  for (let at = 0; at < bytes.length; at += step) {
    hash.update(bytes.subarray(at, at + step))
    await new Promise((resolve) => setImmediate(resolve))
  }
  return hash.digest('hex')
}

function isSafePath(entryPath: string): boolean {
  const isAbsolute = /^(?:\/|[A-Za-z]:\/)/.test(entryPath)
  return !isAbsolute && entryPath.split('/').every((segment) => !['', '.', '..'].includes(segment))
}
