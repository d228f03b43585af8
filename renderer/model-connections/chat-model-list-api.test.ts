/*
 * Checks the minute-long cache of model lists against a scripted http service: which calls share
 * an answer, which ask again, and whose answer may be stored. The last test settles requests out
 * of order to show that a replaced or forgotten one still answers its caller but leaves the cache
 * alone.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installApi, reply } from '../shell/http/http.fixture.ts'
import { ChatModelListApi } from './chat-model-list-api.ts'

// Only the date is faked; real timers keep running.
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

const listOf = (...ids: string[]) => ({ status: 200, data: { models: ids.map((id) => ({ id, aliases: ['a'] })) } })

test('a list is asked for once a minute, and nobody can change what the next one gets', async () => {
  const requests = installApi(() => reply(listOf('m')))
  const api = new ChatModelListApi()
  // The second call joins the running request, yet each caller gets a copy, so the push below
  // can't reach the cache.
  const [first] = await Promise.all([api.getModelList(), api.getModelList()])
  first.data?.models?.[0]?.aliases?.slice()
  ;(first.data!.models![0]!.aliases as string[]).push('changed')
  expect(await api.getModelList()).toEqual(listOf('m'))
  await api.getModelList(false)
  expect(requests.map(({ url }) => new URL(url).search)).toEqual(['?enabled_only=true', '?enabled_only=false'])

  // The entry must expire later than now, so at exactly 60,000 ms it is already stale.
  vi.setSystemTime(Date.now() + 60_000)
  await api.getModelList()
  expect(requests).toHaveLength(3)
})

test('a reply without models is handed on, and asked for again', async () => {
  const requests = installApi(() => reply({ status: 503, message: 'closed' }))
  const api = new ChatModelListApi()
  expect(await api.getModelList()).toEqual({ status: 503, message: 'closed' })
  await api.getModelList()
  expect(requests).toHaveLength(2)
})

test('an old request that is answered late changes nothing', async () => {
  const answers = [Promise.withResolvers<Response>(), Promise.withResolvers<Response>()]
  let count = 0
  const requests = installApi(() => answers[count++]!.promise)
  const api = new ChatModelListApi()
  const old = api.getModelList()
  // Forcing skips the running request and takes its place, which makes the first one's answer old.
  const forced = api.getModelList(true, { forceRefresh: true })
  answers[1]!.resolve(reply(listOf('new')))
  await forced
  answers[0]!.resolve(reply(listOf('old')))
  expect(await old).toEqual(listOf('old'))
  expect(await api.getModelList()).toEqual(listOf('new'))

  answers.push(Promise.withResolvers(), Promise.withResolvers())
  const before = api.getModelList(true, { forceRefresh: true })
  // Clearing drops the running request too, so answer 2 isn't stored and the next call needs
  // answer 3.
  api.clearModelListCache()
  answers[2]!.resolve(reply(listOf('of another user')))
  await before
  answers[3]!.resolve(reply(listOf('mine')))
  expect(await api.getModelList()).toEqual(listOf('mine'))
  expect(requests).toHaveLength(4)
})
