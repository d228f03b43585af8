import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { normalizePathSlashes } from '../artifacts/model/artifact-paths.ts'
import { readStoredRecord } from '../shell/state/stored-record.ts'
import { accountRecord } from './account-record.ts'

export interface HiddenWorkspacePaths {
  hiddenPaths: string[]
}

/** The form in which paths of workspaces are compared. */
export function normalizeWorkspacePath(path: string): string {
  const normalized = normalizePathSlashes(path)
  return normalized.replace(/\/$/, '') || normalized
}

/** Workspaces that the user has taken off the page. They stay registered, and their paths are kept in normal form. */
export const hiddenWorkspacePaths = {
  read,
  hide: (path: string): string[] => store([...read(), path]),
  unhide: (path: string): string[] => store(read().filter((hidden) => hidden !== normalizeWorkspacePath(path))),

  /** The default workspace always shows. */
  visible<Workspace extends Pick<WorkspaceRecord, 'kind' | 'path'>>(workspaces: readonly Workspace[]): Workspace[] {
    const hidden = new Set(read())
    return workspaces.filter(({ kind, path }) => kind === 'default' || !hidden.has(normalizeWorkspacePath(path)))
  },

  /** Tells of every change, in this window or another one. Answers how to stop. */
  subscribe(listener: (notice: HiddenWorkspacePaths) => void): () => void {
    let known = read()
    return accountRecord.subscribe(() => {
      const hiddenPaths = read()
      if (hiddenPaths.join('\n') !== known.join('\n')) listener({ hiddenPaths })
      known = hiddenPaths
    })
  },
}

export const { subscribe: subscribeHiddenWorkspacePaths } = hiddenWorkspacePaths

/** Where they were kept when all accounts had the same. */
const OF_ALL_ACCOUNTS = 'quillstead-hidden-workspace-paths'

function read(): string[] {
  const { hiddenPaths } = accountRecord.read()
  return normalizeAll(hiddenPaths ?? readStoredRecord(localStorage, OF_ALL_ACCOUNTS)?.['hiddenPaths'])
}

function store(paths: string[]): string[] {
  const hiddenPaths = normalizeAll(paths)
  accountRecord.change({ hiddenPaths })
  return hiddenPaths
}

function normalizeAll(paths: unknown): string[] {
  const texts: unknown[] = Array.isArray(paths) ? paths : []
  const normalized = texts.map((path) => (typeof path === 'string' ? normalizeWorkspacePath(path) : ''))
  return [...new Set(normalized)].filter(Boolean)
}
