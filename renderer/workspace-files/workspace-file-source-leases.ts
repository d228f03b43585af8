/*
 * Lets everyone who looks at the same folder under one query context share a single directory
 * watch. The first lease for a folder starts the watch, and letting go of the last one closes it.
 * A change first invalidates the matching queries and then goes to the receivers; where no watch
 * can be started, a timer invalidates instead. A reset of the context closes all its folders.
 */
import type { WorkspaceFileChange, WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { FileQueryContext } from './file-query-context.ts'
import { watchWorkspaceDirectoryChanges, type WorkspaceDirectoryWatch } from './workspace-directory-watch.ts'

type WatchedWorkspace = Pick<WorkspaceRecord, 'runtimeScopeId' | 'path'>
type ChangeReceiver = (change: WorkspaceFileChange) => void

/**
 * Keeps what the page shows of a workspace current while somebody looks at it. All who look at one folder share one
 * watch, and each change makes the lists of the workspace and of their conversations be read again.
 */
export function acquireWorkspaceFileSourceLease(
  context: FileQueryContext,
  workspace: WatchedWorkspace,
  conversationId: string,
  receive: ChangeReceiver,
): () => void {
  let leases = leasesOfContexts.get(context)
  if (!leases) leasesOfContexts.set(context, (leases = new WorkspaceFileSourceLeases(context)))
  return leases.acquire(workspace, conversationId, receive)
}

export class WorkspaceFileSourceLeases {
  readonly #context: FileQueryContext
  readonly #folders = new Map<string, WatchedFolder>()

  constructor(context: FileQueryContext) {
    this.#context = context
    context.onReset(() => this.reset())
  }

  /** Answers how to let go. */
  acquire({ runtimeScopeId, path }: WatchedWorkspace, conversationId: string, receive: ChangeReceiver): () => void {
    const partition = this.#context.partition.value
    if (partition === null || !runtimeScopeId || !path) return () => {}
    const key = JSON.stringify([partition, runtimeScopeId, path])
    let folder = this.#folders.get(key)
    if (!folder) {
      folder = { partition, runtimeScopeId, leases: new Set(), closed: false }
      this.#folders.set(key, folder)
      // The entry is in the map before the watch has started, so a second lease taken meanwhile
      // joins it instead of starting another.
      void this.#watch(folder, path)
    }
    const watched = folder
    const lease = { conversationId, receive }
    watched.leases.add(lease)
    return () => {
      // Letting go twice does nothing: the second time delete answers false.
      if (!watched.leases.delete(lease) || watched.leases.size > 0) return
      // After a reset the same key may belong to a newer folder, which has to stay in the map.
      if (this.#folders.get(key) === watched) this.#folders.delete(key)
      close(watched)
    }
  }

  reset(): void {
    for (const folder of this.#folders.values()) close(folder)
    this.#folders.clear()
  }

  /** Never rejects: without a watch the lists are read again from time to time. */
  async #watch(folder: WatchedFolder, path: string): Promise<void> {
    try {
      const watch = await watchWorkspaceDirectoryChanges(path, (change) => {
        if (!this.#isCurrent(folder)) return
        this.#invalidate(folder)
        for (const { receive } of folder.leases) receive(change)
      })
      // If all let go while the watch was starting, close had no watch to stop yet, so it is
      // stopped here.
      if (folder.closed) await watch.stop()
      else folder.watch = watch
    } catch {
      if (!folder.closed) folder.polling = setInterval(() => this.#invalidate(folder), POLLING_MS)
    }
  }

  #invalidate(folder: WatchedFolder): void {
    if (!this.#isCurrent(folder)) return
    // Empty ids are dropped, because a target without a conversation counts as '' below and would
    // otherwise match.
    const conversations = new Set([...folder.leases].map(({ conversationId }) => conversationId).filter(Boolean))
    this.#context.invalidate(
      ({ target }) => target.workspace_id === folder.runtimeScopeId || conversations.has(target.conversation_id ?? ''),
    )
  }

  #isCurrent({ closed, partition }: WatchedFolder): boolean {
    return !closed && partition === this.#context.partition.value
  }
}

const POLLING_MS = 30_000
const leasesOfContexts = new WeakMap<FileQueryContext, WorkspaceFileSourceLeases>()

interface WatchedFolder {
  readonly partition: string
  readonly runtimeScopeId: string
  readonly leases: Set<{ conversationId: string; receive: ChangeReceiver }>
  closed: boolean
  watch?: WorkspaceDirectoryWatch
  polling?: ReturnType<typeof setInterval>
}

function close(folder: WatchedFolder): void {
  folder.closed = true
  // With the leases gone, a release that is called after a reset finds nothing to delete and stops
  // there.
  folder.leases.clear()
  clearInterval(folder.polling)
  void folder.watch?.stop()
}
