import path from 'node:path'
import type { WorkspaceFileNode, WorkspaceSearchResults } from '@quillstead/types/workspace-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import type { CommandPayload } from '../registry/command-registry.ts'
import { mapAtOnce } from '../disk/at-once.ts'
import { BROKE_OFF, DISK_THREADS } from '../disk/disk-threads.ts'
import { openConfinedFolder } from './confined-file.ts'
import { type ListingTools, createNodeMaker, describeEntries, inPieces, showsHidden } from './workspace-entries.ts'

/** Finds entries whose name or path in the workspace holds the text, level by level. */
export async function findInWorkspace(
  workspacePath: string,
  payload: CommandPayload,
  { guessMime, onDiskThread }: ListingTools,
): Promise<WorkspaceSearchResults> {
  const query = String(payload.query ?? '')
    .trim()
    .toLowerCase()
  const { fileNode } = createNodeMaker(workspacePath, guessMime)
  let results: WorkspaceFileNode[] = []
  let scanned = 0

  let level = query ? [''] : []
  while (level.length > 0) {
    const searched = (await mapAtOnce(inPieces(level, FOLDERS_IN_A_PIECE), 2 * DISK_THREADS, search)).flat()
    level = searched.flatMap(({ prefixes }) => prefixes)
    results = results.concat(searched.flatMap(({ nodes }) => nodes))
  }
  return { workspacePath, query, results, pageInfo: { total: results.length, scanned } }

  /** Folders go by their prefixes: their paths in the workspace with a "/" at the end. */
  async function search(prefixes: string[]): Promise<{ prefixes: string[]; nodes: WorkspaceFileNode[] }[]> {
    const sifted = await onDiskThread('sift', workspacePath, prefixes, query, showsHidden(payload))
    const searched = []
    for (const [index, { folders, found, scanned: count }] of sifted.entries()) {
      const prefix = prefixes[index]!
      scanned += count
      const nodes = found.length > 0 ? await nodesOf(prefix, found) : []
      searched.push({ prefixes: folders.map((name) => `${prefix}${name}/`), nodes })
    }
    return searched
  }

  /** Nothing is told of a folder before it is known to lie in the workspace. */
  async function nodesOf(prefix: string, names: readonly string[]): Promise<WorkspaceFileNode[]> {
    try {
      using folder = await openConfinedFolder(path.join(workspacePath, prefix), workspacePath)
      return await describeEntries(onDiskThread, folder, names, (name, status) => fileNode(prefix + name, status))
    } catch (error) {
      if (hasCode(error, BROKE_OFF)) throw error
      // The folder is gone by now.
      return []
    }
  }
}

const FOLDERS_IN_A_PIECE = 100
