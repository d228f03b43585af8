import type { WorkspacePublicationRead } from '@quillstead/agent-protocol/hosted_workspace_publication'
import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import { type EncodedTreeEntry, hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { parentPath } from '@quillstead/project-codec/project-path'
import { ProjectRecordError } from '@quillstead/project-codec/records'

/** By their paths. Null for what is gone. */
export type TreeChanges = ReadonlyMap<string, EncodedTreeEntry | null>

/** The entries of a tree by their paths. */
export type TreeEntries = Map<string, EncodedTreeEntry>

export function readEntries(tree: Uint8Array): TreeEntries {
  return new Map(codec.readWorkspaceTree(tree).map((entry) => [entry.entry.relativePath, entry]))
}

export function changesBetween(before: TreeEntries, after: TreeEntries): TreeChanges {
  const changes = new Map<string, EncodedTreeEntry | null>()
  for (const path of before.keys()) if (!after.has(path)) changes.set(path, null)
  for (const [path, entry] of after) {
    const former = before.get(path)
    if (!former || Buffer.compare(former.bytes, entry.bytes) !== 0) changes.set(path, entry)
  }
  return changes
}

/** Null when the entries make no whole tree, such as files in a folder that is gone. */
export function joinEntries(entries: TreeEntries): Uint8Array | null {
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
export function setOver(newest: Uint8Array, { base, candidate, reads }: MemberWork): Uint8Array | null {
  const before = readEntries(base)
  const entries = readEntries(newest)
  const own = changesBetween(before, readEntries(candidate))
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

function readRule(reads: readonly WorkspacePublicationRead[]): (path: string) => boolean {
  const subtrees = new Map(reads.map(({ relativePath, subtree }) => [relativePath, subtree]))
  return (path) => {
    if (subtrees.has(path)) return true
    for (let parent = parentPath(path); parent !== ''; parent = parentPath(parent)) {
      if (subtrees.get(parent)) return true
    }
    return false
  }
}

export function isFolder(entry: { entry: WorkspaceTreeEntry } | null | undefined): boolean {
  return entry?.entry.node.case === 'directory'
}
