/*
 * Plays out orders of acquiring, giving up, releasing and closing against a connect function that
 * the tests settle by hand. An attempt joins `opened` when the pool calls connect, so `opened[0]`
 * is the first, and the test decides when it arrives or fails. The texts of the errors show which
 * path ended a lease.
 */
import { expect, test, vi } from 'vitest'
import { ProjectConnectionPool } from './project-connection-pool.ts'

const project = (projectId = 'a') => ({ kind: 'hosted', projectId, canonicalHomeBinding: '' }) as const

function createPool(capacity?: number) {
  const opened: { close: ReturnType<typeof vi.fn>; arrive(): void; fail(error: Error): void }[] = []
  const connect = vi.fn(() => {
    const { promise, resolve, reject } = Promise.withResolvers<{ close(reason: unknown): void }>()
    const close = vi.fn()
    opened.push({ close, arrive: () => resolve({ close }), fail: reject })
    return promise
  })
  return { pool: new ProjectConnectionPool(connect, capacity), connect, opened }
}

test('all share one connection, which the last one closes', async () => {
  const { pool, connect, opened } = createPool()
  const leases = Promise.all([pool.acquire(project()), pool.acquire(project())])
  // The pool calls connect in a later turn. Until then, `opened` is empty and there is nothing to
  // let arrive.
  await vi.waitFor(() => expect(connect).toHaveBeenCalled())
  opened[0]!.arrive()
  const [first, second] = await leases
  expect(first.port).toBe(second.port)
  first.release()
  // Two leases make two references. A repeated release must leave one, or the connection would
  // close under the second holder.
  first.release()
  expect(opened[0]!.close).not.toHaveBeenCalled()
  second.release()
  expect(opened[0]!.close).toHaveBeenCalledExactlyOnceWith(new Error('项目已关闭'))

  const next = pool.acquire(project())
  await vi.waitFor(() => expect(connect).toHaveBeenCalledTimes(2))
  opened[1]!.fail(new Error('offline'))
  await expect(next).rejects.toThrow('offline')
})

test('who gives up leaves the others waiting, and a connection that nobody wants is closed when it comes', async () => {
  const { pool, connect, opened } = createPool()
  const [impatient, patient] = [new AbortController(), new AbortController()]
  const first = pool.acquire(project(), impatient.signal)
  const second = pool.acquire(project(), patient.signal)
  await vi.waitFor(() => expect(connect).toHaveBeenCalled())
  // A bare abort carries the browser's own AbortError, which the pool swaps for its message. The
  // reason given below comes through as it is.
  impatient.abort()
  await expect(first).rejects.toThrow('已取消打开项目')
  patient.abort(new Error('left'))
  await expect(second).rejects.toThrow('left')
  opened[0]!.arrive()
  await vi.waitFor(() => expect(opened[0]!.close).toHaveBeenCalledWith(new Error('项目连接已关闭')))

  await expect(pool.acquire(project(), patient.signal)).rejects.toThrow('left')
  expect(connect).toHaveBeenCalledOnce()
})

test('an entry that was invalidated is nobody’s any more', async () => {
  const { pool, connect, opened } = createPool(1)
  const lost = pool.acquire(project())
  await vi.waitFor(() => expect(connect).toHaveBeenCalled())
  // An entry takes up its place while it is still opening.
  await expect(pool.acquire(project('b'))).rejects.toThrow('同时打开的项目过多')
  pool.invalidate(project())
  await expect(lost).rejects.toThrow('项目连接已失效')

  const next = pool.acquire(project())
  await vi.waitFor(() => expect(connect).toHaveBeenCalledTimes(2))
  // The old attempt arrives when a new entry already has its key. It must close its own connection
  // and leave the new entry alone.
  opened[0]!.arrive()
  opened[1]!.arrive()
  const lease = await next
  expect(opened[0]!.close).toHaveBeenCalled()
  pool.close()
  expect(opened[1]!.close).toHaveBeenCalledExactlyOnceWith(new Error('登录会话已结束'))
  lease.release()
  await expect(pool.acquire(project())).rejects.toThrow('登录会话已结束')
})

test.each([0, 65, 1.5])('there is no pool for %d connections', (capacity) => {
  expect(() => createPool(capacity)).toThrow('项目连接数量无效')
})
