import { computed, shallowReadonly, shallowRef, type Ref } from 'vue'

export interface HoldRequest {
  /** Who holds. */
  source: string
  reason: string
}

export interface Hold extends HoldRequest {
  id: string
}

/** Something that lasts as long as anybody holds it. */
export interface HoldList {
  /** In the order in which they came. */
  holds: Readonly<Ref<readonly Hold[]>>
  isHeld: Readonly<Ref<boolean>>
  /** Answers how to let go. */
  acquire(request: HoldRequest): () => void
}

export function createHoldList(): HoldList {
  const holds = shallowRef<readonly Hold[]>([])
  let acquired = 0
  return {
    holds: shallowReadonly(holds),
    isHeld: computed(() => holds.value.length > 0),
    acquire({ source, reason }) {
      const hold = { id: `${source}:${++acquired}`, source, reason }
      holds.value = [...holds.value, hold]
      return () => void (holds.value = holds.value.filter((held) => held !== hold))
    },
  }
}
