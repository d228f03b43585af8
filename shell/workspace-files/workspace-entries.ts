/** The entries of a workspace's folders, as pages see them. */
import path from 'node:path'
import type { WorkspaceFileNode } from '@quillstead/types/workspace-files'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { fileIdentityFromStat } from '../environment/shared-helpers.ts'
import type { CommandPayload } from '../registry/command-registry.ts'
import { mapAtOnce } from '../disk/at-once.ts'
import { DISK_THREADS, type OnDiskThread } from '../disk/disk-threads.ts'
import type { ConfinedFolder } from './confined-file.ts'
import { workspaceFileKind } from './content-kind.ts'
import type { ListingWork } from './disk-work/disk-work.ts'
import { type EntryStatus, unpackStatus } from './disk-work/packed-statuses.ts'

export interface ListingTools {
  guessMime(filePath: string): string
  onDiskThread: OnDiskThread<ListingWork>
}

export function showsHidden(payload: CommandPayload): boolean {
  return payload.includeHidden === true || payload.include_hidden === true
}

/** Makes something of each entry and its status. Links and what vanished meanwhile are left out. */
export async function describeEntries<Description>(
  onDiskThread: OnDiskThread<ListingWork>,
  folder: Pick<ConfinedFolder, 'at'>,
  names: readonly string[],
  describe: (name: string, status: EntryStatus) => Description,
): Promise<Description[]> {
  // One piece more for each thread, so that none waits while its last one is described.
  const described = await mapAtOnce(inPieces(names, NAMES_IN_A_PIECE), 2 * DISK_THREADS, async (piece) => {
    const statuses = await onDiskThread('statuses', folder.at(), piece)
    await yieldToEventLoop()
    const descriptions: Description[] = []
    for (const [index, name] of piece.entries()) {
      const status = unpackStatus(statuses, index)
      if (status) descriptions.push(describe(name, status))
    }
    return descriptions
  })
  return ([] as Description[]).concat(...described)
}

const NAMES_IN_A_PIECE = 500

export function inPieces<Item>(items: readonly Item[], size: number): Item[][] {
  const length = Math.ceil(items.length / size)
  return Array.from({ length }, (_, piece) => items.slice(piece * size, (piece + 1) * size))
}

/** With the fraction, as the system tells it. */
export function modifiedMsOf({ mtimeNs }: Pick<EntryStatus, 'mtimeNs'>): number {
  return Number(mtimeNs / 1_000_000_000n) * 1000 + Number(mtimeNs % 1_000_000_000n) / 1e6
}

export interface NodeMaker {
  fileNode(relativePath: string, status: EntryStatus): WorkspaceFileNode
  missingNode(filePath: string): WorkspaceFileNode
}

/** Makes the nodes of one workspace. */
export function createNodeMaker(workspaceRoot: string, guessMime: (filePath: string) => string): NodeMaker {
  const above = withSeparator(workspaceRoot)
  return {
    // For thousands at a time, so without the path functions, which would take longer than the disk.
    fileNode(relativePath, status) {
      const isDirectory = status.isDirectory()
      const name = relativePath.slice(relativePath.lastIndexOf('/') + 1)
      const mimeType = isDirectory ? 'inode/directory' : guessMime(name)
      const node: WorkspaceFileNode = {
        id: relativePath || '.',
        name: name || path.basename(workspaceRoot) || 'workspace',
        path: name ? above + (path.sep === '/' ? relativePath : relativePath.replaceAll('/', path.sep)) : workspaceRoot,
        relativePath,
        kind: workspaceFileKind(status, mimeType),
        mimeType,
        size: isDirectory ? 0 : Number(status.size),
        modifiedMs: modifiedMsOf(status),
        childrenLoaded: false,
      }
      if (isDirectory) Object.assign(node, { children: [], childCount: 0 })
      else if (status.isFile()) node.fileIdentity = fileIdentityFromStat(status)
      return node
    },
    missingNode(filePath) {
      const relativePath = normalizeWorkspaceRelativePath(filePath, workspaceRoot)
      return {
        id: relativePath || filePath,
        name: path.basename(filePath) || 'artifact',
        path: filePath,
        relativePath,
        kind: 'file',
        mimeType: guessMime(filePath),
        size: 0,
        modifiedMs: 0,
        childrenLoaded: false,
        missing: true,
        availability: 'missing',
      }
    },
  }
}

/** What stands before the names in a folder. */
export function withSeparator(folderPath: string): string {
  return folderPath === '' || folderPath.endsWith(path.sep) ? folderPath : folderPath + path.sep
}

/** With "/" on every system. */
export function normalizeWorkspaceRelativePath(filePath: string, workspaceRoot: string): string {
  return path.relative(workspaceRoot, filePath).split(path.sep).filter(Boolean).join('/')
}
