import { computed, type Ref, ref, watch } from 'vue'

export interface KnownMembershipOptions {
  userId(): string | undefined
  /** How many projects the service has listed. Nothing as long as it has not answered. */
  count(): number | undefined
  storage?: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>
}

/**
 * Whether the user belonged to any project when the service last said so. Until it says so again, nobody else has to
 * hear that it can't be reached.
 */
export function useKnownMembership({ userId, count, storage = localStorage }: KnownMembershipOptions): Ref<boolean> {
  const changes = ref(0)
  const keyOf = (user: string) => `quillstead:shared-projects:${user}`

  watch(
    [userId, count],
    ([user, found]) => {
      if (!user || found === undefined) return
      if (found > 0) storage.setItem(keyOf(user), 'member')
      else storage.removeItem(keyOf(user))
      changes.value++
    },
    { immediate: true, flush: 'sync' },
  )

  return computed(() => {
    const user = userId()
    return changes.value >= 0 && user !== undefined && storage.getItem(keyOf(user)) !== null
  })
}
