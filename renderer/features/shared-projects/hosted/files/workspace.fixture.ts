/*
 * Builds the versions, trees and contents that tests share from a plain record of paths and texts.
 * The codec computes the digests, so they match what the code under test works out. Entries are
 * sorted by path, so the order in which files are listed doesn't matter.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { type WorkspaceSnapshot, WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import {
  type WorkspaceTree,
  type WorkspaceTreeEntrySchema,
  WorkspaceTreeSchema,
} from '@quillstead/agent-protocol/hosted_workspace'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { SAMPLE_SCOPE } from '@quillstead/project-codec/records.fixture'
import type { ContentSource } from '../ports.ts'

/** Versions and contents of a small shared project, for tests. */

/** Files by their paths. Without a text it's a directory, and "-> path" makes a link. */
export type SampleFiles = Record<string, string | null>

export interface SampleVersion {
  snapshot: WorkspaceSnapshot
  tree: WorkspaceTree
}

export function sampleTree(files: SampleFiles): WorkspaceTree {
  const entries = Object.entries(files).map(([relativePath, text]) => ({ relativePath, node: nodeOf(text) }))
  // Compares by code units, not by locale, so "B" comes before "a". Two paths are never equal,
  // being keys of one object.
  entries.sort((one, other) => (one.relativePath < other.relativePath ? -1 : 1))
  return create(WorkspaceTreeSchema, { schemaVersion: 1, entries })
}

export function sampleVersion(files: SampleFiles, headRevision = 1n): SampleVersion {
  const tree = sampleTree(files)
  const treeDigest = { value: codec.workspaceTreeDigest(toBinary(WorkspaceTreeSchema, tree)) }
  const { workspaceId } = SAMPLE_SCOPE
  return { tree, snapshot: create(WorkspaceSnapshotSchema, { workspaceId, headRevision, treeDigest }) }
}

export function sourceOf(text: string): ContentSource {
  const bytes = bytesOf(text)
  return {
    byteLength: BigInt(bytes.length),
    // Hands out a fresh copy each time, because an upload overwrites its pieces after sending
    // them.
    read: (offset, length) => Promise.resolve(bytes.slice(Number(offset), Number(offset) + length)),
  }
}

export function digestOf(content: string | Uint8Array): Uint8Array {
  const bytes = typeof content === 'string' ? bytesOf(content) : content
  const digester = codec.createWorkspaceContentDigester(BigInt(bytes.length))
  digester.push(bytes)
  return digester.finish()
}

export function bytesOf(text: string): Uint8Array {
  return new TextEncoder().encode(text)
}

function nodeOf(text: string | null): MessageInitShape<typeof WorkspaceTreeEntrySchema>['node'] {
  if (text === null) return { case: 'directory', value: {} }
  // "-> docs/a.md" links to "docs/a.md". An arrow with nothing after it doesn't match and stays
  // the text of a file.
  const targetPath = text.match(/^-> (.+)/)?.[1]
  if (targetPath) return { case: 'link', value: { targetPath } }
  // Counts encoded bytes, not characters: "é" as a single code point has 2.
  const byteLength = BigInt(bytesOf(text).length)
  return { case: 'file', value: { contentDigest: { value: digestOf(text) }, byteLength } }
}
