import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import type { VersionStore } from '../project-store.ts'

export interface Version {
  revision: number
  createdAt: number
  /** By their paths, in that order. */
  nodes: ReadonlyMap<string, Node>
}

type Node = WorkspaceTreeEntry['node']

/** The files of a project as they were published last. Each version is read once. */
export type NewestVersion = () => Promise<Version>

export function createNewestVersion(store: VersionStore): NewestVersion {
  let latest: { revision: number; version: Promise<Version> } | undefined

  async function read({ revision, tree, created_at: createdAt }: NonNullable<ReturnType<VersionStore['head']>>) {
    const entries = codec.readWorkspaceTree(await store.tree(tree))
    return { revision, createdAt, nodes: new Map(entries.map(({ entry }) => [entry.relativePath, entry.node])) }
  }

  return () => {
    const head = store.head()
    if (!head) return Promise.reject(new Error('The project has no version yet'))
    if (latest?.revision === head.revision) return latest.version
    const reading = { revision: head.revision, version: read(head) }
    latest = reading
    // Whoever asks next tries again.
    reading.version.catch(() => {
      if (latest === reading) latest = undefined
    })
    return reading.version
  }
}

const MAX_LINKS = 8

/** Follows links. Nothing for those that lead nowhere. */
export function nodeAt({ nodes }: Version, filePath: string): Exclude<Node, { case: 'link' }> | undefined {
  let node = nodes.get(filePath)
  for (let links = 0; node?.case === 'link' && links < MAX_LINKS; links++) node = nodes.get(node.value.targetPath)
  return node?.case === 'link' ? undefined : node
}
