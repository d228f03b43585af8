import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { normalizePathSlashes } from '../artifacts/model/artifact-paths.ts'
import { readStoredRecord, writeStoredRecord } from '../shell/state/stored-record.ts'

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
    if (typeof window === 'undefined') return () => {}
    const hearWindow = (event: Event) => {
      const { hiddenPaths } = (event as CustomEvent<Partial<HiddenWorkspacePaths> | null>).detail ?? {}
      listener({ hiddenPaths: hiddenPaths ? normalizeAll(hiddenPaths) : read() })
    }
    const hearOtherWindows = ({ key }: StorageEvent) => {
      // Without a key everything was cleared.
      if (key === null || key === STORAGE_KEY) listener({ hiddenPaths: read() })
    }
    window.addEventListener(CHANGED, hearWindow)
    window.addEventListener('storage', hearOtherWindows)
    return () => {
      window.removeEventListener(CHANGED, hearWindow)
      window.removeEventListener('storage', hearOtherWindows)
    }
  },
}

export const { subscribe: subscribeHiddenWorkspacePaths } = hiddenWorkspacePaths

const STORAGE_KEY = 'quillstead-hidden-workspace-paths'
const CHANGED = 'quillstead:hidden-workspace-paths-changed'

function read(): string[] {
  const { hiddenPaths } = readStoredRecord(localStorage, STORAGE_KEY) ?? {}
  return normalizeAll(hiddenPaths)
}

function store(paths: string[]): string[] {
  const hiddenPaths = normalizeAll(paths)
  writeStoredRecord(localStorage, STORAGE_KEY, { hiddenPaths })
  window.dispatchEvent(new CustomEvent<HiddenWorkspacePaths>(CHANGED, { detail: { hiddenPaths } }))
  return hiddenPaths
}

function normalizeAll(paths: unknown): string[] {
  const texts: unknown[] = Array.isArray(paths) ? paths : []
  const normalized = texts.map((path) => (typeof path === 'string' ? normalizeWorkspacePath(path) : ''))
  return [...new Set(normalized)].filter(Boolean)
}
