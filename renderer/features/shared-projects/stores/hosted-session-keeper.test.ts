/*
 * Checks the keeper with a login held in a ref and sessions that only know whether they are
 * closed. `made` lists them in order of creation, which shows whether a call shared a session or
 * got a new one.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { keepHostedSession } from './hosted-session-keeper.ts'

function createKeeper() {
  const login = ref<string | undefined>('ann')
  const made: { isClosed: boolean; close(): void }[] = []
  const create = vi.fn(async () => {
    const session = { isClosed: false, close: () => void (session.isClosed = true) }
    made.push(session)
    return session
  })
  const scope = effectScope()
  return { login, made, create, scope, keeper: scope.run(() => keepHostedSession(() => login.value, create))! }
}

test('one login has one session, and another one when that has ended', async () => {
  const { keeper, create, made } = createKeeper()
  // Both calls come before the first session is ready and must share the one being made.
  const [first, second] = await Promise.all([keeper.get(), keeper.get()])
  expect(first).toBe(second)
  made[0]!.close()
  expect(await keeper.get()).toBe(made[1])
  // A session that ended by itself is replaced without a new generation, as the login is the same.
  expect(keeper.generation.value).toBe(0)
  create.mockRejectedValueOnce(new Error('offline'))
  made[1]!.close()
  await expect(keeper.get()).rejects.toThrow('offline')
  // The failed attempt isn't kept. It added nothing to `made`, so the next session has index 2.
  expect(await keeper.get()).toBe(made[2])
})

test('nobody gets the session of another login', async () => {
  const { keeper, login, made, scope } = createKeeper()
  // The expectation is attached before the login changes, so the rejection doesn't go unhandled.
  const late = expect(keeper.get()).rejects.toThrow('登录会话已改变')
  login.value = 'bea'
  const hers = keeper.get()
  await late
  expect(await hers).toBe(made[1])
  // It was finished only after ann had left, and was closed instead of handed out.
  expect(made[0]!.isClosed).toBe(true)
  expect(keeper.generation.value).toBe(1)

  login.value = undefined
  expect(made[1]!.isClosed).toBe(true)
  await expect(keeper.get()).rejects.toThrow('登录会话已结束')
  login.value = 'bea'
  scope.stop()
  // Being signed in doesn't help once the scope has ended.
  await expect(keeper.get()).rejects.toThrow('登录会话已结束')
})
