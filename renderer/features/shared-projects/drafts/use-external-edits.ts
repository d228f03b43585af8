/*
 * Follows the edit folders of the selected replica by polling the device, and passes the member's
 * orders on to it. `look` fills `sessions`, while orders go through `run`, which lets one through
 * at a time and then starts polling again, so the list comes from the device and not from what an
 * order was meant to do. A change of connection empties everything and begins anew.
 */
import { LocalWorkspaceEditPhase as Phase } from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import type { WorkspaceSnapshot } from '@quillstead/agent-protocol/hosted_project'
import type { LocalWorkspaceEdit } from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { MessageKey } from '../../../shell/text/translate.ts'
import type { LocalWorkspaceEdits } from '../hosted/copies/local-workspace-edits.ts'
import type { LocalReplica } from '../hosted/ports.ts'
import { useReplicaChoice, useReplicaPolling } from './replica-polling.ts'

export interface ExternalEditPort {
  localReplicas(): readonly LocalReplica[]
  readonly localWorkspaceEdits: Pick<LocalWorkspaceEdits, 'list' | 'open' | 'capture' | 'discard' | 'reveal'>
}

export interface ExternalEditInputs {
  readonly connection: ExternalEditPort
  /** Of the member's draft. */
  readonly baseline?: WorkspaceSnapshot
  /** While they have something unpublished. */
  readonly blocked: boolean
}

/** Folders in which the member edits a version with other programs, as the device tells of them. */
export function useExternalEdits(inputs: ExternalEditInputs) {
  const sessions = shallowRef<readonly LocalWorkspaceEdit[]>([])
  const isBusy = ref(false)
  const message = ref<MessageKey>()
  /** Folders whose edits are saved, and those that may go. */
  const saved = ref(new Set<string>())
  const closed = ref(new Set<string>())
  const { replicas, selected, select, offer } = useReplicaChoice(clear)
  const polling = useReplicaPolling(look, () => isBusy.value)
  // Answers can arrive after the scope has ended. They must neither fill the list nor start the
  // polling again.
  let isDisposed = false
  onScopeDispose(() => (isDisposed = true))

  watch(() => inputs.connection, begin, { immediate: true })

  function clear(): void {
    sessions.value = []
    saved.value.clear()
    closed.value.clear()
  }

  function begin(): void {
    clear()
    message.value = undefined
    polling.start()
  }

  async function look(): Promise<boolean> {
    const { connection } = inputs
    try {
      offer(connection.localReplicas())
      const consentId = selected.value?.consentId
      const listed = consentId === undefined ? [] : await connection.localWorkspaceEdits.list(consentId)
      // The member may have chosen another replica, or the connection may have changed, while the
      // list was on its way. A late answer would show folders that belong elsewhere.
      const isCurrent = connection === inputs.connection && consentId === selected.value?.consentId
      if (isCurrent && !isDisposed) sessions.value = listed
      // Takes back just the message that `look` sets itself, so that a failed order stays on the
      // screen while polling goes on.
      if (message.value === 'sharedProject.externalUnavailable') message.value = undefined
      return true
    } catch {
      if (connection === inputs.connection) message.value = 'sharedProject.externalUnavailable'
      return false
    }
  }

  /** Whatever comes of it, the device is asked how things are. Nothing is sent twice. */
  async function run(operate: (edits: ExternalEditPort['localWorkspaceEdits'], consentId: string) => Promise<unknown>) {
    const consentId = selected.value?.consentId
    // An order given while another is running is dropped, not queued.
    if (isBusy.value || consentId === undefined) return
    isBusy.value = true
    message.value = undefined
    try {
      await operate(inputs.connection.localWorkspaceEdits, consentId)
    } catch {
      // A failure doesn't tell whether the device has carried out the order, so the message claims
      // neither.
      message.value = 'sharedProject.externalOperationUnknown'
    } finally {
      isBusy.value = false
    }
    // Comes after `isBusy` is false again, since the polling asks for it.
    if (!isDisposed) polling.start()
  }

  const canCreate = computed(() => {
    const { baseline } = inputs
    const { phase, availableRevision } = selected.value ?? {}
    // Both revisions have to be the same: with a replica at 7 and a draft based on 8, no folder
    // can be made.
    return !isBusy.value && phase === 'current' && !!baseline && availableRevision === baseline.headRevision
  })

  return {
    replicas,
    selected,
    sessions,
    isBusy,
    message,
    saved,
    closed,
    canCreate,
    select(consentId: string): void {
      select(consentId)
      polling.start()
    },
    refresh: () => polling.start(),
    // To be called while `canCreate` holds, which makes sure that there is a baseline.
    create: () => run((edits, consentId) => edits.open(consentId, inputs.baseline!, crypto.randomUUID())),
    reveal: (editId: string) => run((edits, consentId) => edits.reveal(consentId, editId)),
    capture(editId: string) {
      // `delete` tells whether the mark was there and takes it away at once, so one mark is good
      // for one capture.
      if (!saved.value.delete(editId)) return
      return run((edits, consentId) => edits.capture(consentId, editId, crypto.randomUUID()))
    },
    discard({ editId, phase }: LocalWorkspaceEdit) {
      // The mark goes before `blocked` is looked at, so after a refusal it has to be set again. A
      // folder that is already being discarded needs none.
      const mayGo = closed.value.delete(editId!.value) || phase === Phase.DISCARDING
      if (!mayGo || inputs.blocked) return
      return run((edits, consentId) => edits.discard(consentId, editId!.value))
    },
  }
}
