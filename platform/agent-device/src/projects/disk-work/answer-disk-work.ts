import { parentPort, workerData } from 'node:worker_threads'
import { FolderFailure } from './folder-failure.ts'
import { readFolder } from './read-folder.ts'
import { updateFolder, writeTree } from './write-tree.ts'

const WORK = { readFolder, writeTree, updateFolder }

export type DiskWork = typeof WORK
export type DiskOrder = {
  [Name in keyof DiskWork]: { name: Name; details: Parameters<DiskWork[Name]>[0] }
}[keyof DiskWork]

export type DiskOutcome =
  | { value: unknown }
  | { failure: Pick<FolderFailure, 'defect' | 'path' | 'paths' | 'code'> }
  | { error: unknown }

/** Does one piece of work, for which the thread was started. */
export function answerDiskWork(): void {
  parentPort!.postMessage(outcomeOf(workerData as DiskOrder))
}

function outcomeOf({ name, details }: DiskOrder): DiskOutcome {
  try {
    return { value: WORK[name](details as never) }
  } catch (error) {
    // Errors of a class of their own lose it on their way to another thread.
    if (!(error instanceof FolderFailure)) return { error }
    const { defect, path, paths, code } = error
    return { failure: { defect, path, paths, code } }
  }
}
