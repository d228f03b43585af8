/*
 * Follows the stored sign of membership through answers, silence, a restart and another user. Each
 * call of `open` stands for a new start, since it shares nothing with the earlier ones but the
 * storage and the two refs.
 */
import { expect, test } from 'vitest'
import { effectScope, ref } from 'vue'
import { useKnownMembership } from './known-membership.ts'

test('only whoever had shared projects misses them while the service is silent', () => {
  const [user, count] = [ref<string | undefined>('ann'), ref<number>()]
  const open = () =>
    effectScope(true).run(() => useKnownMembership({ userId: () => user.value, count: () => count.value }))!
  const isMember = open()
  expect(isMember.value).toBe(false)
  count.value = 2
  expect(isMember.value).toBe(true)

  // After another start, before the first answer.
  count.value = undefined
  expect(open().value).toBe(true)
  // The count is still undefined here, so ann's projects aren't credited to bea.
  user.value = 'bea'
  expect(isMember.value).toBe(false)
  user.value = 'ann'
  count.value = 0
  expect([isMember.value, open().value]).toEqual([false, false])
})
