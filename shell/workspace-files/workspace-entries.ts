/** The entries of a workspace's folders: which of them pages see, in which order, and as what. */
import { type BigIntStats, type Dirent, lstat } from 'node:fs'
import path from 'node:path'
import type { WorkspaceFileNode } from '@quillstead/types/workspace-files'
import { fileIdentityFromStat } from '../environment/shared-helpers.ts'
import type { CommandPayload } from '../registry/command-registry.ts'
import type { ConfinedFolder } from './confined-file.ts'
import { workspaceFileKind } from './content-kind.ts'
import { sortInSlices } from '../state/long-work.ts'
import { readFolder } from '../state/read-folder.ts'

/**
 * Without links, so that nothing leads out of the workspace or in a circle. Hidden entries only on request. The size is
 * that of the folder itself, if it is known.
 */
export async function readVisibleEntries(
  folderPath: string,
  size: number | bigint | undefined,
  payload: CommandPayload,
): Promise<Dirent[]> {
  const showsHidden = payload.includeHidden === true || payload.include_hidden === true
  const entries = await readFolder(folderPath, size)
  return entries.filter(
    (entry) =>
      !entry.isSymbolicLink() && entry.name !== '.DS_Store' && (showsHidden || !entry.name.startsWith('.')),
  )
}

/** Folders first, then by name as people count: "file2" before "file10". */
export function sortWorkspaceEntries(entries: readonly Dirent[]): Promise<Dirent[]> {
  collator ??= new Intl.Collator(undefined, { sensitivity: 'base', numeric: true })
  const { compare } = collator
  return sortInSlices(
    entries,
    (a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || compare(a.name, b.name),
  )
}

/** Made when it is first needed, since that takes a while. */
let collator: Intl.Collator | undefined

/**
 * Makes something of each entry and its status. Links and what vanished meanwhile are left out. By callbacks: promises
 * would take three times as long.
 */
export function describeEntries<Description>(
  folder: Pick<ConfinedFolder, 'at'>,
  entries: readonly Pick<Dirent, 'name'>[],
  describe: (name: string, status: BigIntStats) => Description,
): Promise<Description[]> {
  return new Promise((resolve, reject) => {
    const described = Array.from<Description | undefined>({ length: entries.length })
    let [next, left] = [0, entries.length]
    const readNext = () => {
      const index = next++
      const name = entries[index]?.name
      if (name === undefined) return
      lstat(folder.at(name), { bigint: true }, (error, status) => {
        try {
          if (!error && !status.isSymbolicLink()) described[index] = describe(name, status)
        } catch (failure) {
          return reject(failure as Error)
        }
        left -= 1
        if (left === 0) resolve(described.filter((description) => description !== undefined))
        else readNext()
      })
    }
    if (left === 0) resolve([])
    for (let started = 0; started < 64; started += 1) readNext()
  })
}

/** With the fraction, as the system tells it. */
export function modifiedMsOf({ mtimeNs }: BigIntStats): number {
  return Number(mtimeNs / 1_000_000_000n) * 1000 + Number(mtimeNs % 1_000_000_000n) / 1e6
}

export interface NodeMaker {
  fileNode(relativePath: string, status: BigIntStats): WorkspaceFileNode
  missingNode(filePath: string): WorkspaceFileNode
}

/** Makes the nodes of one workspace. */
export function createNodeMaker(workspaceRoot: string, guessMime: (filePath: string) => string): NodeMaker {
  return {
    fileNode(relativePath, status) {
      const isDirectory = status.isDirectory()
      const mimeType = isDirectory ? 'inode/directory' : guessMime(relativePath)
      return {
        id: relativePath || '.',
        name: relativePath ? path.posix.basename(relativePath) : path.basename(workspaceRoot) || 'workspace',
        path: path.join(workspaceRoot, relativePath),
        relativePath,
        kind: workspaceFileKind(status, mimeType),
        mimeType,
        size: isDirectory ? 0 : Number(status.size),
        ...(status.isFile() && { fileIdentity: fileIdentityFromStat(status) }),
        modifiedMs: modifiedMsOf(status),
        ...(isDirectory && { children: [], childCount: 0 }),
        childrenLoaded: false,
      }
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

/** With "/" on every system. */
export function normalizeWorkspaceRelativePath(filePath: string, workspaceRoot: string): string {
  return path.relative(workspaceRoot, filePath).split(path.sep).filter(Boolean).join('/')
}
