/*
 * Plays the task hub service and checks what the user task store shows after each step. The
 * handler given to the fixture decides the answers, while the recorded requests show what was
 * really sent. The tests cover a task moving between lists, one idempotency key serving a failed
 * attempt and its repeat, and a change of user in the middle of a load.
 */
import { expect, test } from 'vitest'
import type { SeenRequest } from '../../shell/http/http.fixture.ts'
import { aRelation, aUserTask, playTaskHub } from './task-hub-service.fixture.ts'
import { useTaskHubUserTaskStore } from './task-hub-user-tasks.ts'

const keyOf = ({ init }: SeenRequest) => (JSON.parse(String(init.body)) as { idempotency_key: string }).idempotency_key
const page = (...items: unknown[]) => ({ items, has_more: false })

test('each change shows at once wherever the task is listed', async () => {
  const { requests } = playTaskHub((request) => {
    if (request.includes('status=saved')) return page(aUserTask(aRelation('1')), aUserTask(aRelation('2')))
    if (request.includes('status=archived')) return page()
    return aUserTask(aRelation('1', request.endsWith('archive') ? 'archived' : 'saved'))
  })
  const tasks = useTaskHubUserTaskStore()
  const listed = () =>
    (['saved', 'archived'] as const).map((status) => tasks.pages[status]?.items.map(({ relation }) => relation.id))
  await Promise.all([tasks.load('saved'), tasks.load('archived')])
  expect(listed()).toEqual([['r1', 'r2'], []])

  // Not awaited yet, so that the pending mark can be seen: the store enters the change before it
  // first waits.
  const archiving = tasks.mutate(tasks.relationFor('1')!, 'archive')
  expect([tasks.isPending('archive:r1'), tasks.isPending('archive:r2')]).toEqual([true, false])
  await archiving
  expect(tasks.isPending('archive:r1')).toBe(false)
  expect(listed()).toEqual([['r2'], ['r1']])

  // The task is archived by now, so `save` restores its relation instead of adding it. The changed
  // task goes to the front, hence r1 before r2.
  await tasks.save('1', 'catalog')
  expect(requests.at(-1)).toBe('POST /user-tasks/r1:restore')
  expect(listed()).toEqual([['r1', 'r2'], []])

  // The played answer still says "saved". The store goes by the action, so the task leaves both
  // lists all the same.
  await tasks.mutate(tasks.relationFor('1')!, 'remove')
  expect(listed()).toEqual([['r2'], []])
  expect(tasks.relationFor('1')).toBeUndefined()
})

test('a task is added once, however often that is asked for or has failed', async () => {
  let isDown = true
  const { seen } = playTaskHub(() => (isDown ? 503 : aUserTask(aRelation('1'))))
  const tasks = useTaskHubUserTaskStore()
  await expect(tasks.save('1', 'detail')).rejects.toThrow()
  expect(tasks.isPending('add:1')).toBe(false)
  isDown = false
  // The second call finds the first one under way and shares it. With the failed attempt that
  // makes two requests, not three.
  await Promise.all([tasks.save('1', 'detail'), tasks.save('1', 'detail')])
  expect(seen).toHaveLength(2)
  expect(keyOf(seen[1]!)).toBe(keyOf(seen[0]!))
  expect(tasks.relationFor('1')?.status).toBe('saved')
})

test('the next user sees nothing of the last one, also of what was still under way', async () => {
  const held = Promise.withResolvers<unknown>()
  const { enter } = playTaskHub((request) =>
    request.includes('archived') ? held.promise : page(aUserTask(aRelation('1'))),
  )
  const tasks = useTaskHubUserTaskStore()
  await tasks.load('saved')
  const late = tasks.load('archived')
  enter('bea')
  held.resolve(page(aUserTask(aRelation('2', 'archived'))))
  await expect(late).rejects.toThrow()
  expect([tasks.pages, tasks.loading, tasks.relationFor('1')]).toEqual([{}, false, undefined])
})
