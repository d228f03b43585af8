/*
 * Takes a replica away in two stages: external edits are discarded one by one, then the replica
 * itself. The second stage opens only when the last status shows that nothing holds on to the
 * replica any more. Both discards clear that status before they send anything, so it is either
 * replaced by the answer or has to be read again. Each new status passes through showStatus, which
 * also hands the replica to onChange.
 */
import { computed, ref, shallowRef } from 'vue'
import { joinSentences } from '../../../shell/text/join-sentences.ts'
import { translate } from '../../../shell/text/translate.ts'
import { useSingleAction } from '../use-single-action.ts'
import type { ReplicaMaintenanceClient } from './replica-maintenance-client.ts'
import type { LocalReplica, LocalWorkspaceEdit, ReplicaExitStatus } from './replica-records.ts'
import { mebibytes } from './size-text.ts'

const CLEANED = 5

/** Removes a copy of a project: first the edits outside the application, then all the rest. */
export function useReplicaExit(
  client: ReplicaMaintenanceClient,
  replicaId: string,
  isDisabled: () => boolean,
  onChange: (replica: LocalReplica) => void,
) {
  const action = useSingleAction('sharedProject.replicaExitUnavailable', isDisabled)
  const status = shallowRef<ReplicaExitStatus>()
  const edits = shallowRef<readonly LocalWorkspaceEdit[]>()
  const chosen = shallowRef<LocalWorkspaceEdit>()
  /** Nobody knows what has become of the edit: its state has to be read first. */
  const isEditUnknown = ref(false)
  const isEditConfirmed = ref(false)
  const isReplicaConfirmed = ref(false)

  const canDiscard = computed(() => {
    // Without a status all four are undefined, and the strict comparisons below turn that into
    // false. The drafts are a bigint, which is why they are compared with 0n: 0n === 0 would be
    // false.
    const { complete, retainedDrafts, externalEdits, native } = status.value ?? {}
    // Counts of 0, 0 and 1 add up to 1 and block the discard. If native is absent this is
    // undefined, not true, and blocks it as well.
    const isUnused = native && native.draftVolumes + native.baseImagePins + native.baseImageReferences === 0
    return complete === false && retainedDrafts === 0n && externalEdits === 0 && isUnused === true
  })

  function showStatus(next: ReplicaExitStatus): void {
    status.value = next
    // A confirmation holds only for the status it was given on.
    isReplicaConfirmed.value = false
    onChange(next.storage.replica)
  }

  function choose(edit: LocalWorkspaceEdit | undefined): void {
    chosen.value = edit
    isEditUnknown.value = false
    isEditConfirmed.value = false
  }

  function dropFromList({ editId }: LocalWorkspaceEdit): void {
    edits.value = edits.value?.filter((other) => other.editId?.value !== editId?.value)
  }

  return {
    ...action,
    status,
    edits,
    chosen,
    isEditUnknown,
    isEditConfirmed,
    isReplicaConfirmed,
    canDiscard,
    isEditCleaned: computed(() => chosen.value?.phase === CLEANED),
    choose,

    showExitStatus: () =>
      action.run(async (signal) => {
        // Emptied first, so canDiscard is false during the read and stays so if it fails.
        status.value = undefined
        showStatus(await client.discardStatus(replicaId, signal))
      }),

    listEdits: () =>
      action.run(async (signal) => {
        edits.value = await client.externalEdits(replicaId, signal)
        choose(undefined)
      }),

    showEdit: () =>
      action.run(async (signal) => {
        if (!chosen.value) return
        const edit = await client.externalEditStatus(replicaId, chosen.value.editId!.value, signal)
        choose(edit)
        // A cleaned edit leaves the list but remains chosen, which lets isEditCleaned report it.
        if (edit.phase === CLEANED) dropFromList(edit)
      }),

    discardEdit: () =>
      action.run(async (signal) => {
        const edit = chosen.value
        if (!edit || !isEditConfirmed.value || isEditUnknown.value || edit.phase === CLEANED) return
        isEditConfirmed.value = false
        // The status counted this edit, so it no longer holds.
        status.value = undefined
        // Set before the request. If that rejects, choose() isn't reached and the flag stays,
        // which blocks another discard until the edit is read or chosen again.
        isEditUnknown.value = true
        const discarding = client.discardExternalEdit(replicaId, edit.editId!.value, signal)
        choose(await action.orUnconfirmed(discarding, 'sharedProject.replicaExitEditCleanUnknown'))
        dropFromList(edit)
        action.notice.value = translate('sharedProject.replicaExitEditCleaned')
      }),

    discardReplica: () =>
      action.run(async (signal) => {
        if (!status.value || !canDiscard.value || !isReplicaConfirmed.value) return
        // Names the state that was confirmed, and must be read before the status is emptied.
        const { generation } = status.value.storage.replica
        status.value = undefined
        isReplicaConfirmed.value = false
        const discarding = client.discardReplica(replicaId, generation, signal)
        const discarded = await action.orUnconfirmed(discarding, 'sharedProject.replicaExitUnknown')
        showStatus(discarded.status)
        const sizes = { cache: mebibytes(discarded.removedCasBytes), images: mebibytes(discarded.removedImageBytes) }
        // An incomplete answer leaves more to remove. showStatus has cleared the confirmation, so
        // the next round needs a new one.
        const rest = discarded.status.complete ? 'sharedProject.replicaExitComplete' : 'sharedProject.replicaExitMore'
        action.notice.value = joinSentences(translate('sharedProject.replicaExitRemoved', sizes), translate(rest))
      }),
  }
}
