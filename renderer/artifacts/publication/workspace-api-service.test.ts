/*
 * Checks which HTTP requests the calls of the workspace service turn into: the method, the path,
 * the query and the body. The api fixture stands in for the network and returns a list that fills
 * with the requests made, so it has to be installed before a call goes out. Replies are an empty
 * object, and what comes back is not compared.
 */
import { expect, test } from 'vitest'
import { API, installApi } from '../../shell/http/http.fixture.ts'
import { WorkspaceApiService } from './workspace-api-service.ts'

type Ask = (service: WorkspaceApiService) => Promise<unknown>

// A row without a body expects the request to have none. An undefined member such as page leaves
// no trace in the query, and a list repeats its key, as in ids=a&ids=b.
test.each<[Ask, request: string, body?: object]>([
  [(service) => service.listLegacyMaterials('a/b'), 'GET /a%2Fb/legacy-materials?'],
  [(service) => service.downloadLegacyMaterial('a', 'b/c'), 'GET /a/legacy-materials/b%2Fc/download'],
  [(service) => service.prepareDefault(), 'POST /default:prepare', { retry_failed: false }],
  [(service) => service.getProjectDirectory({ workspaceId: 'a' }), 'GET /project-directory?workspace_id=a'],
  [(service) => service.getWorkspaces(), 'GET '],
  [(service) => service.getWorkspaces({ ids: ['a', 'b'], page: undefined }), 'GET ?ids=a&ids=b'],
  [(service) => service.updateWorkspace('a', { name: 'b' }), 'PUT /a', { name: 'b' }],
  [(service) => service.getDocumentTaskDetail('a', 'b'), 'GET /a/documents/tasks?batch_id=b'],
  [(service) => service.getFileTaskStatus('a', 'b'), 'GET /a/documents/tasks/b'],
  [(service) => service.getSchemes('a'), 'GET /a/documents/schemes'],
  [(service) => service.getSchemes('a', true), 'GET /a/documents/schemes?force_regenerate=true'],
  [(service) => service.attachFile('a', 'b'), 'POST /a/documents/attachments', { file_attachment_id: 'b' }],
  [(service) => service.addAgent('a', 'b'), 'POST /a/agents', { agent_id: 'b', is_default: false }],
  [(service) => service.addConversation('a', 'b'), 'POST /a/conversations/b/add'],
  [
    (service) => service.getConversationArtifacts('a', 'b', { type: 'note', page_size: 5 }),
    'GET /a/conversations/b/artifacts?artifact_type=note&page_size=5',
  ],
  [(service) => service.getArtifactDetail('a', 'b', 'note'), 'GET /a/artifacts/b?artifact_type=note'],
])('%s asks for %s', async (ask, request, body) => {
  const seen = installApi(() => new Response('{}'))
  await ask(new WorkspaceApiService())
  // If nothing was sent, taking the first entry apart throws, and the test fails here.
  const [{ url, init }] = seen as [(typeof seen)[number]]
  expect(`${init.method} ${url.replace(`${API}/api/workspaces`, '')}`).toBe(request)
  expect(init.body && JSON.parse(init.body as string)).toEqual(body)
})

test('several files go up in one request', async () => {
  const seen = installApi(() => new Response('{}'))
  await new WorkspaceApiService().batchUploadDocuments('a', [new Blob(['1']), new Blob(['2'])], true)
  const form = seen[0]?.init.body as FormData
  // Both blobs stand under the same field name, and the flag arrives as text, since form fields
  // hold strings or files.
  expect([form.getAll('files').length, form.get('auto_activate')]).toEqual([2, 'true'])
})
