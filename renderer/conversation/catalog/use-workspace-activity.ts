/*
 * Binds a WorkspaceActivityPoller to Vue: its snapshots are copied into refs, and its scope
 * follows the signed-in identity and the workspace ids. A freshness poller decides when to
 * refresh, and hears from the subscription when that has succeeded. Subscribing comes before the
 * watch, which sets the scope at once, so no notification from that is missed.
 */
import { onScopeDispose, shallowRef, watch, type Ref } from 'vue'
import { createFreshnessPoller } from './shared-projects.ts'
import {
  ACTIVITY_INTERVAL_MS,
  WorkspaceActivityPoller,
  type WorkspaceActivityPollerOptions,
  type WorkspaceActivityPort,
  type WorkspaceActivityState,
} from './workspace-activity-poller.ts'

export interface WorkspaceActivityOptions extends WorkspaceActivityPollerOptions {
  port: WorkspaceActivityPort
  /** Whose activity it is. Nothing while nobody is signed in. */
  identity(): string | undefined
  ids(): readonly string[]
}

export interface WorkspaceActivityBinding {
  rows: Readonly<Ref<WorkspaceActivityState['rows']>>
  connection: Readonly<Ref<WorkspaceActivityState['connection']>>
  refresh(): Promise<void>
  invalidate(): void
}

/** What goes on in those workspaces, for as long as the calling scope lives. */
export function useWorkspaceActivity(options: WorkspaceActivityOptions): WorkspaceActivityBinding {
  const { port, identity, ids, ...pollerOptions } = options
  const poller = new WorkspaceActivityPoller(port, pollerOptions)
  const rows = shallowRef(poller.getSnapshot().rows)
  const connection = shallowRef(poller.getSnapshot().connection)
  let refreshedAt: number | null = null

  const freshness = createFreshnessPoller({
    // Without an identity or any workspace there is nothing to ask for.
    enabled: () => identity() !== undefined && ids().length > 0,
    busy: () => poller.getSnapshot().running,
    refresh: () => poller.refresh(),
    staleAfterMs: options.intervalMs ?? ACTIVITY_INTERVAL_MS,
  })
  poller.subscribe(() => {
    const state = poller.getSnapshot()
    rows.value = state.rows
    connection.value = state.connection
    // The poller may also notify when nothing new was read. Only a time that differs from the last
    // one counts as a refresh.
    if (state.refreshedAt !== null && state.refreshedAt !== refreshedAt) freshness.markFresh()
    refreshedAt = state.refreshedAt
  })
  // Compared as text, without duplicates and sorted: ['b', 'a', 'b'] and ['a', 'b'] are the same
  // scope, so a reordered list doesn't start over.
  watch(
    () => JSON.stringify([identity(), [...new Set(ids())].sort()]),
    () => {
      freshness.reset()
      poller.setScope(identity(), ids())
    },
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(() => poller.dispose())

  return { rows, connection, refresh: () => poller.refresh(), invalidate: () => poller.invalidate() }
}
