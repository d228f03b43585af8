/*
 * Starts a watch on a folder in the desktop shell and passes on the changes that carry its id.
 * Listening begins before the watch is asked for, and what arrives before the id is known is kept
 * and sorted out afterwards.
 */
import type { WorkspaceFileChange } from '@quillstead/types/workspace-files'
import {
  askDesktop,
  invokeDesktopCommand,
  isDesktopClient,
  listenDesktopEvent,
} from '../shell/bridge/desktop-bridge.ts'

export interface WorkspaceDirectoryWatch {
  watcherId: string
  /** Never rejects. */
  stop(): Promise<void>
}

/** Tells of every change in the workspace until it is stopped, whichever program makes it. */
export async function watchWorkspaceDirectoryChanges(
  workspacePath: string,
  onChange: (change: WorkspaceFileChange) => void,
): Promise<WorkspaceDirectoryWatch> {
  if (!isDesktopClient()) throw new Error('当前环境不支持工作区监听，请在桌面端使用')
  const path = workspacePath.trim()
  if (!path) throw new Error('工作区路径为空，无法启动监听')

  // The watcher tells of changes before its id has arrived here.
  const early: WorkspaceFileChange[] = []
  let tell = (change: WorkspaceFileChange) => void early.push(change)
  const stopListening = await listenDesktopEvent('workspace-file-change', ({ payload }) => {
    if (payload) tell(payload as WorkspaceFileChange)
  })
  let watcherId: string
  try {
    watcherId = await askDesktop('watch_workspace_directory', { workspacePath: path })
  } catch (error) {
    // The caller gets nothing to stop when the start fails, so the listener has to be removed
    // here.
    stopListening()
    throw error
  }
  tell = (change) => {
    if (change.watcherId === watcherId) onChange(change)
  }
  // By now tell compares ids, so early changes of other watchers are dropped and the rest keep
  // their order.
  early.forEach(tell)

  let stopped: Promise<void> | undefined
  return {
    watcherId,
    // Repeated calls share one promise, and the listener goes even if the command fails.
    stop: () =>
      (stopped ??= invokeDesktopCommand('stop_watching', { watcherId })
        .catch(() => {})
        .then(stopListening)),
  }
}
