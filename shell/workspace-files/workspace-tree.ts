/*
 * Reads a workspace into one nested tree for display. A disk thread walks the folders in a single
 * call and returns their entries, with all statuses packed together; the nodes are then built in
 * memory, folders calling themselves for the folders inside. The walk uses the real path, but the
 * nodes carry paths below the workspace path as it was given.
 */
import path from 'node:path'
import type { WorkspaceFileTree, WorkspaceTreeNode } from '@quillstead/types/workspace-files'
import { fileIdentityFromStat } from '../environment/shared-helpers.ts'
import type { CommandPayload } from '../registry/command-registry.ts'
import { confinedStatus } from './confined-file.ts'
import { workspaceFileKind } from './content-kind.ts'
import { type EntryStatus, unpackStatus } from './disk-work/packed-statuses.ts'
import type { WalkedFolder } from './disk-work/tree-walk.ts'
import { type ListingTools, modifiedMsOf, showsHidden, withSeparator } from './workspace-entries.ts'

/** The whole workspace, folder by folder, until a depth or a number of entries is reached. */
export async function readWorkspaceTree(
  workspacePath: string,
  payload: CommandPayload,
  { guessMime, onDiskThread }: ListingTools,
): Promise<WorkspaceFileTree> {
  // Zero and unreadable numbers fall through to the next choice, so 0 ends up as 6 when nothing
  // else is given, while 20 is cut to 12 and -3 raised to 1.
  const maxDepth = within(1, 12, Number(payload.maxDepth) || Number(payload.max_depth) || 6)
  const limit = within(50, 5000, Number(payload.limit) || 1200)
  const { realPath, status } = await confinedStatus(workspacePath, workspacePath)
  const walked = await onDiskThread('walkTree', realPath, { maxDepth, limit, showsHidden: showsHidden(payload) })
  const above = withSeparator(workspacePath)
  // The base name is empty when the workspace is the root of a disk.
  const top = folderNode('', path.basename(workspacePath) || 'workspace', status, walked.root)
  // The top node has an empty relative path, so its id and path are replaced here.
  return {
    workspacePath,
    root: { ...top, id: '.', path: workspacePath },
    stats: { total: walked.total, truncated: walked.truncated, maxDepth, limit },
  }

  function folderNode(
    relativePath: string,
    name: string,
    status: EntryStatus,
    folder: WalkedFolder,
  ): WorkspaceTreeNode {
    // Whatever else the walk noted about a folder is copied onto its node.
    const { entries, ...marks } = folder
    const prefix = withSeparator(relativePath)
    const children = entries.map(({ name, status: place, folder }) => {
      // `place` tells where the entry's status lies in the packed statuses that all folders share.
      const status = unpackStatus(walked.statuses, place)!
      return folder ? folderNode(prefix + name, name, status, folder) : fileNode(prefix + name, name, status)
    })
    return { ...baseNode(relativePath, name, status), kind: 'directory', mimeType: '', size: 0, children, ...marks }
  }

  function fileNode(relativePath: string, name: string, status: EntryStatus): WorkspaceTreeNode {
    const mimeType = guessMime(name)
    return Object.assign(baseNode(relativePath, name, status), {
      kind: workspaceFileKind(status, mimeType),
      mimeType,
      size: Number(status.size),
      fileIdentity: fileIdentityFromStat(status),
    })
  }

  function baseNode(relativePath: string, name: string, status: EntryStatus) {
    return { id: relativePath, name, path: above + relativePath, relativePath, modifiedMs: modifiedMsOf(status) }
  }
}

/**
 * NaN would pass through, so callers must give a default first, as both do with `||`.
 */
function within(lowest: number, highest: number, value: number): number {
  return Math.min(highest, Math.max(lowest, value))
}
