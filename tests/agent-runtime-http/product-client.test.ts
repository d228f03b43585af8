import { encodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/page'
import { afterEach, expect, test, vi } from 'vitest'
import { checkedSnapshot, windowReply } from '@quillstead/agent-runtime-product-client/projection.fixture'
import {
  aService,
  CONVERSATION,
  eventStream,
  recordEvent,
  TENANT,
} from '../../renderer/agent-runtime/http/cloud-service.fixture.ts'

afterEach(() => void vi.useRealTimers())

const cursorOf = (sequence: string) =>
  encodeAgentLedgerCursor({ conversation_id: CONVERSATION, home_epoch: '4', after_conversation_seq: sequence })

const windowResponse = () => new Response(new Uint8Array(windowReply(checkedSnapshot())))
const read = ({ client }: ReturnType<typeof aService>) => client.getConversationProjectionWindow(CONVERSATION, {})

test('reads that come together share a ticket, and use it until it is about to end', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const cloud = aService(windowResponse)
  const [first] = await Promise.all([read(cloud), read(cloud)])
  expect(first.projection.conversation_id).toBe(CONVERSATION)
  expect(cloud.seen[0]).toMatchObject({ asked: `GET /conversations/${CONVERSATION}/projection-window?limit=40` })
  vi.setSystemTime(Date.now() + 29_000)
  await read(cloud)
  expect(cloud.service.tickets).toBe(1)
  vi.setSystemTime(Date.now() + 1000)
  await read(cloud)
  expect(cloud.service.tickets).toBe(2)
})

test('two reads that meet an expired ticket both succeed with one new one', async () => {
  const cloud = aService(windowResponse)
  await read(cloud)
  cloud.service.refusesTicket = 1
  await Promise.all([read(cloud), read(cloud)])
  expect(cloud.service.tickets).toBe(2)
})

test('a ticket that is refused twice is the end of the read', async () => {
  const refusal = { message: 'Not you', detail: {} }
  const cloud = aService(() => new Response(JSON.stringify(refusal), { status: 401 }))
  await expect(read(cloud)).rejects.toMatchObject({ name: 'AgentRuntimeHttpError', status: 401, message: 'Not you' })
  expect(cloud.seen).toHaveLength(2)
})

test('no ticket leads to another tenant, or to an older state than a recovery has asked for', async () => {
  const cloud = aService(windowResponse)
  await read(cloud)
  const authority = { tenantId: TENANT, conversationId: CONVERSATION, homeEpoch: '4' }
  const early = cloud.client.prepareCursorRecoveryTransport(authority)
  const late = cloud.client.prepareCursorRecoveryTransport(authority)
  await expect(early).rejects.toThrow('superseded by a newer recovery generation')
  await late
  await expect(cloud.client.prepareCursorRecoveryTransport({ ...authority, homeEpoch: '3' })).rejects.toThrow(
    'disagrees with cursor recovery authority',
  )
  cloud.service.ticket = { tenant_id: CONVERSATION }
  await expect(cloud.client.prepareCursorRecoveryTransport(authority)).rejects.toThrow('crossed tenant ownership')
})

test('a conversation that is gone says so', async () => {
  const cloud = aService(windowResponse)
  cloud.service.ticketFailure = { status: 404, data: { message: 'Nothing here' } }
  await expect(read(cloud)).rejects.toMatchObject({
    name: 'AgentRuntimeConversationUnavailableError',
    conversationId: CONVERSATION,
    body: { message: 'Nothing here' },
  })
})

test('refuses what belongs to another epoch than its ticket', async () => {
  const cloud = aService(windowResponse)
  cloud.service.ticket = { home_epoch: '5' }
  await expect(read(cloud)).rejects.toMatchObject({ name: 'AgentRuntimeDataAuthorityError' })
})

const END = {
  schema_version: 'quillstead.sse-stream-end.v1',
  reason: 'ticket_expired',
  retryable: true,
  stream_id: CONVERSATION,
}

test('follows the records of a conversation until its ticket ends, and gets another for the next stream', async () => {
  const cloud = aService(() =>
    eventStream([
      ['record', recordEvent(7n), cursorOf('7')],
      ['ping', 'nothing'],
      ['stream_end', JSON.stringify(END)],
    ]),
  )
  const onConnected = vi.fn<() => void>()
  const records = cloud.client.subscribeRecords(CONVERSATION, cursorOf('6'), cloud.signal, { onConnected })
  const iterator = records[Symbol.asyncIterator]()
  expect(cloud.seen).toEqual([])
  expect((await iterator.next()).value).toMatchObject({ conversation_seq: '7', cursor: cursorOf('7') })
  expect(onConnected).toHaveBeenCalledOnce()
  expect(cloud.seen[0]!.headers.get('Last-Event-ID')).toBe(cursorOf('6'))
  await expect(iterator.next()).rejects.toMatchObject({ code: 'sse_stream_ticket_expired' })
  expect(cloud.seen[0]!.signal!.aborted).toBe(true)
  await cloud.client.prepareConversationReadAccess(CONVERSATION)
  expect(cloud.service.tickets).toBe(2)
})

const recovery = {
  schema_version: 'quillstead.product.agent.v1',
  code: 'cursor_compacted',
  category: 'conflict',
  message: 'Too old',
  retryable: true,
  correlation_id: 'c',
}

test.each<[string, () => Response, object]>([
  [
    'whose id is not its place',
    () => eventStream([['record', recordEvent(7n), cursorOf('8')]]),
    { message: 'Agent Runtime SSE id does not match its Ledger cursor' },
  ],
  [
    'of another tenant',
    () => eventStream([['record', recordEvent(7n, { tenantId: { value: CONVERSATION } }), cursorOf('7')]]),
    { message: 'Agent Runtime Ledger Record disagrees with its data ticket authority' },
  ],
  ['from no stream', () => Response.json({}), { message: expect.stringContaining('not an SSE response') }],
  [
    'from too early a place',
    () => Response.json(recovery, { status: 410 }),
    { name: 'AgentRuntimeStreamError', details: recovery },
  ],
  [
    'from a service in trouble',
    () => Response.json({}, { status: 503 }),
    { name: 'AgentRuntimeHttpError', message: 'Agent Runtime SSE 请求失败: 503' },
  ],
])('takes no record %s', async (_, answer, error) => {
  const { client, signal } = aService(answer)
  await expect(Array.fromAsync(client.subscribeRecords(CONVERSATION, cursorOf('6'), signal))).rejects.toMatchObject(
    error,
  )
})

test('a catalog that keeps failing is logged once, until it brings something again', async () => {
  const change = { schema_version: 'tavel.product.agent.v1', kind: 'resync_required', latest_position: '7' }
  let stream = ''
  const cloud = aService(() => eventStream([['catalog_v2_change', stream]]))
  const follow = () => Array.fromAsync(cloud.client.subscribeConversationCatalogV2('archived', cloud.signal))
  stream = JSON.stringify(change)
  expect(await follow()).toEqual([{ ...change, schema_version: 'quillstead.product.agent.v1' }])
  expect(cloud.seen[0]!.asked).toBe('GET /v1/chat/conversation-catalog:subscribe?lifecycle=archived')
  expect(cloud.warnings).toEqual(['Agent Runtime SSE stream ended without a terminal event'])

  for (const part of [{ conversation_id: CONVERSATION }, { kind: 'remove' }, { latest_position: '07' }]) {
    stream = JSON.stringify({ ...change, ...part })
    await expect(follow()).rejects.toThrow('Catalog V2 SSE payload violated the Product contract')
  }
})

test('asks by the addresses of the service', async () => {
  const { client, sent } = aService(windowResponse)
  const request = { schema_version: 'quillstead.product.agent.v1', reason: 'x' } as never
  await client.listConversations()
  await client.listArtifacts('a/b', { searchQuery: ' ', kinds: ['note', 'image'] })
  await client.resumeFileEdit('c', 's')
  await client.retryRun('c', 'r', request, 'key')
  await client.resumeRun('r', request, 'key')
  expect(sent).toEqual([
    { path: '/v1/chat/conversations' },
    { path: '/v1/chat/conversations/a%2Fb/artifacts?limit=100&kind=note&kind=image' },
    { path: '/v1/chat/conversations/c/file-edits/s?execution_workspace=false' },
    { path: '/v1/chat/conversations/c/runs/r:retry', body: request },
    { path: '/v1/chat/runs/r:resume', body: request },
  ])
})

test('a refused command says why, in the words of the service', async () => {
  const detail = {
    schema_version: 'tavel.product.agent.v1',
    code: 'run_active',
    category: 'conflict',
    message: 'Wait',
    retryable: false,
    correlation_id: CONVERSATION,
  }
  const refuse = (failure: object) => {
    const post = () => Promise.reject(Object.assign(new Error('Refused'), failure))
    const { client } = aService(windowResponse, { commandTransport: { get: post, post } })
    return client.archiveConversation('c', {} as never, 'key')
  }
  await expect(refuse({ status: 409, data: { detail } })).rejects.toMatchObject({
    name: 'AgentRuntimeCommandError',
    status: 409,
    runtimeCode: 'run_active',
    details: { schema_version: 'quillstead.product.agent.v1' },
  })
  await expect(refuse({ data: { detail: { ...detail, correlation_id: 'c' } } })).rejects.toThrow('Refused')
})
