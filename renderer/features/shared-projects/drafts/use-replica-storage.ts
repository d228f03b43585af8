import { LocalReplicaCollectionPhase as Phase } from '@quillstead/agent-protocol/local_hosted_replica_storage'
import { computed, ref, shallowRef, watch } from 'vue'
import type { MessageKey } from '../../../shell/text/translate.ts'
import type { LocalReplicaStorage, StorageRecord } from '../hosted/copies/local-replica-storage.ts'
import type { LocalReplica } from '../hosted/ports.ts'
import { useReplicaChoice, useReplicaPolling } from './replica-polling.ts'

export interface ReplicaStoragePort {
  localReplicas(): readonly LocalReplica[]
  readonly localReplicaStorage: Pick<LocalReplicaStorage, 'status' | 'collect'>
}

/** How much the copies of a project take on this device. Asks only while somebody looks. */
export function useReplicaStorage(inputs: { readonly connection: ReplicaStoragePort }) {
  const status = shallowRef<StorageRecord>()
  const message = ref<MessageKey>()
  const isCollecting = ref(false)
  const isShown = ref(false)
  const { replicas, selected, select, offer } = useReplicaChoice(clear)
  const polling = useReplicaPolling(look, () => isCollecting.value)

  watch(
    () => inputs.connection,
    () => {
      offer([])
      clear()
      lookAgain()
    },
  )

  function clear(): void {
    status.value = undefined
    message.value = undefined
  }

  function lookAgain(): void {
    if (isShown.value) polling.start()
    else polling.stop()
  }

  /** Applies what the device says, unless the member looks at something else by then. */
  async function ask(question: 'status' | 'collect', failure: MessageKey): Promise<boolean> {
    const { connection } = inputs
    const consentId = selected.value?.consentId
    if (consentId === undefined) return true
    const isCurrent = () => connection === inputs.connection && consentId === selected.value?.consentId
    try {
      const answer = await connection.localReplicaStorage[question](consentId)
      if (isCurrent()) status.value = answer
      return true
    } catch {
      if (isCurrent()) message.value = failure
      return false
    }
  }

  async function look(): Promise<boolean> {
    try {
      offer(inputs.connection.localReplicas())
    } catch {
      offer([])
      message.value = 'sharedProject.replicaStorageUnavailable'
      return false
    }
    const isKnown = await ask('status', 'sharedProject.replicaStorageUnavailable')
    if (!isKnown) status.value = undefined
    else if (message.value === 'sharedProject.replicaStorageUnavailable') message.value = undefined
    return isKnown
  }

  const canCollect = computed(() => {
    const { collectionPhase, activeUploads } = status.value ?? {}
    return !isCollecting.value && activeUploads === 0 && collectionPhase !== Phase.RUNNING
  })

  return {
    replicas,
    selected,
    status,
    message,
    isCollecting,
    canCollect,
    show(isOpen: boolean): void {
      isShown.value = isOpen
      lookAgain()
    },
    select(consentId: string): void {
      select(consentId)
      lookAgain()
    },
    refresh: lookAgain,
    async collect(): Promise<void> {
      if (!canCollect.value) return
      isCollecting.value = true
      message.value = undefined
      await ask('collect', 'sharedProject.replicaStorageUnknown')
      isCollecting.value = false
    },
  }
}
