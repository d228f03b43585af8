/*
 * Keeps the open workspace watches by id and sends what they report to the renderer. Starting a
 * watch gives the id at once, while its set-up may still be running; waiting for that is a
 * separate step with a time limit. All methods share one map, and an id that is no longer in it
 * counts as closed.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { WorkspaceFileChange } from '@quillstead/types/workspace-files'
import { isChildPathInside } from '../environment/shared-helpers.ts'
import type { CommandPayload } from '../registry/command-registry.ts'
import { type DirectoryWatch, watchDirectoryTree } from './directory-watch.ts'
import type { WorkspacePaths } from './workspace-paths.ts'

export interface WorkspaceWatchers {
  /** Tells every window of every change in the workspace, until it is closed. Answers the watcher's id. */
  watchWorkspaceDirectory(payload: CommandPayload): string
  /** Waits until all folders are watched, but not for long: only with the id can a page make use of any change. */
  whenWatching(watcherId: string): Promise<void>
  /** Answers false when no watcher has the id. */
  closeWorkspaceWatcher(watcherId: string): boolean
  closeAllWorkspaceWatchers(reason?: string): { closedCount: number }
}

export interface WorkspaceWatcherDependencies extends Pick<WorkspacePaths, 'workspaceRootOf'> {
  emitToRenderer(event: string, payload: unknown): unknown
  now(): string
  watchDirectory?: typeof watchDirectoryTree
  longestWaitMs?: number
}

export function createWorkspaceWatchers({
  workspaceRootOf,
  emitToRenderer,
  now,
  watchDirectory = watchDirectoryTree,
  longestWaitMs = 2000,
}: WorkspaceWatcherDependencies): WorkspaceWatchers {
  // `emit` is kept beside the watch so that a late set-up can still report a change.
  const watches = new Map<string, { watch: DirectoryWatch; emit(name: string): void }>()

  return {
    watchWorkspaceDirectory(payload) {
      const root = workspaceRootOf(payload)
      const watcherId = `watcher:${randomUUID()}`
      // With the root /project, "docs/a.md" becomes /project/docs/a.md, and an empty name means
      // the root itself, reported as "project".
      const emit = (name: string, error?: Error) => {
        const changed = path.resolve(root, name)
        // Drops names that lead out of the workspace, such as "../x".
        if (!isChildPathInside(changed, root)) return
        // The type is the same for additions and removals, so receivers have to look at the disk
        // themselves.
        const change: WorkspaceFileChange = {
          watcherId,
          changeType: 'modified',
          path: changed,
          name: name || path.basename(root),
          timestamp: now(),
          ...(error && { error: error.message }),
        }
        emitToRenderer('workspace-file-change', change)
      }
      // A failure of the watch is sent as a change of the root that carries the error's message.
      const watch = watchDirectory(root, { onChange: emit, onError: (error) => emit('', error) })
      watches.set(watcherId, { watch, emit })
      return watcherId
    },

    async whenWatching(watcherId) {
      const ready = watches.get(watcherId)?.watch.ready
      // The sleep yields `true` and the set-up yields nothing, so the value tells which came
      // first. An unknown id ends the wait at once, and the timer doesn't keep the process
      // running. The watcher is looked up anew after a late set-up, so one closed meanwhile stays
      // silent.
      const isLate = await Promise.race([ready, sleep(longestWaitMs, true, { ref: false })])
      // Any file may be edited unnoticed until then.
      if (isLate) void ready?.then(() => watches.get(watcherId)?.emit(''))
    },

    closeWorkspaceWatcher(watcherId) {
      const watch = watches.get(watcherId)?.watch
      if (!watch) return false
      // Closed before it is removed, so the id stays known if closing throws.
      watch.close()
      return watches.delete(watcherId)
    },

    closeAllWorkspaceWatchers(reason = 'dispose') {
      const failures: unknown[] = []
      // Taken before the loop empties the map.
      const { size } = watches
      for (const [watcherId, { watch }] of watches) {
        // Removed first, so a watch that fails to close isn't kept; its error is collected, and
        // the others are still closed before anything is thrown.
        watches.delete(watcherId)
        try {
          watch.close()
        } catch (error) {
          failures.push(error)
        }
      }
      if (failures.length > 0) {
        throw new AggregateError(failures, `failed to close one or more workspace watchers for ${reason}`)
      }
      return { closedCount: size }
    },
  }
}
