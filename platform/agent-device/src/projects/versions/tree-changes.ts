import type { WorkspacePublicationRead } from '@quillstead/agent-protocol/hosted_workspace_publication'
import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { type EncodedTreeEntry, hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { parentPath } from '@quillstead/project-codec/project-path'
import { ProjectRecordError } from '@quillstead/project-codec/records'

/** By their paths. Null for what is gone. */
type TreeChanges = ReadonlyMap<string, EncodedTreeEntry | null>

/** The entries of a tree by their paths. */
type TreeEntries = Map<string, EncodedTreeEntry>

/** Large trees take a while, so others have their turn between two of them. */
async function readEntries(tree: Uint8Array): Promise<TreeEntries> {
  await yieldToEventLoop()
  return new Map(codec.readWorkspaceTree(tree).map((entry) => [entry.entry.relativePath, entry]))
}

function changesBetween(before: TreeEntries, after: TreeEntries): TreeChanges {
  const changes = new Map<string, EncodedTreeEntry | null>()
  for (const path of before.keys()) if (!after.has(path)) changes.set(path, null)
  for (const [path, entry] of after) {
    const former = before.get(path)
    if (!former || Buffer.compare(former.bytes, entry.bytes) !== 0) changes.set(path, entry)
  }
  return changes
}

/** Null when the entries make no whole tree, such as files in a folder that is gone. */
async function joinEntries(entries: TreeEntries): Promise<Uint8Array | null> {
  await yieldToEventLoop()
  const paths = [...entries.keys()].sort((one, other) => (one < other ? -1 : 1))
  const tree = codec.joinWorkspaceTree(paths.map((path) => entries.get(path)!.bytes))
  try {
    codec.workspaceTreeDigest(tree)
    return tree
  } catch (error) {
    if (error instanceof ProjectRecordError) return null
    throw error
  }
}

export interface MemberWork {
  base: Uint8Array
  candidate: Uint8Array
  /** All that it depends on beside what it changes. */
  reads: readonly WorkspacePublicationRead[]
}

/** Sets a member's changes over a newer version. Null when that one has changed what they depend on. */
export async function setOver(newest: Uint8Array, { base, candidate, reads }: MemberWork): Promise<Uint8Array | null> {
  const before = await readEntries(base)
  const entries = await readEntries(newest)
  const own = changesBetween(before, await readEntries(candidate))
  const isRead = readRule(reads)
  for (const [path, theirs] of changesBetween(before, entries)) {
    // Both have put files into the same new folder.
    if (isFolder(theirs) && isFolder(own.get(path))) continue
    if (own.has(path) || isRead(path)) return null
  }
  for (const [path, entry] of own) {
    if (entry) entries.set(path, entry)
    else entries.delete(path)
  }
  return joinEntries(entries)
}

/**
 * Leaves out Git's own folders, but for those that the newest version has. What stands in one can make Git run any
 * program, and the editor of whoever opens the files asks Git at once.
 */
export async function withoutNewRepositories(next: Uint8Array, newest: Uint8Array): Promise<Uint8Array> {
  const entries = await readEntries(next)
  if (!entries.keys().some(isRepository)) return next
  const known = await readEntries(newest)
  const gone = new Set<string>()
  // Folders come before what lies in them.
  for (const path of entries.keys()) {
    if (gone.has(parentPath(path)) || (isRepository(path) && !known.has(path))) gone.add(path)
  }
  for (const path of gone) entries.delete(path)
  return codec.joinWorkspaceTree(entries.values().map(({ bytes }) => bytes))
}

/** Some disks take other names for this one, too. */
function isRepository(path: string): boolean {
  const name = path.slice(path.lastIndexOf('/') + 1).replace(/\p{Cf}/gu, '')
  return /^(\.git|git~\d+)$/i.test(name)
}

function readRule(reads: readonly WorkspacePublicationRead[]): (path: string) => boolean {
  const subtrees = new Map(reads.map(({ relativePath, subtree }) => [relativePath, subtree]))
  const known = new Map([['', false]])

  /** Looked up once for each folder: in thousands that lie in one another, it would take many seconds otherwise. */
  function isInSubtree(folder: string): boolean {
    let isIn = known.get(folder)
    if (isIn === undefined) known.set(folder, (isIn = subtrees.get(folder) || isInSubtree(parentPath(folder))))
    return isIn
  }
  return (path) => subtrees.has(path) || isInSubtree(parentPath(path))
}

function isFolder(entry: { entry: WorkspaceTreeEntry } | null | undefined): boolean {
  return entry?.entry.node.case === 'directory'
}

/**
 * Sets over a newer version what the agent has done in its copy of an older one. What members have changed or removed
 * meanwhile stays, and what the agent has made of it is added under a second name. Null when that is more than a
 * project can hold.
 */
export async function addBeside(newest: Uint8Array, base: Uint8Array, own: Uint8Array): Promise<Uint8Array | null> {
  const before = await readEntries(base)
  const entries = await readEntries(newest)
  const theirs = changesBetween(before, entries)
  const changes = changesBetween(before, await readEntries(own))
  const folders = new Map([['', '']])
  const placed = new Set<string>()

  /** Where the agent's things lie that it has put into a folder. */
  function folderFor(path: string): string {
    const known = folders.get(path)
    if (known !== undefined) return known
    const wanted = inFolder(folderFor(parentPath(path)), path)
    const place = !entries.has(wanted) || isFolder(entries.get(wanted)) ? wanted : freeName(wanted, entries)
    if (!entries.has(place)) put(place, { case: 'directory', value: FOLDER })
    folders.set(path, place)
    return place
  }

  function put(relativePath: string, node: WorkspaceTreeEntry['node']): void {
    const entry: WorkspaceTreeEntry = { $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry', relativePath, node }
    entries.set(relativePath, { entry, bytes: codec.encodeWorkspaceTreeEntry(entry) })
  }

  removeUntouched(entries, changes, theirs)
  for (const [path, change] of [...changes].sort(([one], [other]) => (one < other ? -1 : 1))) {
    if (!change) continue
    if (isFolder(change)) {
      folderFor(path)
      continue
    }
    const same = theirs.get(path)
    if (same && Buffer.compare(same.bytes, change.bytes) === 0) continue
    const wanted = inFolder(folderFor(parentPath(path)), path)
    const isTaken = theirs.has(path) || isFolder(entries.get(wanted)) || placed.has(wanted)
    const place = isTaken ? freeName(wanted, entries) : wanted
    placed.add(place)
    put(place, change.entry.node)
  }
  return joinEntries(entries)
}

/** Folders stay as long as members have something in them. */
function removeUntouched(entries: TreeEntries, changes: TreeChanges, theirs: TreeChanges): void {
  const counts = new Map<string, number>()
  for (const path of entries.keys()) counts.set(parentPath(path), (counts.get(parentPath(path)) ?? 0) + 1)
  // What lies in a folder comes behind it, and goes first.
  const paths = [...changes.keys()].sort((one, other) => (one < other ? 1 : -1))
  for (const path of paths) {
    const change = changes.get(path)
    const isGone = change === null || isFolder(change) !== isFolder(entries.get(path))
    if (!isGone || theirs.has(path) || !entries.has(path) || (counts.get(path) ?? 0) > 0) continue
    entries.delete(path)
    counts.set(parentPath(path), counts.get(parentPath(path))! - 1)
  }
}

function inFolder(folder: string, path: string): string {
  const name = path.slice(path.lastIndexOf('/') + 1)
  return folder === '' ? name : `${folder}/${name}`
}

/** As "notes (agent).md". */
function freeName(path: string, entries: TreeEntries): string {
  const end = path.lastIndexOf('.')
  const start = path.lastIndexOf('/') + 1
  const [stem, ending] = end > start ? [path.slice(0, end), path.slice(end)] : [path, '']
  for (let count = 1; ; count++) {
    const name = `${stem} (agent${count === 1 ? '' : ` ${count}`})${ending}`
    if (!entries.has(name)) return name
  }
}

const FOLDER = { $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry.Directory' } as const
