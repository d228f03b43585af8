/*
 * Holds the files, directories and links of a draft in a map from path to entry, where each entry
 * carries its encoded bytes. Changes replace entries in the map and never alter one, so copying a
 * tree copies just the map. Placing an entry encodes that entry alone, and `encode` then joins the
 * kept bytes in path order. Whoever wants to be able to undo a failed change must work on a copy,
 * since methods such as `rename` and `apply` can throw halfway.
 */
import { sameBytes } from '@quillstead/agent-protocol/codec'
import type { WorkspaceTree, WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import type { EncodedTreeEntry, HostedProjectCodec } from '@quillstead/project-codec/codec'
import { bytesToHex } from '@quillstead/types/digests'

export type TreeCodec = Pick<
  HostedProjectCodec,
  'readWorkspaceTree' | 'encodeWorkspaceTreeEntry' | 'joinWorkspaceTree' | 'workspaceTreeDigest'
>
export type TreeNode = Exclude<WorkspaceTreeEntry['node'], { case: undefined }>
export type FileNode = Extract<TreeNode, { case: 'file' }>

export interface FileDraftChange {
  path: string
  kind: 'added' | 'modified' | 'deleted'
  before?: WorkspaceTreeEntry
  after?: WorkspaceTreeEntry
}

/**
 * The files of a draft by their paths. Each entry keeps its encoding, so that a change among 100,000 files encodes but
 * what has changed. Entries never change themselves: trees share them.
 */
export class DraftTree {
  readonly #codec: TreeCodec
  readonly #entries: Map<string, DraftEntry>

  constructor(codec: TreeCodec, entries: Iterable<[string, DraftEntry]> = []) {
    this.#codec = codec
    this.#entries = new Map(entries)
  }

  /** Of a valid encoding. */
  static read(codec: TreeCodec, encoded: Uint8Array): DraftTree {
    const tree = new DraftTree(codec)
    for (const one of codec.readWorkspaceTree(encoded)) tree.#entries.set(one.entry.relativePath, new DraftEntry(one))
    return tree
  }

  copy(): DraftTree {
    return new DraftTree(this.#codec, this.#entries)
  }

  get(path: string): DraftEntry | undefined {
    return this.#entries.get(path)
  }

  /** In the order in which they came. */
  entries(): Iterable<DraftEntry> {
    return this.#entries.values()
  }

  inOrder(): DraftEntry[] {
    // Paths compare by code units, so `a-b` sorts between `a` and `a/b`: what lies in a folder
    // need not follow it directly. The fixed order makes equal trees encode alike, whatever the
    // order of the edits.
    return [...this.#entries.values()].sort((one, other) => (one.path < other.path ? -1 : 1))
  }

  encode(): Uint8Array {
    return this.#codec.joinWorkspaceTree(this.inOrder().map(({ bytes }) => bytes))
  }

  /** Replaces what is there, and adds the directories that the path needs. */
  place(path: string, node: TreeNode): void {
    // Parents come first. For `a/b/c` this climbs to `a`, then adds `a` and `a/b`, and it throws
    // before anything is added if it meets a file or link on the way.
    this.#addParents(path)
    const entry: WorkspaceTreeEntry = {
      $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry',
      relativePath: path,
      node,
    }
    this.#entries.set(path, new DraftEntry({ entry, bytes: this.#codec.encodeWorkspaceTreeEntry(entry) }))
  }

  placeDirectory(path: string): void {
    const node = this.get(path)?.node
    if (node && node.case !== 'directory') throw new Error('Path is already occupied')
    if (!node) this.place(path, DIRECTORY)
  }

  placeLink(path: string, targetPath: string): void {
    if (this.get(path)?.node.case === 'directory') throw new Error('A link cannot replace a directory implicitly')
    this.place(path, link(targetPath))
  }

  remove(path: string): void {
    // Deleting from a map while going over its keys is allowed in JavaScript. The path itself
    // counts as within.
    for (const inner of this.#entries.keys()) if (isWithin(inner, path)) this.#entries.delete(inner)
  }

  /** Moves all that lies there. Gives the links whose targets have moved along. */
  rename(from: string, to: string): string[] {
    // The list is complete before anything is deleted or placed, as both change the map being
    // read. From `src` to `code/main`, `src/lib/b.ts` keeps `/lib/b.ts` and becomes
    // `code/main/lib/b.ts`; for `src` itself the rest is empty.
    const moved = [...this.#entries.values()].filter(({ path }) => isWithin(path, from))
    for (const { path } of moved) this.#entries.delete(path)
    for (const { path, node } of moved) this.place(to + path.slice(from.length), node)

    const retargeted: string[] = []
    // Runs after the move, so links inside the moved folder are found too and reported under their
    // new paths. Setting a key that exists keeps its place in the map, so no link comes up twice.
    for (const { path, node } of this.#entries.values()) {
      if (node.case !== 'link' || !isWithin(node.value.targetPath, from)) continue
      this.place(path, link(to + node.value.targetPath.slice(from.length)))
      retargeted.push(path)
    }
    return retargeted
  }

  changesSince(base: DraftTree): FileDraftChange[] {
    const changes: FileDraftChange[] = []
    for (const before of base.entries()) {
      const after = this.get(before.path)
      if (!after) changes.push({ path: before.path, kind: 'deleted', before: before.copy() })
      else if (after !== before && !sameBytes(after.bytes, before.bytes)) {
        changes.push({ path: before.path, kind: 'modified', before: before.copy(), after: after.copy() })
      }
    }
    for (const after of this.entries()) {
      if (!base.get(after.path)) changes.push({ path: after.path, kind: 'added', after: after.copy() })
    }
    return changes
  }

  /**
   * Makes the changes of another version's draft here. A directory that was removed there stays as long as something
   * lies in it that the draft has never seen.
   */
  apply(changes: readonly FileDraftChange[]): void {
    // All removals go first, so that a path which was a file can become a folder for a later
    // entry. Only the exact path goes, not what lies beneath it.
    for (const { path, after } of changes) if (!after) this.#entries.delete(path)
    for (const { path, after } of changes) if (after) this.place(path, after.node as TreeNode)
    // Brings back a removed directory that still holds something: if `src/lib` was deleted but
    // `src/lib/c.ts` remains, `src/lib` is added again.
    for (const path of this.#entries.keys()) this.#addParents(path)
  }

  #addParents(path: string): void {
    // At the top level `lastIndexOf` gives -1, and `slice(0, -1)` would turn `src` into `sr`.
    // Raised to 0 it gives an empty parent, which ends the climb.
    const parent = path.slice(0, Math.max(0, path.lastIndexOf('/')))
    if (!parent) return
    const node = this.get(parent)?.node
    if (node && node.case !== 'directory') throw new Error('A file or link cannot hold other files')
    if (!node) this.place(parent, DIRECTORY)
  }
}

export class DraftEntry {
  readonly bytes: Uint8Array
  readonly #entry: WorkspaceTreeEntry
  #contentKey: string | undefined

  constructor({ entry, bytes }: EncodedTreeEntry) {
    this.#entry = entry
    this.bytes = bytes
  }

  get path(): string {
    return this.#entry.relativePath
  }

  get node(): TreeNode {
    return this.#entry.node as TreeNode
  }

  /** The digest of a file's content as a text. */
  get contentKey(): string | undefined {
    // Computed at the first request and then kept, which holds because entries never change. Maps
    // need the text, as they compare byte arrays by identity.
    if (this.node.case === 'file') this.#contentKey ??= bytesToHex(this.node.value.contentDigest!.value)
    return this.#contentKey
  }

  /** For whoever asks for it: not even its digest is shared with the draft. */
  copy(): WorkspaceTreeEntry {
    const { node } = this
    if (node.case !== 'file') return { ...this.#entry, node: { ...node, value: { ...node.value } } as TreeNode }
    const contentDigest = { ...node.value.contentDigest!, value: node.value.contentDigest!.value.slice() }
    return { ...this.#entry, node: { case: 'file', value: { ...node.value, contentDigest } } }
  }
}

export function isWithin(path: string, folder: string): boolean {
  // The character after the prefix decides: `src2/a.ts` starts with `src`, but has `2` where a
  // slash must be.
  return path.startsWith(folder) && (path.length === folder.length || path[folder.length] === '/')
}

export function encodeTree(codec: TreeCodec, { entries }: WorkspaceTree): Uint8Array {
  // Joins the entries in the order given, without the sorting that `DraftTree.encode` does.
  return codec.joinWorkspaceTree(entries.map((entry) => codec.encodeWorkspaceTreeEntry(entry)))
}

export function fileNode(entry: DraftEntry | undefined): FileNode {
  if (entry?.node.case !== 'file') throw new Error('Draft file does not exist')
  return entry.node
}

export function file(digest: Uint8Array, byteLength: bigint, executable: boolean): FileNode {
  const contentDigest = { $typeName: 'quillstead.agent.v1.Sha256' as const, value: digest }
  return {
    case: 'file',
    value: { $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry.File', contentDigest, byteLength, executable },
  }
}

const DIRECTORY: TreeNode = {
  case: 'directory',
  value: { $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry.Directory' },
}

function link(targetPath: string): TreeNode {
  return { case: 'link', value: { $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry.Link', targetPath } }
}
