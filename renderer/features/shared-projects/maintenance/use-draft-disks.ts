/*
 * Pages through the drafts of one replica, reads the disk of a chosen draft and discards it once
 * that is confirmed. Requests go through one shared action, and a page turn that succeeds drops
 * the disk and both flags with it. A discard writes its answer back into the disk and into the
 * page on show.
 */
import { ref, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import { useSingleAction } from '../use-single-action.ts'
import type { ReplicaMaintenanceClient } from './replica-maintenance-client.ts'
import type { DraftDiskStatus } from './replica-records.ts'
import { mebibytes } from './size-text.ts'
import { useCursorPages } from './use-cursor-pages.ts'

/** The drafts that tasks have left in one copy of a project, and the disk of one of them. */
export function useDraftDisks(client: ReplicaMaintenanceClient, replicaId: string, isDisabled: () => boolean) {
  const action = useSingleAction('sharedProject.draftDisksUnavailable', isDisabled)
  const pages = useCursorPages((after, signal) => client.drafts(replicaId, after, signal))
  const disk = shallowRef<DraftDiskStatus>()
  const isAsking = ref(false)
  const isConfirmed = ref(false)

  function forget(): void {
    disk.value = undefined
    isAsking.value = false
    isConfirmed.value = false
  }

  function turn(show: (signal: AbortSignal) => Promise<void>): Promise<void> {
    return action.run(async (signal) => {
      await show(signal)
      // Runs after the new page has arrived. If loading fails, the old page keeps its disk and its
      // flags.
      forget()
    })
  }

  return {
    ...action,
    ...pages,
    disk,
    isAsking,
    isConfirmed,
    refresh: () => turn(pages.showFirst),
    next: () => turn(pages.showNext),
    previous: () => turn(pages.showPrevious),

    showDisk: (assignmentId: string) =>
      action.run(async (signal) => {
        forget()
        disk.value = await client.draftStatus(replicaId, assignmentId, signal)
      }),

    askToDiscard(): void {
      // Asking again takes back an earlier confirmation.
      isConfirmed.value = false
      isAsking.value = true
    },

    discard: () =>
      action.run(async (signal) => {
        if (!isConfirmed.value || !isAsking.value || !disk.value) return
        // Taken out before forget() empties the disk.
        const { assignmentId } = disk.value.draft
        // Cleared before the request goes out: if it fails, no disk is left to discard until
        // showDisk has read one and the question has been confirmed anew.
        forget()
        const discarding = client.discardDraft(replicaId, assignmentId, signal)
        const { status, releasedReservedBytes, removedDiskBytes } = await action.orUnconfirmed(
          discarding,
          'sharedProject.draftDisksUnknown',
        )
        disk.value = status
        const shown = pages.page.value!
        const drafts = shown.drafts.map((draft) => (draft.assignmentId === assignmentId ? status.draft : draft))
        // A shallowRef notices only a new object, hence the copy. The cursors stay as they are, so
        // the reader remains on the same page.
        pages.page.value = { ...shown, drafts }
        const sizes = { reserved: mebibytes(releasedReservedBytes), removed: mebibytes(removedDiskBytes) }
        action.notice.value = translate('sharedProject.draftDisksCleaned', sizes)
      }),
  }
}
