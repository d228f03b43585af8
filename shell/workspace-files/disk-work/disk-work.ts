/**
 * What disk threads do for listings. Each call is thousands of questions to the disk, asked one after the other
 * without a pause. With its imports it becomes a script of its own, so Node's modules come from `process`.
 */
import type { Dirent } from 'node:fs'
import { serveDiskWork } from '../../disk/serve-disk-work.ts'
import { sortedNames, statusOf, visibleEntries } from './folder-reading.ts'
import { packStatuses } from './packed-statuses.ts'
import { walkTree } from './tree-walk.ts'

export type ListingWork = typeof LISTING_WORK

export interface SiftedFolder {
  /** The names of the folders in it, and of the entries that were found, in the order in which pages see them. */
  folders: string[]
  found: string[]
  scanned: number
}

const LISTING_WORK = {
  /** The names of what pages see in a folder, joined by "/": one text is handed over much faster than many. */
  names(folderPath: string, showsHidden: boolean): string {
    return sortedNames(visibleEntries(folderPath, showsHidden)).join('/')
  },

  statuses(folderPath: string, names: readonly string[]): BigInt64Array {
    return packStatuses(names.map((name) => statusOf(`${folderPath}/${name}`)))
  },

  walkTree,

  /** Looks for a text in lower case. `prefixes` are paths in the workspace that end in "/", or empty for its root. */
  sift(workspacePath: string, prefixes: readonly string[], query: string, showsHidden: boolean): SiftedFolder[] {
    return prefixes.map((prefix) => {
      const entries = readableEntries(`${workspacePath}/${prefix}`, showsHidden)
      const lowerPrefix = prefix.toLowerCase()
      const isFound = (name: string) => `${name}\n${lowerPrefix}${name}`.includes(query)
      return {
        folders: sortedNames(entries.filter((entry) => entry.isDirectory())),
        found: sortedNames(entries.filter(({ name }) => isFound(name.toLowerCase()))),
        scanned: entries.length,
      }
    })
  },
}

export function serve(): void {
  serveDiskWork(LISTING_WORK)
}

/** None where the folder is gone or can't be read. */
function readableEntries(folderPath: string, showsHidden: boolean): Dirent[] {
  try {
    return visibleEntries(folderPath, showsHidden)
  } catch {
    return []
  }
}
