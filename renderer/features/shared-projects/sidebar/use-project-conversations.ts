/*
 * Connects to one shared project and keeps its conversation rows up to date. connect resolves the
 * project, takes a lease and loads the first rows. After that, loads are started by the
 * subscription, the timer, the freshness poller or the user, and all go through loadRows, which
 * runs one at a time. Each connection has its own abort signal, and reset ends it, gives the lease
 * back and empties the state, both before a new connection and when the scope ends.
 */
import type { HostedConversation } from '@quillstead/agent-protocol/hosted_product_read'
import type { WorkspaceActivity } from '@quillstead/types/workspace-activity'
import { onScopeDispose, ref, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { ProjectDirectoryEntry } from '../hosted/cloud/collaboration-service-client.ts'
import type { HostedProjectReference } from '../hosted/cloud/project-reference.ts'
import type { ConnectionLease } from '../hosted/session/project-connection-pool.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'
import { createFreshnessPoller } from '../stores/freshness-poller.ts'
import { loadSharedCatalogPage } from '../workspace/shared-catalog.ts'

export type CatalogLease = ConnectionLease<Pick<SharedProjectConnection, 'catalog' | 'subscribe' | 'stopped'>>
export type AcquireCatalog = (reference: HostedProjectReference, signal: AbortSignal) => Promise<CatalogLease>

export interface ProjectConversationsOptions {
  /** As it was when the list was made. Another home, or other rights, need another list. */
  project: ProjectDirectoryEntry
  resolve(projectId: string): Promise<ProjectDirectoryEntry>
  acquire: AcquireCatalog
  isExpanded(): boolean
}

const INTERVAL_MS = 15_000

/** The conversations of one shared project, over a connection that lasts as long as the calling scope. */
export function useProjectConversations({ project, resolve, acquire, isExpanded }: ProjectConversationsOptions) {
  const rows = shallowRef<readonly HostedConversation[]>([])
  const next = ref<string>()
  const activity = shallowRef<WorkspaceActivity>()
  const loading = ref(false)
  const error = ref('')
  let life = new AbortController()
  let held: { lease: CatalogLease; unsubscribe(): void } | undefined
  let isLoadingRows = false
  // Remembers that a refresh was asked for during a load. Several such requests lead to one more
  // load.
  let isWantedAgain = false
  let timer: ReturnType<typeof setTimeout> | undefined

  async function connect(): Promise<void> {
    reset()
    error.value = ''
    loading.value = true
    // Taken once, as reset puts a new controller into life. This signal keeps telling whether this
    // very connection has ended.
    const { signal } = life
    try {
      const current = await resolve(project.id)
      if (signal.aborted) return
      const lease = await acquire(requireSame(current, project), signal)
      if (signal.aborted) {
        // The lease came after reset, which couldn't release it because held wasn't set yet.
        lease.release()
        return
      }
      held = { lease, unsubscribe: lease.port.subscribe(() => void loadRows()) }
      void lease.port.stopped.then(() => {
        if (signal.aborted) return
        // Comes before the message, so that no old rows stay beside it. reset itself leaves the
        // error alone.
        reset()
        error.value = translate('sharedProject.disconnected')
      })
      await loadRows()
    } catch (failure) {
      if (signal.aborted) return
      reset()
      error.value = wordFailure(failure)
    }
  }

  async function loadRows(isMore = false): Promise<void> {
    // Further pages are loaded only for an expanded project with a cursor. A refresh needs just
    // the connection.
    if (!held || (isMore && (!isExpanded() || !next.value))) return
    if (isLoadingRows) {
      // Only a refresh is remembered. A request for more is dropped, and the user can ask again.
      isWantedAgain ||= !isMore
      return
    }
    const { signal } = life
    clearTimeout(timer)
    isLoadingRows = true
    loading.value = true
    error.value = ''
    try {
      // More rows are added to those already there. A refresh starts from the top and asks for at
      // least as many as are shown, so a list of 60 doesn't shrink to its first page.
      const wanted = isMore
        ? { base: rows.value, after: next.value, minimum: 1 }
        : { minimum: Math.max(1, rows.value.length) }
      const page = await loadSharedCatalogPage(held.lease.port, signal, wanted)
      // Leaves isLoadingRows as it is. reset has already cleared it, and a newer connection may
      // have set it again.
      if (signal.aborted) return
      rows.value = page.rows
      next.value = page.next
      activity.value = page.projectActivity
      poller.markFresh()
    } catch (failure) {
      if (signal.aborted) return
      error.value = wordFailure(failure)
    }
    isLoadingRows = false
    loading.value = false
    if (isWantedAgain) {
      isWantedAgain = false
      await loadRows()
    } else {
      // Counted from the end of a load, whether it succeeded or failed, so a slow home isn't asked
      // twice at once and a failure is tried again.
      timer = setTimeout(() => void loadRows(), INTERVAL_MS)
    }
  }

  const poller = createFreshnessPoller({
    enabled: () => held !== undefined,
    busy: () => isLoadingRows,
    refresh: () => loadRows(),
  })

  function reset(): void {
    poller.reset()
    clearTimeout(timer)
    life.abort()
    // A new controller must be in place before the next connect, or its signal would be aborted
    // from the start.
    life = new AbortController()
    held?.unsubscribe()
    held?.lease.release()
    held = undefined
    rows.value = []
    next.value = undefined
    activity.value = undefined
    loading.value = false
    isLoadingRows = false
    isWantedAgain = false
  }

  onScopeDispose(reset)
  void connect()

  return { rows, next, activity, loading, error, connect, loadMore: () => loadRows(true) }
}

function requireSame(
  { id, status, ref: reference, membership }: ProjectDirectoryEntry,
  listed: ProjectDirectoryEntry,
): HostedProjectReference {
  // Two missing references compare as equal here, but the check for a reference below still
  // refuses them.
  const isSame = id === listed.id && reference?.canonicalHomeBinding === listed.ref?.canonicalHomeBinding
  if (reference && isSame && status === 'active' && membership.canRead) return reference
  throw new Error(translate('sharedProject.notReady'))
}

function wordFailure(failure: unknown): string {
  // An error with an empty message gets the general text as well.
  return (failure instanceof Error && failure.message) || translate('sharedProject.readFailed')
}
