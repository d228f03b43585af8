/*
 * Pins down what callers of the collaboration service get for good, bad and missing answers, with
 * `fetch` mocked so that nothing leaves the test. The client tests wrap one canned answer in a
 * client and compare its result, or the `status` and `outcomeUnknown` of its rejection. The mock
 * also counts requests, which shows whether a refusal came before or after sending. The last test
 * drives `repeatedWhenRenewed` without a client, changing token and login while a request is under
 * way.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { HostedExecutionPolicySchema } from '@quillstead/agent-protocol/hosted_execution'
import { digest, id, SAMPLE_SCOPE } from '@quillstead/project-codec/records.fixture'
import { expect, test, vi } from 'vitest'
import { CollaborationServiceClient, type MemberChange } from './collaboration-service-client.ts'
import { repeatedWhenRenewed } from './page-collaboration-service.ts'

/**
 * Has to be the project that `SAMPLE_SCOPE` names, or even the whole execution policy below would
 * be refused.
 */
const project = id(1).value
const member = id(2).value
const controlOrigin = 'https://desk.test'
const removal: MemberChange = {
  expected_revision: 1,
  role: 'viewer',
  can_read: false,
  can_edit_files: false,
  can_start_run: false,
  revoke: true,
}

/**
 * The login is passed as an object because `currentLogin` reads it anew on each call, so a test
 * can change it during a request.
 */
function clientOf(
  answer: () => Response | Promise<Response>,
  login: { current: string | null } = { current: 'login' },
) {
  const send = vi.fn<typeof fetch>(async () => answer())
  const options = { controlOrigin, token: () => 'token', currentLogin: () => login.current, fetch: send }
  return { send, client: new CollaborationServiceClient(options) }
}

/**
 * Gives a factory rather than a response, because the body of a `Response` can be read only once.
 */
const json =
  (data: unknown, status = 200) =>
  () =>
    Response.json({ data }, { status })
const read = (client: CollaborationServiceClient) => client.environment()
const write = (client: CollaborationServiceClient) => client.changeMember(project, member, removal)
/**
 * The secret has to pass `isInvitationSecret`: otherwise the method throws a plain error before
 * sending, and there is no status to compare.
 */
const preview = (client: CollaborationServiceClient) => client.previewInvitation(member, 'a'.repeat(43))

test.each([
  'https://desk.test/',
  'https://desk.test/api',
  'https://ada@desk.test',
  'http://desk.test',
  'https://DESK.test',
])('%s is no service', (address) => {
  expect(() => new CollaborationServiceClient({ controlOrigin: address, token: () => '' })).toThrow('协作服务地址无效')
})

// A write that meets a 503 may have happened, so its outcome is unknown; a 409 settles that it
// didn't. A preview sends a body but goes through the read path, so it leaves nothing open. Status
// 0 stands for an answer that couldn't be used at all, while one that was read but is about
// something else keeps its 200.
test.each<[string, (client: CollaborationServiceClient) => Promise<unknown>, () => Response, object]>([
  [
    'a refused read',
    read,
    json(null, 503),
    { status: 503, outcomeUnknown: false, message: '协作操作未完成，请刷新状态' },
  ],
  ['a write in a fault', write, json(null, 503), { status: 503, outcomeUnknown: true }],
  ['a refused write', write, json(null, 409), { status: 409, outcomeUnknown: false }],
  ['a preview in a fault', preview, json(null, 503), { status: 503, outcomeUnknown: false }],
  ['no access', write, json(null, 404), { status: 404, message: '项目不存在或访问权限已失效' }],
  ['an old login', read, json(null, 401), { status: 401, message: '登录已失效' }],
  ['no JSON', read, () => new Response('<html>'), { status: 0, outcomeUnknown: false, message: '协作服务暂不可用' }],
  ['no data', write, () => Response.json({}), { status: 0, outcomeUnknown: true }],
  ['broken letters', write, () => new Response(Uint8Array.of(0x22, 0xff, 0x22)), { status: 0, outcomeUnknown: true }],
  ['a read about nothing', read, json({}), { status: 200, outcomeUnknown: false }],
  ['a write about somebody else', write, json(membership(project, project)), { status: 200, outcomeUnknown: true }],
])('after %s the page knows what is open', async (_, ask, answer, failure) => {
  await expect(ask(clientOf(answer).client)).rejects.toMatchObject(failure)
})

test('nothing is sent without a login, nor for another one', async () => {
  const login: { current: string | null } = { current: null }
  // Only the last write gets this far. Its answer is valid, but the login changes before it
  // arrives.
  const { client, send } = clientOf(() => {
    login.current = 'another'
    return json(membership(project, member))()
  }, login)
  await expect(write(client)).rejects.toMatchObject({ status: 401, message: '请重新登录后连接项目' })
  // The signal is already aborted, yet the 401 wins: the login is looked at first.
  await expect(client.environment(AbortSignal.abort())).rejects.toMatchObject({ status: 401 })
  expect(send).not.toHaveBeenCalled()
  login.current = 'first'
  // Aborted before sending, so even for a write it is certain that nothing was changed.
  await expect(client.changeMember(project, member, removal, AbortSignal.abort())).rejects.toMatchObject({
    status: 0,
    outcomeUnknown: false,
  })
  expect(send).not.toHaveBeenCalled()
  await expect(write(client)).rejects.toMatchObject({
    status: 401,
    outcomeUnknown: true,
    message: '登录状态已改变，请刷新项目',
  })
})

test('requests and answers have their limits', async () => {
  // Pads the answer to an exact size. All of it is ASCII, so the string length equals the bytes.
  const reply = (bytes: number) => {
    const empty = JSON.stringify({ data: { environment: 'a' }, pad: '' }).length
    return () => Response.json({ data: { environment: 'a' }, pad: 'x'.repeat(bytes - empty) })
  }
  expect(await read(clientOf(reply(1_048_576)).client)).toBe('a')
  await expect(read(clientOf(reply(1_048_577)).client)).rejects.toMatchObject({ status: 0 })

  const { client, send } = clientOf(json(null, 409))
  // Pads the request to an exact size in UTF-8, where `é` takes two bytes. The rest takes 152
  // bytes, so 65,537 leaves 65,385: 32,692 times `é` and one `e`. Counted in characters that is
  // only about half the limit, so the refusal shows that bytes are counted.
  const invite = (bytes: number) => {
    const request = { role: 'viewer', can_edit_files: false, can_start_run: false, max_redemptions: 1 } as const
    const target = (email: string) => ({ kind: 'verified_email', email }) as const
    const empty = JSON.stringify({ ...request, target: target(''), expires_in_seconds: 60 }).length
    const email = 'é'.repeat(Math.floor((bytes - empty) / 2)) + 'e'.repeat((bytes - empty) % 2)
    return client.createInvitation(project, { ...request, target: target(email), expires_in_seconds: 60 })
  }
  await expect(invite(65_537)).rejects.toMatchObject({ status: 0, outcomeUnknown: false })
  expect(send).not.toHaveBeenCalled()
  // The 409 comes from the mock, which proves that a request of exactly the limit is sent.
  await expect(invite(65_536)).rejects.toMatchObject({ status: 409 })
})

test('a project is the only one of its answer', async () => {
  const entry = (projectId: string) => ({
    project: { id: projectId, name: 'Novel', status: 'active', canonical_workspace_home_binding: null },
    membership: membership(projectId, member),
  })
  const ask = (items: object[], next_after: string | null = null) =>
    clientOf(json({ items, next_after })).client.project(project)
  expect(await ask([entry(project)])).toMatchObject({ id: project, ref: null, membership: { principalId: member } })
  // Nothing, one too many, the wrong one, and the right one with a further page announced.
  for (const wrong of [
    ask([]),
    ask([entry(project), entry(member)]),
    ask([entry(member)]),
    ask([entry(project)], '1'),
  ]) {
    await expect(wrong).rejects.toMatchObject({ status: 200 })
  }
})

test.each<[string, object, boolean]>([
  ['that is whole', {}, true],
  ['for nobody', { maxActiveAttempts: 0 }, false],
  ['for too many', { maxActiveAttempts: 257 }, false],
  ['without an environment', { environmentSpecDigest: digest(0) }, false],
  ['of another project', { scope: { ...SAMPLE_SCOPE, projectId: id(9) } }, false],
])('an execution policy %s', async (_, changes, isTaken) => {
  const policy = {
    scope: SAMPLE_SCOPE,
    policyRef: 'policy',
    environmentSpecDigest: digest(7),
    maxActiveAttempts: 1,
    allowHomeDevice: true,
  }
  // The changes are spread last, so each row replaces a single field of a policy that is otherwise
  // accepted.
  const bytes = toBinary(HostedExecutionPolicySchema, create(HostedExecutionPolicySchema, { ...policy, ...changes }))
  const policy_proto_base64 = btoa(String.fromCharCode(...bytes))
  const record = { policy_id: member, project_id: project, revision: 1, policy_ref: 'policy', policy_proto_base64 }
  const ask = (sent: object | null) => clientOf(json(sent)).client.executionPolicy(project)
  if (isTaken) expect(await ask(record)).toMatchObject({ environmentDigest: '07'.repeat(32), maxActiveAttempts: 1 })
  else await expect(ask(record)).rejects.toMatchObject({ status: 200 })
  // Base64 from `btoa` has a multiple of four characters; with one more `=`, `atob` can't decode
  // it.
  await expect(ask({ ...record, policy_proto_base64: `${policy_proto_base64}=` })).rejects.toThrow()
  expect(await ask(null)).toBeNull()
})

test('a request is sent once more with a renewed token, but never for somebody else', async () => {
  const auth = { token: 'old', login: 'ada' }
  const send = vi.fn<typeof fetch>(async (_, init) => {
    // Judged by the header of this request, before the token is renewed below. The first request
    // therefore gets 401 and the repeated one 204.
    const isCurrent = new Headers(init?.headers).get('Authorization') === 'Bearer new'
    auth.token = 'new'
    return new Response(null, { status: isCurrent ? 204 : 401 })
  })
  const ask = () =>
    repeatedWhenRenewed(
      send,
      () => auth.token,
      () => auth.login,
    )(controlOrigin, { headers: { Authorization: `Bearer ${auth.token}` } })
  expect((await ask()).status).toBe(204)
  expect(send).toHaveBeenCalledTimes(2)

  auth.token = 'old'
  // The token is renewed here too, but along with the login, so the 401 is handed back as it is.
  send.mockImplementationOnce(async () => {
    Object.assign(auth, { token: 'new', login: 'eve' })
    return new Response(null, { status: 401 })
  })
  expect((await ask()).status).toBe(401)
  // Counts on from the two requests above: just one was added.
  expect(send).toHaveBeenCalledTimes(3)
})

/**
 * Has to stay a function declaration: the table of failures calls it while the module loads, when
 * a `const` down here would not be initialised yet.
 */
function membership(projectId: string, principalId: string) {
  return {
    id: id(3).value,
    project_id: projectId,
    principal_id: principalId,
    role: 'viewer',
    revision: 1,
    can_read: true,
    can_edit_files: false,
    can_start_run: false,
    can_manage_project: false,
    revoked_at: null,
  }
}
