/*
 * Validates a manifest of unknown origin and answers whether a path in the accepted tree may be
 * written. Validation goes from the outside in: first the manifest's own fields, then each entry
 * by itself, then each entry against its parent, which needs the map of all paths. Later write
 * checks build a similar map once per manifest object and climb from the path to the nearest
 * entry. Broken rules end in an Error thrown by ensure, whose assertion also narrows the types for
 * the lines after it.
 */
import { isCount } from '@quillstead/types/untested-values'
import { utf8Length } from '@quillstead/types/utf8'
import { isDigest, pathKey } from './runner-file.ts'

/** The whole tree of files in which a program runs. */
export interface ExecutionWorkspaceManifest {
  schemaVersion: typeof WORKSPACE_SCHEMA
  /** Counts up, in decimal digits. */
  revision: string
  cwd: string
  entries: readonly WorkspaceEntry[]
}

export type WorkspaceEntry = WorkspaceFile | WorkspaceDirectory

interface WorkspaceNode {
  path: string
  /**
   * Null, or 1 to 128 word characters, dots, colons and hyphens; no two entries may share one.
   */
  identity: string | null
  readOnly: boolean
}

export interface WorkspaceFile extends WorkspaceNode {
  kind: 'file'
  sha256: string
  byteLength: number
  mediaType: string
}

export interface WorkspaceDirectory extends WorkspaceNode {
  kind: 'directory'
}

export const WORKSPACE_SCHEMA = 'quillstead.execution-workspace/1'

const MAX_PATH_BYTES = 512
const MAX_ENTRIES = 10_000
const MOUNTS = new Set(['work', 'inputs', 'project'])
const MANIFEST_MEMBERS = new Set(['schemaVersion', 'revision', 'cwd', 'entries'])
const ENTRY_MEMBERS = new Set(['path', 'identity', 'kind', 'readOnly', 'sha256', 'byteLength', 'mediaType'])

/** Gives the manifest back, which may have come from anywhere. */
export function validateExecutionWorkspaceManifest(manifest: unknown): ExecutionWorkspaceManifest {
  requireMembers(manifest, MANIFEST_MEMBERS)
  const { schemaVersion, revision, cwd, entries } = manifest
  // Zero itself or up to 20 digits without a leading zero, so a number has just one spelling: '0'
  // passes and '01' doesn't. It stays a string, since 20 digits are more than a JavaScript number
  // holds exactly.
  const isRevision = typeof revision === 'string' && /^(0|[1-9]\d{0,19})$/.test(revision)
  ensure(schemaVersion === WORKSPACE_SCHEMA && isRevision, 'Workspace manifest revision is invalid')
  requireWorkspacePath(cwd)
  ensure(Array.isArray(entries) && entries.length <= MAX_ENTRIES, 'Workspace tree exceeds its entry bound')
  const nodes: readonly unknown[] = entries
  // This has to come before the map is built: it proves that paths are strings and unambiguous, so
  // no entry can replace another in the map.
  requireSoundEntries(nodes)

  const byPath = new Map(nodes.map((entry) => [entry.path, entry]))
  for (const entry of nodes) requirePlaceInTree(entry, byPath)
  const work = byPath.get('work')
  // The work mount must be there and writable even when cwd lies in another mount.
  ensure(
    byPath.get(cwd)?.kind === 'directory' && work?.kind === 'directory' && !work.readOnly,
    'Workspace working directory is not materialized',
  )
  return manifest as unknown as ExecutionWorkspaceManifest
}

/** Whether a program may put something there. New files are as writable as the folder that they come into. */
export function isWritableInWorkspace(manifest: ExecutionWorkspaceManifest, path: string): boolean {
  requireWorkspacePath(path)
  let byPath = entriesByPath.get(manifest)
  // The map is kept under the manifest object itself, so entries changed after the first question
  // would go unnoticed.
  if (!byPath) {
    byPath = new Map(manifest.entries.map((entry) => [entry.path, entry]))
    entriesByPath.set(manifest, byPath)
  }
  // For work/new/deep.txt this tries the path itself, then work/new, then work, and the first
  // entry found decides. Above the mount the place is empty, which ends the loop.
  for (let place = path; place; place = parentOf(place)) {
    const entry = byPath.get(place)
    if (entry) return !entry.readOnly
  }
  return false
}

/** A result may hold thousands of files of the same workspace. */
const entriesByPath = new WeakMap<ExecutionWorkspaceManifest, ReadonlyMap<string, WorkspaceEntry>>()

function requireSoundEntries(entries: readonly unknown[]): asserts entries is readonly WorkspaceEntry[] {
  const seen = new Set<string>()
  for (const entry of entries) {
    requireMembers(entry, ENTRY_MEMBERS)
    const { path, identity, kind, readOnly } = entry
    requireWorkspacePath(path)
    const isNamed = identity === null || (typeof identity === 'string' && /^[\w.:-]{1,128}$/.test(identity))
    ensure(typeof readOnly === 'boolean' && isNamed, 'Workspace node identity or access mode is invalid')
    ensure(readOnly || path.split('/')[0] !== 'inputs', 'Inputs must be read-only')

    // Identities have no slash, so they can't be taken for paths.
    const keys = [`/${pathKey(path)}`, ...(identity === null ? [] : [identity as string])]
    // One set holds both kinds of key. work/a and work/A get the same path key, so they can't
    // stand side by side.
    ensure(!keys.some((key) => seen.has(key)), 'Workspace contains ambiguous paths or node identities')
    for (const key of keys) seen.add(key)
    if (kind === 'file') ensure(isFileDescriptor(entry), 'Workspace file descriptor is invalid')
    else ensure(kind === 'directory' && !hasContent(entry), 'Workspace directory descriptor is invalid')
  }
}

/**
 * Each entry is held only against its direct parent, but as this is done for all of them, a
 * writable entry has writable folders all the way up to its mount. Entries may come in any order,
 * because the map is already complete.
 */
function requirePlaceInTree(entry: WorkspaceEntry, byPath: ReadonlyMap<string, WorkspaceEntry>): void {
  const parentPath = parentOf(entry.path)
  if (parentPath === '') {
    ensure(entry.kind === 'directory', 'Workspace mount must be a directory')
    return
  }
  const parent = byPath.get(parentPath)
  ensure(
    parent?.kind === 'directory' && (entry.readOnly || !parent.readOnly),
    'Workspace tree has a missing ancestor or invalid writable descendant',
  )
}

function requireWorkspacePath(path: unknown): asserts path is string {
  const isCanonical =
    typeof path === 'string' &&
    !/\\|[\p{Cc}--[\u0080-\u009f]]/v.test(path) &&
    utf8Length(path) <= MAX_PATH_BYTES &&
    path === path.normalize('NFC')
  // A path that failed gets no segments, so the mount check below refuses it with the same
  // message. The segment check refuses empty ones, '.' and '..', so neither work//a nor work/
  // passes.
  const segments = isCanonical ? path.split('/') : []
  ensure(
    MOUNTS.has(segments[0] ?? '') && segments.every((segment) => !/^\.{0,2}$/.test(segment)),
    'Workspace path is not canonical or is outside its selected mounts',
  )
}

function requireMembers(value: unknown, known: ReadonlySet<string>): asserts value is Record<string, unknown> {
  const isObject = typeof value === 'object' && value !== null && !Array.isArray(value)
  ensure(isObject, 'Workspace manifest must contain objects')
  const isKnown = Object.keys(value).every((member) => known.has(member))
  ensure(isKnown, 'Workspace manifest has an unknown field')
}

function isFileDescriptor({ sha256, byteLength, mediaType }: Record<string, unknown>): boolean {
  const isMediaType =
    typeof mediaType === 'string' && mediaType.length <= 255 && /^[\w!#$&^.+-]+\/[\w!#$&^.+-]+(;.*)?$/.test(mediaType)
  return isDigest(sha256) && isCount(byteLength) && isMediaType
}

function hasContent({ sha256, byteLength, mediaType }: Record<string, unknown>): boolean {
  // Compared with undefined, so that a byteLength of 0 on a directory counts as content as well.
  return sha256 !== undefined || byteLength !== undefined || mediaType !== undefined
}

/** Empty above a mount. */
function parentOf(path: string): string {
  // A bare mount has no slash, so lastIndexOf gives -1; without the lower bound of 0, 'work' would
  // become 'wor' instead of empty.
  return path.slice(0, Math.max(path.lastIndexOf('/'), 0))
}

function ensure(isKept: boolean, message: string): asserts isKept {
  if (!isKept) throw new Error(message)
}
