import { onScopeDispose, shallowRef } from 'vue'
import type { LocalReplica } from '../hosted/ports.ts'

const MIN_WAIT_MS = 2000
const MAX_WAIT_MS = 30_000

export interface ReplicaPolling {
  /** Looks at once, and again and again from then on. */
  start(): void
  stop(): void
}

/** What a device does with copies of projects takes its time. `look` answers whether it has learned anything. */
export function useReplicaPolling(look: () => Promise<boolean>, isBusy: () => boolean): ReplicaPolling {
  let run = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  async function poll(current: number, waitMs: number): Promise<void> {
    const hasLearned = isBusy() || (await look())
    if (current !== run) return
    const nextMs = hasLearned ? MIN_WAIT_MS : Math.min(2 * waitMs, MAX_WAIT_MS)
    timer = setTimeout(() => void poll(current, nextMs), nextMs)
  }

  function stop(): void {
    run += 1
    clearTimeout(timer)
  }

  onScopeDispose(stop)
  return {
    stop,
    start() {
      stop()
      void poll(run, MIN_WAIT_MS)
    },
  }
}

/** Which copy of a project the member looks at. */
export function useReplicaChoice(onChange: () => void) {
  const replicas = shallowRef<readonly LocalReplica[]>([])
  const selected = shallowRef<LocalReplica>()

  function select(replica: LocalReplica | undefined): void {
    const isOther = replica?.consentId !== selected.value?.consentId
    selected.value = replica
    if (isOther) onChange()
  }

  return {
    replicas,
    selected,
    select: (consentId: string) => select(replicas.value.find((replica) => replica.consentId === consentId)),
    /** Whoever is still there stays chosen. */
    offer(offered: readonly LocalReplica[]): void {
      replicas.value = offered.filter(({ consentId }) => consentId !== '')
      const chosen = selected.value?.consentId
      select(replicas.value.find(({ consentId }) => consentId === chosen) ?? replicas.value[0])
    },
  }
}
