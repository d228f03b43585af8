/*
 * Assembles the one object through which other code reaches workspace files. The dependencies are
 * checked first, then the paths are made, since listings, open-with and watchers are all built on
 * them. The watchers are created before the rest, and their closing is registered at once. What is
 * returned is mostly a merge of these parts, with a few small helpers added by name.
 */
import path from 'node:path'
import type { WorkspaceOutputListing } from '@quillstead/types/workspace-files'
import { fileIdentityFromStat, isChildPathInside, nowIso } from '../environment/shared-helpers.ts'
import type { HostApp } from '../host/desktop-host.ts'
import { registerDisposable } from '../quit/quillstead-disposables.ts'
import { createDiskThreads } from '../disk/disk-threads.ts'
import { isProbablyBinary } from './content-kind.ts'
import { type WorkspaceListings, createWorkspaceListings } from './workspace-listings.ts'
import {
  type WorkspaceOpenWith,
  type WorkspaceOpenWithDependencies,
  createWorkspaceOpenWith,
} from './workspace-open-with.ts'
import { listWorkspaceOutputFiles, workspaceOutputPath } from './workspace-outputs.ts'
import { type WorkspacePaths, createWorkspacePaths, payloadPath } from './workspace-paths.ts'
import {
  type WorkspaceWatcherDependencies,
  type WorkspaceWatchers,
  createWorkspaceWatchers,
} from './workspace-watchers.ts'

/** What commands and other owners do with workspace files. Payloads come authorised. */
export interface WorkspaceFileCommandHelpers
  extends
    WorkspaceListings,
    WorkspaceOpenWith,
    WorkspaceWatchers,
    Pick<WorkspacePaths, 'defaultQuillsteadWorkspaceDir' | 'resolveScopedWorkspacePath' | 'resolveWorkspaceDir'> {
  fileIdentityFromStat: typeof fileIdentityFromStat
  fileNameFor(filePath: string): string
  isPathInside(childPath: string, parentPath: string): boolean
  isProbablyBinary(bytes: Uint8Array): boolean
  listWorkspaceOutputFiles(workspacePath: string): Promise<WorkspaceOutputListing>
  payloadPath: typeof payloadPath
  workspaceOutputPath(workspacePath: string, fileName: string): string
}

export interface WorkspaceFileCommandHelperDependencies
  extends
    Pick<WorkspaceOpenWithDependencies, 'execFileAsync' | 'resolveApplicationIconDataUrl' | 'shell'>,
    Pick<WorkspaceWatcherDependencies, 'emitToRenderer'> {
  app: Pick<HostApp, 'getPath'>
  guessMime(filePath: string): string
  /**
   * Without it nowIso tells the time; a caller can pass its own clock instead.
   */
  now?(): string
  runtimeEnv: { workspaceRoot: string; userDataRoot: string }
}

/** Created once. At quit its watchers are closed. */
export function createQuillsteadWorkspaceFileCommandHelpers(
  dependencies: WorkspaceFileCommandHelperDependencies,
): WorkspaceFileCommandHelpers {
  // Has to come before the first use: without it a missing app would fail at getPath, with an
  // error that doesn't say which dependency was absent.
  requireDependencies(dependencies)
  const { app, emitToRenderer, guessMime, now = nowIso, runtimeEnv } = dependencies
  // The home directory is asked for once, here, so getPath must already work when this factory is
  // called.
  const paths = createWorkspacePaths({ runtimeEnv, homeDirectory: app.getPath('home') })
  const watchers = createWorkspaceWatchers({ ...paths, emitToRenderer, now })
  // Registered before the other parts are built, so that a failure in one of them can't leave
  // watchers that nobody closes. The function is handed over without its object and must not
  // depend on "this".
  registerDisposable('workspace-watchers', watchers.closeAllWorkspaceWatchers)
  // The order counts: a field named further down wins over one of the same name from the merged
  // parts.
  return {
    ...createWorkspaceListings({
      paths,
      guessMime,
      onDiskThread: createDiskThreads({ loadScript: () => import('./disk-work/disk-work.ts?script') }),
    }),
    ...createWorkspaceOpenWith({ ...dependencies, paths }),
    ...watchers,
    defaultQuillsteadWorkspaceDir: paths.defaultQuillsteadWorkspaceDir,
    resolveScopedWorkspacePath: paths.resolveScopedWorkspacePath,
    resolveWorkspaceDir: paths.resolveWorkspaceDir,
    fileIdentityFromStat,
    // The wrapper passes on one argument. path.basename itself takes a suffix as its second, and
    // would throw on the index if it were handed straight to map.
    fileNameFor: (filePath) => path.basename(filePath),
    isPathInside: isChildPathInside,
    isProbablyBinary,
    // Binds guessMime, so that callers name just the workspace.
    listWorkspaceOutputFiles: (workspacePath) => listWorkspaceOutputFiles(workspacePath, guessMime),
    payloadPath,
    workspaceOutputPath,
  }
}

function requireDependencies(dependencies: WorkspaceFileCommandHelperDependencies): void {
  const { app, emitToRenderer, guessMime, runtimeEnv, shell } = dependencies
  // One name is reported at a time, and absent objects go before functions: with shell null and
  // guessMime undefined the error names shell.
  const missing = Object.entries({ app, runtimeEnv, shell }).find(([, value]) => !value)
  const notCallable = Object.entries({ emitToRenderer, guessMime }).find(([, value]) => typeof value !== 'function')
  // With nothing to report the empty array leaves the name undefined, and nothing is thrown.
  const [name] = missing ?? notCallable ?? []
  if (name) throw new Error(`createQuillsteadWorkspaceFileCommandHelpers requires ${name}`)
}
