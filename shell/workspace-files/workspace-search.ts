import type { Dirent } from 'node:fs'
import path from 'node:path'
import type { WorkspaceFileNode, WorkspaceSearchResults } from '@quillstead/types/workspace-files'
import type { CommandPayload } from '../registry/command-registry.ts'
import { mapAtOnce } from '../state/at-once.ts'
import { openConfinedFolder } from './confined-file.ts'
import { pause } from '../state/long-work.ts'
import { createNodeMaker, describeEntries, readVisibleEntries, sortWorkspaceEntries } from './workspace-entries.ts'

/** Finds entries whose name or path in the workspace holds the text, level by level. */
export async function findInWorkspace(
  workspacePath: string,
  payload: CommandPayload,
  guessMime: (filePath: string) => string,
): Promise<WorkspaceSearchResults> {
  const query = String(payload.query ?? '').trim().toLowerCase()
  const { fileNode } = createNodeMaker(workspacePath, guessMime)
  let results: WorkspaceFileNode[] = []
  let scanned = 0

  let level = query ? [''] : []
  while (level.length > 0) {
    // To ask each of thousands for its size would take as long as the search. Large folders have few beside them.
    const size = level.length > 500 ? 0 : undefined
    const searched = await mapAtOnce(level, 16, (folder) => search(folder, size))
    level = searched.flatMap(({ folders }) => folders)
    results = results.concat(searched.flatMap(({ nodes }) => nodes))
  }
  return { workspacePath, query, results, pageInfo: { total: results.length, scanned } }

  /** `folder` and the answered folders are paths in the workspace, with "/". */
  async function search(
    folder: string,
    size: number | undefined,
  ): Promise<{ folders: string[]; nodes: WorkspaceFileNode[] }> {
    const entries = await readVisibleEntries(path.join(workspacePath, folder), size, payload).catch(() => [])
    const prefix = folder && `${folder}/`
    const found = new Set<Dirent>()
    // Only what is used gets sorted and asked for its status: that is most of the time.
    const used: Dirent[] = []
    for (const entry of entries) {
      const isFound = `${entry.name}\n${prefix}${entry.name}`.toLowerCase().includes(query)
      if (isFound) found.add(entry)
      if (isFound || entry.isDirectory()) used.push(entry)
      if (++scanned % 1024 === 0) await pause()
    }
    const sorted = await sortWorkspaceEntries(used)
    return {
      folders: sorted.filter((entry) => entry.isDirectory()).map(({ name }) => prefix + name),
      nodes: found.size > 0 ? await nodesOf(folder, prefix, sorted.filter((entry) => found.has(entry))) : [],
    }
  }

  async function nodesOf(folder: string, prefix: string, entries: readonly Dirent[]): Promise<WorkspaceFileNode[]> {
    try {
      using opened = await openConfinedFolder(path.join(workspacePath, folder), workspacePath)
      return await describeEntries(opened, entries, (name, status) => fileNode(prefix + name, status))
    } catch {
      // The folder is gone by now.
      return []
    }
  }
}
