import type { WorkspaceSnapshot } from '@quillstead/agent-protocol/hosted_project'
import { WorkspacePublicationSource } from '@quillstead/agent-protocol/hosted_workspace_publication'
import type { DraftEntry, DraftTree } from './draft-tree.ts'
import type { ContentSource } from '../ports.ts'

/** What a draft holds at one moment. Each change makes the next one of a copy. */
export interface DraftState {
  tree: DraftTree
  reads: Reads
  /** By the texts of their digests, like the older ones. */
  sources: Map<string, DraftUpload>
  /** What was moved without being read, and is gone from the newer version over which the draft lies now. */
  older: Map<string, OlderFile>
  sourceKind: WorkspacePublicationSource
}

/** On which paths the draft depends, and whether on all that lies beneath them. */
export type Reads = Map<string, boolean>

/** A content that the draft brings itself. */
export interface DraftUpload {
  digest: Uint8Array
  source: ContentSource
}

interface OlderFile {
  entry: DraftEntry
  version: WorkspaceSnapshot
}

export function untouched(tree: DraftTree): DraftState {
  const sourceKind = WorkspacePublicationSource.EDITOR
  return { tree, reads: new Map(), sources: new Map(), older: new Map(), sourceKind }
}

export function copyState({ tree, reads, sources, older, sourceKind }: DraftState): DraftState {
  return { tree: tree.copy(), reads: new Map(reads), sources: new Map(sources), older: new Map(older), sourceKind }
}

/** Whoever depends on all that lies beneath a path goes on to do so. */
export function mark(reads: Reads, path: string, subtree: boolean): void {
  reads.set(path, subtree || reads.get(path) === true)
}

/** Contents that no file has any more go. */
export function forgetUnused({ tree, sources, older }: DraftState): void {
  if (sources.size + older.size === 0) return
  const used = new Set(Array.from(tree.entries(), ({ contentKey }) => contentKey))
  for (const contents of [sources, older]) {
    for (const key of contents.keys()) if (!used.has(key)) contents.delete(key)
  }
}

/** Later changes to what was handed in change nothing here. */
export function keepSource(source: ContentSource): ContentSource {
  return Object.freeze({
    byteLength: source.byteLength,
    read: (offset: bigint, length: number) => source.read(offset, length),
  })
}
