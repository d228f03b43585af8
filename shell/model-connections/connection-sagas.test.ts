import type { ServerResponse } from 'node:http'
import { beforeEach, expect, test, vi } from 'vitest'
import { type Connections, draftFor, openConnections, OWNER } from './connections.fixture.ts'
import { createDesktopModelConnectionService } from './desktop-model-connections.ts'

const one = { connectionId: 'custom:one' }

let room: Connections

beforeEach(async () => {
  room = await openConnections()
})

const save = (secret?: string, fields: object = {}, payload: object = {}) =>
  room.service.upsert({ connection: draftFor(room.provider.baseUrl, fields), secret, ...payload })

/** What became of each key, by its status. */
async function keyStates() {
  const keys = await room.credentialStore.list(OWNER)
  return keys.map(({ status }) => status).sort()
}

test('a connection is saved with its key and what its provider offers', async () => {
  const result = await save(' good-1 ')
  expect(result).toMatchObject({ validation: { status: 'ready' }, credential: { status: 'active', configured: true } })
  expect(await room.connected()).toEqual({ connection: result.connection, key: 'good-1' })
  expect(result.connection).toMatchObject({ discovered_models: ['large', 'small'], validation: { status: 'ready' } })
})

test('a new key takes the place of the old one, also for whoever still names that', async () => {
  await save('good-1')
  const revoke = vi.spyOn(room.credentialStore, 'revoke')
  const former = (await room.connected()).connection?.credential_ref
  const { connection } = await save('good-2', { base_url: `${room.provider.baseUrl}/other` })
  expect(await room.connected()).toMatchObject({ key: 'good-2' })
  expect(await keyStates()).toEqual(['active', 'revoked'])
  const replacedBy = connection.credential_ref
  expect(revoke.mock.calls).toEqual([[{ ...OWNER, credentialRef: former, replacedBy }]])

  // At another address the new key must not serve in place of the old one.
  await save('good-3', { base_url: room.provider.baseUrl.replace('127.0.0.1', 'localhost') })
  expect(revoke.mock.lastCall).toEqual([{ ...OWNER, credentialRef: replacedBy }])
})

test.each([
  ['refused', 'bad-2', null, 'MODEL_CREDENTIAL_REJECTED'],
  ['not heard', 'good-2', (response: ServerResponse) => void response.destroy(), 'MODEL_PROVIDER_UNREACHABLE'],
])('after a key that is %s the old connection goes on working', async (_what, secret, answer, code) => {
  const { connection } = await save('good-1')
  if (answer) room.provider.answer = answer
  await expect(save(secret, { name: 'New' })).rejects.toHaveProperty('code', code)
  const restored = { name: 'custom', credential_ref: connection.credential_ref, revision: connection.revision + 2 }
  expect(await room.connected()).toMatchObject({ connection: restored, key: 'good-1' })
  expect(await keyStates()).toEqual(['active', 'revoked'])
})

test('a server that needed no key still needs none after a refused one', async () => {
  await save()
  await expect(save('bad')).rejects.toHaveProperty('code', 'MODEL_CREDENTIAL_REJECTED')
  expect((await room.connected()).connection).not.toHaveProperty('credential_ref')
  expect(await keyStates()).toEqual(['revoked'])
})

test('a new connection keeps its refused key, marked as such', async () => {
  await expect(save('bad')).rejects.toHaveProperty('code', 'MODEL_CREDENTIAL_REJECTED')
  expect(await keyStates()).toEqual(['invalid'])
  const { connection } = await room.connected()
  expect(connection).toMatchObject({ revision: 1 })
  expect(await save('good-1', {}, { expectedRevision: 1 })).toMatchObject({ credential: { status: 'active' } })
})

test('a provider that can’t be reached has refused no key', async () => {
  room.provider.answer = (response) => void response.destroy()
  await expect(save('good')).rejects.toHaveProperty('code', 'MODEL_PROVIDER_UNREACHABLE')
  expect([await keyStates(), await room.connectionStore.list(OWNER)]).toEqual([['revoked'], []])
})

test('an edit keeps the key; one that leads nowhere is taken back', async () => {
  await save('good-1')
  await save(undefined, { name: 'Mine' })
  expect(await room.connected()).toMatchObject({ connection: { name: 'Mine' }, key: 'good-1' })
  room.provider.answer = (response) => void response.destroy()
  await expect(save(undefined, { name: 'Lost' })).rejects.toHaveProperty('code', 'MODEL_PROVIDER_UNREACHABLE')
  expect(await room.connected()).toMatchObject({ connection: { name: 'Mine' }, key: 'good-1' })
  await expect(save(undefined, { connection_id: 'custom:two' })).rejects.toHaveProperty('code')
  expect(await room.connectionStore.list(OWNER)).toHaveLength(1)
})

test('a provider that hardly tells anything keeps no key from being saved', async () => {
  room.provider.answer = (response) => void response.writeHead(404).end()
  expect(await save('good-1')).toMatchObject({ validation: { status: 'limited' }, credential: { status: 'active' } })
  const builtin = { connection_id: 'builtin:halden', provider_id: 'halden', kind: 'builtin' }
  expect(await save(undefined, builtin)).toMatchObject({
    validation: { status: 'credential_required' },
    credential: null,
  })
})

test('no save sends a kept key to another address, or binds the key of another connection', async () => {
  const { connection } = await save('good-1')
  await save('good-2', { connection_id: 'custom:two' })
  const asked = room.provider.requests.length
  const thief = room.provider.baseUrl.replace('127.0.0.1', 'localhost')
  const { credential_ref } = connection
  const outcomes = await Promise.allSettled([
    save(undefined, { base_url: thief }),
    save(undefined, { base_url: thief, credential_ref }),
    save(undefined, { connection_id: 'custom:two', credential_ref }),
    save(undefined, { connection_id: 'custom:new', credential_ref, base_url: thief }),
  ])
  expect(outcomes.map((outcome) => outcome.status === 'rejected' && (outcome.reason as { code: string }).code)).toEqual(
    [
      'MODEL_CREDENTIAL_REQUIRED',
      'MODEL_CREDENTIAL_REQUIRED',
      'MODEL_CONNECTION_CREDENTIAL_REF_FORBIDDEN',
      'MODEL_CONNECTION_CREDENTIAL_REF_FORBIDDEN',
    ],
  )
  expect(room.provider.requests).toHaveLength(asked)
  expect(await room.operationStore.listRecoverable(OWNER)).toEqual([])

  // Nor can a new key be a means to have another connection's revoked.
  await save('good-3', { connection_id: 'custom:two', credential_ref })
  expect(await room.connected()).toMatchObject({ key: 'good-1' })
})

test.each(['activate', 'revoke'] as const)('when the vault fails to %s, the old key stays in use', async (step) => {
  await save('good-1')
  vi.spyOn(room.credentialStore, step).mockRejectedValueOnce(new Error('The vault is busy'))
  await expect(save('good-2')).rejects.toThrow('The vault is busy')
  expect(await room.connected()).toMatchObject({ key: 'good-1' })
  expect(await keyStates()).toEqual(['active', 'revoked'])
})

test('a revocation of which only the answer is lost is one', async () => {
  await save('good-1')
  const { revoke } = room.credentialStore
  vi.spyOn(room.credentialStore, 'revoke').mockImplementationOnce(async (request) => {
    await revoke(request)
    throw new Error('The vault does not answer')
  })
  await save('good-2')
  expect(await room.connected()).toMatchObject({ key: 'good-2' })
})

test('what another has saved meanwhile is not taken back', async () => {
  await save('good-1')
  const asked = room.provider.intercept()
  const slow = save('good-2', { name: 'Slow' })
  const response = await asked
  await save('good-3', { name: 'Quick' })
  response.destroy()
  await expect(slow).rejects.toHaveProperty('code', 'MODEL_PROVIDER_UNREACHABLE')
  expect(await room.connected()).toMatchObject({ connection: { name: 'Quick' }, key: 'good-3' })
})

test('a repeated request gets the outcome of the first, finished or not', async () => {
  const operationId = 'op-1'
  const asked = room.provider.intercept()
  const first = save('good-1', {}, { operationId })
  const response = await asked
  const second = save('good-1', {}, { operationId })
  await expect(save('good-2', {}, { operationId })).rejects.toHaveProperty('code', 'MODEL_OPERATION_ID_REUSED')
  response.end('{"data": []}')
  expect(await second).toEqual(await first)
  expect(await save('good-1', {}, { operationId })).toEqual(await first)
  expect(room.provider.requests).toHaveLength(1)
})

test('a good save counts although its last steps fail', async () => {
  const { credentialStore, operationStore, service } = room
  vi.spyOn(credentialStore, 'status').mockRejectedValueOnce(new Error('busy'))
  const { transition } = operationStore
  const record = vi.spyOn(operationStore, 'transition')
  record.mockImplementation((step) =>
    step.state === 'completed' ? Promise.reject(new Error('full')) : transition(step),
  )
  expect(await save('good-1')).toMatchObject({ credential: { status: 'active' } })
  expect(room.logger.warn).toHaveBeenCalledTimes(2)
  record.mockRestore()
  expect(await service.recoverPendingOperations()).toMatchObject({ recovered: [expect.any(String)], failed: [] })
  expect(await room.connected()).toMatchObject({ key: 'good-1' })
})

test('disconnecting takes the key away, and the connection with it', async () => {
  const operationId = 'op-1'
  await save('good-1')
  const result = await room.service.remove({ ...one, operationId, expectedRevision: 0 })
  expect(result).toMatchObject({ disconnected: true, credential: { status: 'revoked' } })
  expect(await room.connected()).toEqual({ connection: null, key: null })
  expect(await room.service.remove({ ...one, operationId, expectedRevision: 0 })).toEqual(result)
  await expect(room.service.remove(one)).rejects.toHaveProperty('code', 'MODEL_CONNECTION_NOT_FOUND')
  // It can come back, as a new one.
  await save('good-2', {}, { expectedRevision: 0 })
  expect(await room.connected()).toMatchObject({ key: 'good-2' })
})

test('a connection without a key goes, but a known provider is only switched off', async () => {
  const { connection } = await save()
  const { revision } = connection
  const stale = { ...one, expectedRevision: revision - 1 }
  await expect(room.service.remove(stale)).rejects.toHaveProperty('code', 'MODEL_CONNECTION_REVISION_CONFLICT')
  await room.service.remove({ ...one, expectedRevision: revision })
  expect((await room.connected()).connection).toBeNull()

  const known = { connectionId: 'builtin:halden' }
  const stored = { ...connection, connection_id: known.connectionId, provider_id: 'halden', kind: 'builtin' as const }
  await room.connectionStore.upsert({ ...OWNER, connection: stored })
  await room.service.remove(known)
  expect((await room.connected(known.connectionId)).connection).toMatchObject({ enabled: false })
  expect(await room.service.storedConnection(known.connectionId)).toBeNull()
  expect(await room.service.activate(known)).toMatchObject({ connection: { enabled: true } })
})

test('the model that works without a page can be chosen and taken back', async () => {
  await save('good-1')
  const chosen = { connection_id: 'custom:one', model_id: 'large' }
  expect(await room.service.defaultModelSet(chosen)).toEqual({ default_model: chosen })
  expect(await room.service.defaultModelSet({ clear: true })).toEqual({ default_model: null })
  expect(await room.connectionStore.getDefaultModel(OWNER)).toBeNull()
})

test('a vault that fails to revoke leaves the connection as it is, until the next start', async () => {
  await save('good-1')
  vi.spyOn(room.credentialStore, 'revoke').mockRejectedValueOnce(new Error('The vault is busy'))
  await expect(room.service.remove(one)).rejects.toThrow('The vault is busy')
  expect(await room.connected()).toMatchObject({ key: 'good-1' })
  await room.service.validate(one)
  expect(await room.service.recoverPendingOperations()).toMatchObject({ failed: [] })
  expect(await room.connected()).toEqual({ connection: null, key: null })
})

test('a key is granted to the connection that has it, for as long as it does', async () => {
  const grants: string[] = []
  const service = createDesktopModelConnectionService({
    ...room.options,
    async authorizeCredentialRef({ credentialRef, generation }) {
      expect((await room.connected()).connection).toHaveProperty('credential_ref', credentialRef)
      grants.push(`${credentialRef} at ${generation}`)
    },
    deauthorizeCredentialRef: ({ credentialRef }) => void grants.push(`not ${credentialRef}`),
  })
  const refs: string[] = []
  for (const secret of ['good-1', 'good-2']) {
    const { connection } = await service.upsert({ connection: draftFor(room.provider.baseUrl), secret })
    refs.push(connection.credential_ref ?? '')
  }
  await service.remove(one)
  const [first, second] = refs
  expect(grants).toEqual([`${first} at 1`, `${second} at 1`, `not ${first}`, `not ${second}`])
})
