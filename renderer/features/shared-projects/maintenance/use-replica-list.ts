/*
 * Lists replicas page by page, measures one and collects what it no longer needs. The client is
 * connected by the first page turn and then shared by the later requests until the scope ends.
 * While a panel below reports that it is busy, the list's own action counts as disabled. A panel
 * that learns of a newer replica puts it into the page through replace().
 */
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import { useSingleAction } from '../use-single-action.ts'
import type { ReplicaMaintenanceClient } from './replica-maintenance-client.ts'
import type { LocalReplica, ReplicaStorageUsage } from './replica-records.ts'
import { mebibytes } from './size-text.ts'
import { useCursorPages } from './use-cursor-pages.ts'

export type ConnectMaintenance = (signal: AbortSignal) => Promise<ReplicaMaintenanceClient>

/** The copies of shared projects on this device, the size of one, and one to be removed. */
export function useReplicaList(connect: ConnectMaintenance) {
  /** What the panels below the list are doing. All of them share one client. */
  const isDraftBusy = ref(false)
  const isExitBusy = ref(false)
  const isBelowBusy = computed(() => isDraftBusy.value || isExitBusy.value)
  const action = useSingleAction('sharedProject.maintenanceUnavailable', () => isBelowBusy.value)
  const client = shallowRef<ReplicaMaintenanceClient>()
  // The client is there by now, because pages are loaded only through turn(), which connects
  // first.
  const pages = useCursorPages((after, signal) => client.value!.list(after, signal))
  const usage = shallowRef<ReplicaStorageUsage>()
  const chosenId = ref<string>()
  // There is nothing to close if no page was ever asked for.
  onScopeDispose(() => client.value?.close())

  function turn(show: (signal: AbortSignal) => Promise<void>): Promise<void> {
    return action.run(async (signal) => {
      // Connects once. A failed attempt leaves the client undefined, so the next turn tries again.
      client.value ??= await connect(signal)
      await show(signal)
      // Reached only after the page has loaded: a failed turn keeps the usage and the choice.
      usage.value = undefined
      chosenId.value = undefined
    })
  }

  return {
    ...action,
    ...pages,
    isDraftBusy,
    isExitBusy,
    isDisabled: computed(() => action.isBusy.value || isBelowBusy.value),
    client,
    usage,
    chosenId,
    refresh: () => turn(pages.showFirst),
    next: () => turn(pages.showNext),
    previous: () => turn(pages.showPrevious),

    showUsage: (replicaId: string) =>
      action.run(async (signal) => {
        usage.value = await client.value!.status(replicaId, signal)
      }),

    collect: () =>
      action.run(async (signal) => {
        // Needs a usage that showUsage has read, and takes the id before the next line empties it.
        const { replicaId } = usage.value!.replica
        usage.value = undefined
        const collecting = client.value!.collect(replicaId, signal)
        const collected = await action.orUnconfirmed(collecting, 'sharedProject.maintenanceCollectUnknown')
        usage.value = collected.status
        const { removedBytes, removedObjects: objects, removedTrees: trees, more } = collected
        const sizes = { size: mebibytes(removedBytes), objects, trees }
        const rest = more ? ` ${translate('sharedProject.maintenanceMore')}` : ''
        action.notice.value = translate('sharedProject.maintenanceCollected', sizes) + rest
      }),

    replace(replica: LocalReplica): void {
      const { page } = pages
      if (!page.value) return
      // Keeps order and length. A replica that isn't on this page changes nothing visible.
      const replicas = page.value.replicas.map((other) => (other.replicaId === replica.replicaId ? replica : other))
      page.value = { ...page.value, replicas }
    },
  }
}
