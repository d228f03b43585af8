import type { BigIntStats } from 'node:fs'
import path from 'node:path'
import type { WorkspaceFileTree, WorkspaceTreeNode } from '@quillstead/types/workspace-files'
import { fileIdentityFromStat, hasCode } from '../environment/shared-helpers.ts'
import type { CommandPayload } from '../registry/command-registry.ts'
import { confinedStatus, openConfinedFolder } from './confined-file.ts'
import { workspaceFileKind } from './content-kind.ts'
import { describeEntries, modifiedMsOf, readVisibleEntries, sortWorkspaceEntries } from './workspace-entries.ts'

/** The whole workspace, folder by folder, until a depth or a number of entries is reached. */
export async function readWorkspaceTree(
  workspacePath: string,
  payload: CommandPayload,
  guessMime: (filePath: string) => string,
): Promise<WorkspaceFileTree> {
  const maxDepth = within(1, 12, Number(payload.maxDepth) || Number(payload.max_depth) || 6)
  const limit = within(50, 5000, Number(payload.limit) || 1200)
  let total = 0
  let truncated = false

  const { status } = await confinedStatus(workspacePath, workspacePath)
  const root = folderNode('', status)
  await fill(root, 0, readEntries('', status.size))
  return { workspacePath, root, stats: { total, truncated, maxDepth, limit } }

  /** Answers false for a folder that is gone by now. */
  async function fill(node: FolderNode, depth: number, reading: Promise<FolderContent>): Promise<boolean> {
    const { entries, failure } = await reading
    if (failure === 'unreadable') node.unreadable = true
    const readAhead = createReadAhead(node.relativePath, entries)
    for (const [index, { name, status }] of entries.entries()) {
      if (total >= limit) {
        truncated = true
        node.truncated = true
        break
      }
      total += 1
      const relativePath = path.join(node.relativePath, name)
      if (status.isFile()) node.children.push(fileNode(relativePath, status))
      if (!status.isDirectory()) continue

      const folder = folderNode(relativePath, status)
      const isTooDeep = depth + 1 >= maxDepth
      if (isTooDeep) folder.truncated = true
      if (total >= limit) truncated = true
      if (isTooDeep || total >= limit || (await fill(folder, depth + 1, readAhead(index)))) node.children.push(folder)
    }
    return failure !== 'gone'
  }

  /** Reads the folder at an index, and the next ones with it: most of the time goes in waiting. */
  function createReadAhead(parent: string, entries: readonly Entry[]): (index: number) => Promise<FolderContent> {
    const readings: Promise<FolderContent>[] = []
    return (index) => {
      for (const [distance, { name, status }] of entries.slice(index, index + 4).entries()) {
        if (status.isDirectory()) readings[index + distance] ??= readEntries(path.join(parent, name), status.size)
      }
      return readings[index] as Promise<FolderContent>
    }
  }

  /** Never rejects, so that what was read ahead in vain needs nobody to wait for it. */
  async function readEntries(relativePath: string, size: bigint): Promise<FolderContent> {
    try {
      using folder = await openConfinedFolder(path.join(workspacePath, relativePath), workspacePath)
      const visible = await sortWorkspaceEntries(await readVisibleEntries(folder.at(), size, payload))
      // One more than can be shown tells that something is left out.
      const shown = visible.slice(0, limit - total + 1)
      return { entries: await describeEntries(folder, shown, (name, status) => ({ name, status })) }
    } catch (error) {
      return { entries: [], failure: hasCode(error, 'ENOENT', 'NOT_A_DIRECTORY') ? 'gone' : 'unreadable' }
    }
  }

  function folderNode(relativePath: string, status: BigIntStats): FolderNode {
    return { ...baseNode(relativePath, status), kind: 'directory', mimeType: '', size: 0, children: [] }
  }

  function fileNode(relativePath: string, status: BigIntStats): WorkspaceTreeNode {
    const mimeType = guessMime(relativePath)
    return {
      ...baseNode(relativePath, status),
      kind: workspaceFileKind(status, mimeType),
      mimeType,
      size: Number(status.size),
      fileIdentity: fileIdentityFromStat(status),
    }
  }

  function baseNode(relativePath: string, status: BigIntStats) {
    return {
      id: relativePath || '.',
      name: path.basename(relativePath || workspacePath) || 'workspace',
      path: path.join(workspacePath, relativePath),
      relativePath,
      modifiedMs: modifiedMsOf(status),
    }
  }
}

type FolderNode = WorkspaceTreeNode & { children: WorkspaceTreeNode[] }

interface Entry {
  name: string
  status: BigIntStats
}

interface FolderContent {
  entries: Entry[]
  failure?: 'gone' | 'unreadable'
}

function within(lowest: number, highest: number, value: number): number {
  return Math.min(highest, Math.max(lowest, value))
}
