import type { ServerResponse } from 'node:http'
import type { ModelApiMode } from '@quillstead/types/model-connections'
import { beforeEach, expect, test, vi } from 'vitest'
import { type Connections, draftFor, openConnections, OWNER } from './connections.fixture.ts'
import { modelsEndpointFor } from './provider-validation.ts'

const one = { connectionId: 'custom:one' }

let room: Connections

beforeEach(async () => {
  room = await openConnections()
})

/** Stores a connection without asking its provider. */
async function store(fields: object = {}, secret = '') {
  const { connectionStore, credentialStore, provider } = room
  const staged = secret && (await credentialStore.stage({ ...OWNER, secret }))
  const binding = staged ? { credential_ref: staged.credentialRef } : {}
  const connection = { ...draftFor(provider.baseUrl, { ...binding, ...fields }), name: 'Mine', enabled: true }
  return connectionStore.upsert({ ...OWNER, connection: connection as never })
}

test.each([
  ['openai', '/v1/models', { authorization: 'Bearer good-key' }],
  [
    'anthropic',
    '/v1/models?limit=1000',
    { 'x-api-key': 'good-key', authorization: 'Bearer good-key', 'anthropic-version': '2023-06-01' },
  ],
])('asks an "%s" provider for its models, and keeps them', async (api_mode, url, headers) => {
  const { credential_ref = '' } = await store({ api_mode }, 'good-key')
  const outcome = await room.service.validate(one)
  const models = ['large', 'small']
  expect(outcome).toMatchObject({ status: 'ready', reachable: true, limited: false, http_status: 200, models })
  expect(room.provider.requests).toMatchObject([{ url, headers: { accept: 'application/json', ...headers } }])
  expect((await room.connected()).connection).toMatchObject({
    validation: { status: 'ready' },
    discovered_models: models,
  })
  expect(await room.credentialStore.status({ ...OWNER, credentialRef: credential_ref })).toMatchObject({
    generation: 1,
  })
})

test('a server that wants no key gets none, and its models may stay its own', async () => {
  await store({ discover_models: false })
  expect(await room.service.validate(one)).toMatchObject({ status: 'ready' })
  expect(room.provider.requests[0]?.headers).not.toHaveProperty('authorization')
  const { connection } = await room.connected()
  expect(connection).toHaveProperty('validation')
  expect(connection).not.toHaveProperty('discovered_models')
})

test.each<[string, (response: ServerResponse) => void, number]>([
  ['has no list of models', (response) => void response.writeHead(404).end(), 404],
  ['answers without JSON', (response) => void response.end('<html>'), 200],
])('a provider that %s hardly tells whether the key works', async (_what, answer, http_status) => {
  await store({ discovered_models: ['known'] }, 'good-key')
  room.provider.answer = answer
  expect(await room.service.validate(one)).toMatchObject({
    status: 'limited',
    reachable: true,
    http_status,
    models: [],
  })
  expect(room.provider.requests).toHaveLength(1)
  expect((await room.connected()).connection).toMatchObject({
    validation: { limited: true },
    discovered_models: ['known'],
  })
})

test.each<[string, (response: ServerResponse) => void, string]>([
  [
    'leads elsewhere',
    (response) => void response.writeHead(307, { location: 'https://elsewhere.example/' }).end(),
    'HTTP 307 “https://elsewhere.example/”',
  ],
  [
    'has failed',
    (response) => void response.writeHead(500).end('{"error": "No disk for good-key"}'),
    'HTTP 500 “No disk for …”',
  ],
  ['is busy', (response) => void response.writeHead(429).end(), 'HTTP 429'],
])('a provider that %s says so, and its connection keeps that', async (_what, respond, answer) => {
  await store({}, 'good-key')
  room.provider.answer = respond
  expect(await room.service.validate(one)).toMatchObject({ status: 'limited', answer })
  expect(room.provider.requests).toHaveLength(1)
  const { providers } = await room.service.list()
  expect(providers.find(({ connection_id }) => connection_id === one.connectionId)?.validation).toMatchObject({
    answer,
  })
})

test('a list of models that stands alone counts', async () => {
  await store()
  room.provider.answer = (response) => void response.end('[{"id": "large"}]')
  expect(await room.service.validate(one)).toMatchObject({ status: 'ready', models: ['large'] })
})

const distrust = new TypeError('fetch failed', { cause: { code: 'DEPTH_ZERO_SELF_SIGNED_CERT' } })

test('a certificate of one’s own firm is known once the system’s store is read', async () => {
  const ask = vi.fn<typeof fetch>(fetch).mockRejectedValueOnce(distrust)
  room = await openConnections({ fetchImpl: ask })
  await store()
  expect(await room.service.validate(one)).toMatchObject({ status: 'ready' })
})

test('a certificate that nobody knows is named as the reason', async () => {
  room = await openConnections({ fetchImpl: () => Promise.reject(distrust) })
  await store()
  await expect(room.service.validate(one)).rejects.toMatchObject({ code: 'MODEL_PROVIDER_UNTRUSTED' })
})

test.each([
  ['refuses the key', 'bad', null, 'MODEL_CREDENTIAL_REJECTED', 'HTTP 401'],
  ['breaks off', 'good', (response: ServerResponse) => void response.destroy(), 'MODEL_PROVIDER_UNREACHABLE', ''],
  [
    'never comes to an end',
    'good',
    (response: ServerResponse) => void response.write('{'),
    'MODEL_PROVIDER_UNREACHABLE',
    '',
  ],
])('a provider that %s makes the validation fail', async (_what, key, answer, code, message) => {
  const { revision } = await store({}, key)
  if (answer) room.provider.answer = answer
  const failure = { code, message: expect.stringContaining(message) }
  await expect(room.service.validate({ ...one, timeoutSeconds: 0.5 })).rejects.toMatchObject(failure)
  expect((await room.connected()).connection?.revision).toBe(revision)
})

test.each(['good\nkey', 'good\u4e2dkey'])('a key that no header can hold is told to nobody: %j', async (secret) => {
  await store({}, secret)
  const failure = await room.service.validate(one).catch((error: Error) => error)
  expect(failure).toHaveProperty('code', 'MODEL_PROVIDER_UNREACHABLE')
  expect(String(failure)).not.toContain(secret)
  expect(room.provider.requests).toEqual([])
})

test('only a refusal that a second request confirms counts, and a refused key is asked about again', async () => {
  const { credential_ref: credentialRef = '' } = await store({}, 'good-key')
  const { credentialStore, service, provider } = room
  await credentialStore.activate({ ...OWNER, credentialRef, generation: 1 })
  const { answer } = provider
  const refuse = (response: ServerResponse) =>
    void response.writeHead(401).end('{"error": {"message": "No such key: good-key"}}')
  provider.answer = (response) => {
    provider.answer = answer
    refuse(response)
  }
  expect(await service.validate(one)).toMatchObject({ status: 'ready' })

  provider.answer = refuse
  const failure = { code: 'MODEL_CREDENTIAL_REJECTED', details: { reason: '“No such key: …”' } }
  await expect(service.validate(one)).rejects.toMatchObject(failure)
  expect(await credentialStore.status({ ...OWNER, credentialRef })).toMatchObject({ status: 'invalid' })
  provider.answer = answer
  expect(await service.validate(one)).toMatchObject({ status: 'ready' })
  expect(await credentialStore.status({ ...OWNER, credentialRef })).toMatchObject({ status: 'active' })
})

test('without a usable key the provider is not asked', async () => {
  const { credential_ref: credentialRef = '' } = await store({}, 'good-key')
  const { credentialStore, service, provider } = room
  await credentialStore.revoke({ ...OWNER, credentialRef })
  expect(await service.validate(one)).toMatchObject({ status: 'credential_invalid' })
  await store({ kind: 'builtin' })
  expect(await service.validate(one)).toMatchObject({ status: 'credential_required' })
  expect(provider.requests).toEqual([])
})

test('an outcome is not kept for a connection that leads elsewhere by now', async () => {
  await store()
  const { provider, service, connectionStore } = room
  const asked = provider.intercept()
  const validation = service.validate(one)
  const response = await asked
  const elsewhere = draftFor('https://models.example', { name: 'Mine', enabled: true })
  const moved = await connectionStore.upsert({ ...OWNER, connection: elsewhere as never })
  response.end('{"data": [{"id": "large"}]}')
  expect(await validation).toMatchObject({ status: 'ready' })
  expect((await room.connected()).connection).toEqual(moved)
})

test.each<[string, string, ModelApiMode?]>([
  ['https://models.example/v1', 'https://models.example/v1/models'],
  ['https://models.example', 'https://models.example/models'],
  ['https://models.example/v1/?region=eu#top', 'https://models.example/v1/models?region=eu'],
  ['https://models.example/v1/chat/completions', 'https://models.example/v1/models'],
  ['https://models.example', 'https://models.example/v1/models?limit=1000', 'anthropic'],
  ['https://models.example/api/v1', 'https://models.example/api/v1/models?limit=1000', 'anthropic'],
  [
    'https://models.example/v1/messages?version=2',
    'https://models.example/v1/models?version=2&limit=1000',
    'anthropic',
  ],
])('the models of %s are listed at %s', (base_url, url, apiFormat = 'openai') => {
  expect(modelsEndpointFor({ base_url, api_mode: apiFormat }, undefined)).toEqual({ apiFormat, url })
})
