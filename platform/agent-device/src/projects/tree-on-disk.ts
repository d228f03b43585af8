import { rm } from 'node:fs/promises'
import { Worker } from 'node:worker_threads'
import type { DiskOrder, DiskOutcome, DiskWork } from './disk-work/answer-disk-work.ts'
import { FolderFailure } from './disk-work/folder-failure.ts'
import type { FolderRead, FolderReading } from './disk-work/read-folder.ts'
import type { KeptContents } from './kept-contents.ts'

/**
 * Trees as folders, and folders as trees. Both are work for a thread of its own: a large folder would hold up the
 * device for so long that its clients take it for dead. What is in the way is told by a `FolderFailure`.
 */
export interface TreesOnDisk {
  /** Keeps the contents too, but for those that the base names. */
  read(folder: string, contents: KeptContents, options?: Pick<FolderReading, 'base' | 'choice'>): Promise<TreeOfFolder>
  /** Into a folder that must not exist yet. It appears as a whole, and only its owner can read it. */
  write(folder: string, contents: KeptContents, tree: Uint8Array): Promise<void>
  /** Brings a folder that holds exactly the one tree to the other. After a failure nobody knows what it holds. */
  update(folder: string, contents: KeptContents, from: Uint8Array, to: Uint8Array): Promise<void>
}

/** What was left out is named by its path. */
export type TreeOfFolder = Pick<FolderRead, 'tree' | 'leftOut'>

/** `program` is that of the device. */
export function createTreesOnDisk(program: string): TreesOnDisk {
  return {
    async read(folder, contents, options) {
      const file = await contents.newFile()
      try {
        const { written, ...found } = await onThread(program, 'readFolder', { folder, file, ...options })
        await contents.adopt(file, written)
        return found
      } catch (error) {
        await rm(file, { force: true })
        throw error
      }
    },

    write: (folder, contents, tree) => onThread(program, 'writeTree', { folder, tree, places: contents.places() }),

    update(folder, contents, from, to) {
      return onThread(program, 'updateFolder', { folder, from, to, places: contents.places() })
    },
  }
}

function onThread<Name extends keyof DiskWork>(
  program: string,
  name: Name,
  details: Parameters<DiskWork[Name]>[0],
): Promise<ReturnType<DiskWork[Name]>> {
  const { promise, resolve, reject } = Promise.withResolvers<ReturnType<DiskWork[Name]>>()
  const worker = new Worker(program, { argv: ['project-files'], workerData: { name, details } as DiskOrder })
  worker.on('message', (outcome: DiskOutcome) => {
    if ('value' in outcome) resolve(outcome.value as ReturnType<DiskWork[Name]>)
    else if ('error' in outcome) reject(outcome.error as Error)
    else {
      const { defect, path, paths } = outcome.failure
      reject(new FolderFailure(defect, path, outcome.failure, paths))
    }
  })
  worker.on('error', reject)
  worker.on('exit', () => reject(new Error('The work on the disk broke off')))
  return promise
}
