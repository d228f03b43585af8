/*
 * Drives the task hub through its routes on a freshly started service, one for each test. Tasks
 * are placed in the store directly, and so are the changes that an operator would make, such as
 * pausing a task or answering a report. The service's clock stands at the start of 2030 until a
 * test moves it, which is why exact times can be expected. A second account, Bea, shows what is
 * kept from others.
 */
import { expect, test } from 'vitest'
import { signInByCode, startTestService } from '../service.fixture.ts'
import { offerTask } from './task-hub.fixture.ts'

/**
 * Archive, restore and remove all send this same key, and each still takes effect.
 */
const idempotency_key = 'once'

async function openTaskHub() {
  const service = await startTestService()
  const token = await signInByCode(service)
  return {
    service,
    store: service.store,
    /** Answers the data, or the status of a refusal. */
    async ask<Data = unknown>(route: string, body?: object, by = token) {
      const [method, path] = route.split(' ')
      const answer = await service.ask(`${method} /v1/task-hub${path}`, { token: by, body })
      // A refusal comes back as its bare number, so that a test can write `toBe(404)`. The cast
      // hides this from the type.
      return (answer.status === 200 ? answer.json.data : answer.status) as Data
    },
  }
}

test('without tasks the service says so, and keeps an empty list', async () => {
  const { ask, store } = await openTaskHub()
  expect(await ask('GET /access')).toMatchObject({ entry: { allowed: false, reason_code: 'no_source' } })
  expect(await ask('GET /catalog/search')).toEqual({ items: [], has_more: false, next_cursor: '' })
  expect(await ask('GET /user-tasks?status=saved')).toMatchObject({ items: [] })
  // One task is enough to turn every feature on, without a restart.
  offerTask(store, '1')
  expect(await ask('GET /access')).toMatchObject({
    entry: { allowed: true },
    features: { 'task_hub.detail.full': { allowed: true } },
  })
})

test('tasks are found by every filter, in the order asked for, page by page', async () => {
  const { ask, store } = await openTaskHub()
  offerTask(store, 'a', { title: 'Rust engineer', region: 'Berlin', published_at: '2029-12-01T00:00:00Z' })
  offerTask(store, 'b', { summary: 'Some Rust', region: 'Oslo', source: { id: 'other', name: 'Other' } })
  offerTask(store, 'c', { title: 'Translator', region: 'Oslo', categories: ['Language'] })
  const find = async (query: string) => {
    const { items } = await ask<{ items: { id: string }[] }>(`GET /catalog/search?${query}`)
    return items.map(({ id }) => id).join('')
  }
  // Tasks b and c share the fixture's date of 30 December and come before a, which is from the
  // 1st.
  expect(await find('')).toBe('bca')
  // The keyword ignores case and looks into title and summary: a has it in the title, b in the
  // summary. By date b leads, by relevance the title wins.
  expect(await find('keyword=rust&sort=newest')).toBe('ba')
  expect(await find('keyword=rust&sort=relevance')).toBe('ab')
  expect(await find('region=Oslo&category=Language')).toBe('c')
  // Several sources are alternatives. The unknown one adds nothing and does no harm.
  expect(await find('source_id=other&source_id=none')).toBe('b')
  expect(await find('published_after=2029-12-15T00:00:00Z')).toBe('bc')
  // Of three tasks, two fill the first page, and the cursor says how many to skip. The second page
  // starts at index 2 and holds only a.
  expect(await ask('GET /catalog/search?limit=2')).toMatchObject({ has_more: true, next_cursor: '2' })
  expect(await ask('GET /catalog/search?limit=2&cursor=2')).toMatchObject({ items: [{ id: 'a' }], has_more: false })
  expect(await ask('GET /catalog/search?limit=0')).toBe(400)

  // The other regions can still be chosen.
  expect(await ask('GET /catalog/facets?region=Berlin')).toMatchObject({
    regions: [
      { value: 'Oslo', label: 'Oslo', count: 2 },
      { value: 'Berlin', label: 'Berlin', count: 1 },
    ],
    sources: [{ value: 'board', label: 'The Board', count: 1 }],
  })
})

test('a kept task is archived, restored and removed by its account alone, and outlasts its source', async () => {
  const { service, ask, store } = await openTaskHub()
  offerTask(store, '1')
  const keep = () =>
    ask<{ relation: { id: string } }>('POST /user-tasks', {
      catalog_item_id: '1',
      created_from: 'catalog',
      idempotency_key,
    })
  const kept = await keep()
  expect(kept).toMatchObject({
    task: { title: 'Task 1' },
    relation: { catalog_item_id: '1', status: 'saved', saved_at: '2030-01-01T00:00:00.000Z' },
    availability: { state: 'available' },
  })
  const change = (action: string, by?: string) =>
    ask(`POST /user-tasks/${kept.relation.id}:${action}`, { idempotency_key }, by)
  const bea = await signInByCode(service, 'bea@example.com')
  expect(await change('archive', bea)).toBe(404)
  // The answer isn't looked at. That Bea removed nothing shows in the next line, where the owner
  // can still archive the task.
  await change('remove', bea)
  expect(await change('archive')).toMatchObject({ relation: { status: 'archived' } })
  expect(await ask('GET /user-tasks?status=saved')).toMatchObject({ items: [] })
  expect(await change('restore')).toMatchObject({ relation: { status: 'saved' } })

  // A paused task leaves the catalog for everybody, but stays in the list of those who kept it.
  store.run('UPDATE tasks SET is_paused = 1')
  expect(await ask('GET /catalog/items/1')).toBe(404)
  expect(await ask('GET /user-tasks?status=saved')).toMatchObject({ items: [{ availability: { state: 'blocked' } }] })
  store.run('DELETE FROM tasks')
  const [gone] = (await ask<{ items: object[] }>('GET /user-tasks?status=saved')).items
  expect(gone).toMatchObject({ availability: { state: 'unavailable' } })
  // The relation outlives the deleted row, but there is no title or text left to show.
  expect(gone).not.toHaveProperty('task')

  // Removing twice gives the same answer, so a repeated request does no harm. Archiving needs a
  // relation that still exists.
  expect(await change('remove')).toEqual({})
  expect(await change('remove')).toEqual({})
  expect(await change('archive')).toBe(404)
  expect(await ask('GET /user-tasks/relations?catalog_item_id=1')).toEqual({ relations: [] })
})

test('a decision opens one source of one account within a minute', async () => {
  const { service, ask, store } = await openTaskHub()
  // The name localhost leads to this machine itself, by IPv4 or IPv6, hence the two addresses
  // accepted below.
  offerTask(store, '1', { url: 'https://localhost/jobs' })
  const bea = await signInByCode(service, 'bea@example.com')
  const decide = async () =>
    (
      await ask<{ decision_token: string }>('POST /catalog/items/1:open-source', {
        entry_point: 'detail',
        idempotency_key,
      })
    ).decision_token
  const step = (name: string, decision_token: string, by?: string) =>
    ask(`POST /external-links:${name}`, { decision_token }, by)

  const token = await decide()
  expect(token.length).toBeGreaterThanOrEqual(80)
  // Neither Bea's attempt nor an early acknowledgement may use the token up, since its owner
  // resolves it right afterwards.
  expect(await step('resolve', token, bea)).toBe(404)
  expect(await step('ack', token)).toBe(404)
  expect(await step('resolve', token)).toMatchObject({
    url: 'https://localhost/jobs',
    canonical_host: 'localhost',
    expires_at: '2030-01-01T00:01:00.000Z',
    resolved_ips: expect.arrayContaining([expect.stringMatching(/^(127\.0\.0\.1|::1)$/)]),
  })
  // Each step works once: a second resolve is refused, and so is a second acknowledgement.
  expect(await step('resolve', token)).toBe(404)
  expect(await step('ack', token)).toEqual({})
  expect(await step('ack', token)).toBe(404)

  const late = await decide()
  // Exactly 60 seconds is already too late: the token is valid only before the moment in
  // `expires_at`.
  service.clock.now += 60_000
  expect(await step('resolve', late)).toBe(404)
})

test('a report reaches whoever runs the service, and its sender alone sees how it stands', async () => {
  const { service, ask, store } = await openTaskHub()
  offerTask(store, '1')
  const report = { report_type: 'fraud', description: 'They ask for money' }
  expect(await ask('POST /catalog/items/1/reports', report)).toEqual({ catalog_item_id: '1', status: 'open' })
  // Stands in for the operator's decision. Without a WHERE it touches every report, and here there
  // is just one.
  store.run("UPDATE task_reports SET status = 'actioned', public_message = 'Thank you'")
  const answer = { catalog_item_id: '1', status: 'actioned', public_message: 'Thank you' }
  expect(await ask('GET /reports?limit=50')).toEqual({ reports: [answer] })
  expect(await ask('GET /reports', undefined, await signInByCode(service, 'bea@example.com'))).toEqual({ reports: [] })
})
