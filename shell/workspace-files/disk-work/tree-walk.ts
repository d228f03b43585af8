import type { BigIntStats } from 'node:fs'
import { sortedNames, statusOf, visibleEntries } from './folder-reading.ts'
import { packStatuses } from './packed-statuses.ts'

export interface TreeLimits {
  maxDepth: number
  limit: number
  showsHidden: boolean
}

export interface WalkedTree {
  root: WalkedFolder
  statuses: BigInt64Array
  total: number
  truncated: boolean
}

export interface WalkedFolder {
  /** Each with the place of its status; a folder with what is in it. */
  entries: { name: string; status: number; folder?: WalkedFolder }[]
  truncated?: true
  unreadable?: true
}

/** Depth first, until a depth or a number of entries is reached. The root's path must be one without links. */
export function walkTree(rootPath: string, { maxDepth, limit, showsHidden }: TreeLimits): WalkedTree {
  const statuses: BigIntStats[] = []
  let total = 0
  let truncated = false

  const root = enter(rootPath, 0) ?? { entries: [] }
  return { root, statuses: packStatuses(statuses), total, truncated }

  /** Null for a folder that is gone by now. */
  function enter(folderPath: string, depth: number): WalkedFolder | null {
    if (total >= limit) truncated = true
    if (depth >= maxDepth) return { entries: [], truncated: true }
    if (total >= limit) return { entries: [] }
    try {
      return withoutFollowing(folderPath, (openPath) => read(openPath, depth))
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException
      return code === 'ENOENT' || code === 'ENOTDIR' ? null : { entries: [], unreadable: true }
    }
  }

  function read(folderPath: string, depth: number): WalkedFolder {
    const entries: WalkedFolder['entries'] = []
    // By way of ".": a folder that may be read but not entered would seem empty, since no entry has a status.
    for (const name of sortedNames(visibleEntries(`${folderPath}/.`, showsHidden))) {
      if (total >= limit) {
        truncated = true
        return { entries, truncated }
      }
      const status = statusOf(`${folderPath}/${name}`)
      if (!status || status.isSymbolicLink()) continue
      total += 1
      const folder = status.isDirectory() && enter(`${folderPath}/${name}`, depth + 1)
      if (folder) entries.push({ name, status: statuses.push(status) - 1, folder })
      else if (status.isFile()) entries.push({ name, status: statuses.push(status) - 1 })
    }
    return { entries }
  }
}

/** Fails with ENOTDIR where a link has been swapped in for the folder. On Linux none can be while it is used. */
function withoutFollowing<Result>(folderPath: string, use: (openPath: string) => Result): Result {
  const { closeSync, constants, openSync, realpathSync } = process.getBuiltinModule('node:fs')
  if (process.platform !== 'linux') {
    const isAsNamed = process.getBuiltinModule('node:path').relative(realpathSync(folderPath), folderPath) === ''
    if (!isAsNamed) throw Object.assign(new Error('A link stands for the folder'), { code: 'ENOTDIR' })
    return use(folderPath)
  }
  const descriptor = openSync(folderPath, constants.O_RDONLY | constants.O_DIRECTORY | constants.O_NOFOLLOW)
  try {
    return use(`/proc/self/fd/${descriptor}`)
  } finally {
    closeSync(descriptor)
  }
}
