/*
 * Checks which HTTP request each method of the task hub client sends, by comparing method, address
 * and body with one line of text. That line is also the name of the test. A separate test covers
 * the call that must send nothing.
 */
import { expect, test } from 'vitest'
import { API, installApi, reply, signIn } from '../../shell/http/http.fixture.ts'
import { TaskHubApi } from './task-hub-api.ts'

const api = new TaskHubApi()

// The second row shows both ways of being empty: a blank keyword and a null region leave only the
// limit in the query.
test.each<[string, () => Promise<unknown>]>([
  ['GET /catalog/search', () => api.search()],
  ['GET /catalog/search?limit=24', () => api.search({ keyword: '', region: null, limit: 24 })],
  [
    'GET /catalog/search?keyword=sea+maps&source_id=a&source_id=b',
    () => api.search({ keyword: 'sea maps', source_id: ['a', 'b'] }),
  ],
  ['GET /catalog/items/a%2Fb%3F', () => api.detail('a/b?')],
  ['GET /user-tasks?status=saved', () => api.userTasks('saved')],
  ['GET /user-tasks?status=archived&cursor=c1&limit=30', () => api.userTasks('archived', { cursor: 'c1', limit: 30 })],
  ['GET /user-tasks/relations?catalog_item_id=1&catalog_item_id=2', () => api.userTaskRelations(['1', '2'])],
  ['GET /reports?limit=50', () => api.reports()],
  ['POST /user-tasks/r%2F1:archive {"idempotency_key":"k"}', () => api.mutateUserTask('r/1', 'archive', 'k')],
  [
    'POST /assistant-proposals/p:confirm {"catalog_item_ids":["1"],"idempotency_key":"k"}',
    () => api.confirmAssistantProposal('p', ['1'], 'k'),
  ],
  [
    'POST /catalog/items/1/reports {"report_type":"fraud","description":"No"}',
    () => api.createReport('1', 'fraud', 'No'),
  ],
])('%s', async (request, send) => {
  signIn()
  // One reply serves all rows: it holds both lists, because userTaskRelations and reports read
  // theirs out of the data.
  const seen = installApi(() => reply({ status: 200, data: { relations: [], reports: [] } }))
  await send()
  // A GET has no body, which the filter drops. Only the first " /" is replaced, the one before the
  // path.
  expect(seen.map(({ url, init }) => [init.method, url, init.body].filter(Boolean).join(' '))).toEqual([
    request.replace(' /', ` ${API}/api/v1/task-hub/`),
  ])
})

test('nothing is asked about no tasks', async () => {
  const seen = installApi(() => reply({}))
  expect(await api.userTaskRelations([])).toEqual([])
  expect(seen).toEqual([])
})
