/*
 * Sends the model connection commands through a real registry to the service of the connections
 * fixture. Before each test a room is opened and the connection `custom:one` is stored with a key,
 * so tests start from one connection. `room` and `call` are replaced by that set-up and must not
 * be read outside a test. Tests check both the answers and what reached the room's mock, service
 * and operation store.
 */
import type { ModelConnectionRecord, ModelProviderRow } from '@quillstead/types/model-connections'
import { beforeEach, expect, test } from 'vitest'
import { type Connections, draftFor, openConnections, OWNER } from '../model-connections/connections.fixture.ts'
import { createCommandRegistry } from '../registry/command-registry.ts'
import { registerModelConnectionCommands } from './model-connections.ts'

const one = { connection_id: 'custom:one' }

let room: Connections
let call: <Answer = object>(command: string, payload?: object) => Promise<Answer>

beforeEach(async () => {
  room = await openConnections()
  const registry = createCommandRegistry()
  registerModelConnectionCommands(registry, { resolveDesktopModelConnectionService: async () => room.service })
  // Adds the `model_` prefix. `Promise<never>` fits any `Answer`, so the type a test names is its
  // own claim and is not checked.
  call = (command, payload) => registry.dispatch(`model_${command}`, payload) as Promise<never>
  await call('connection_upsert', { connection: draftFor(room.provider.baseUrl), apiKey: 'good-1' })
})

/**
 * Reads through the list command, so it sees what a page would see; undefined means that there is
 * no such row.
 */
const rowOf = async (id: string) => {
  const { providers } = await call<{ providers: ModelProviderRow[] }>('connection_list')
  return providers.find(({ connection_id }) => connection_id === id)
}

test('a page lists, tests and removes connections', async () => {
  expect(await rowOf('custom:one')).toMatchObject({ availability: 'ready', credential_status: { status: 'active' } })
  expect(await rowOf('template:custom-endpoint')).toMatchObject({ is_connection_template: true })
  expect(await call('connection_validate', { ...one, timeoutSeconds: 2 })).toMatchObject({ status: 'ready' })
  const { connection } = await call<{ connection: ModelConnectionRecord }>('connection_get', one)
  const { credential_ref } = connection
  expect(await call('credential_status', { credential_ref })).toMatchObject({ configured: true })
  // Uses the camelCase spelling where the other calls use `connection_id`; both must work.
  expect(await call('connection_delete', { connectionId: 'custom:one' })).toMatchObject({ disconnected: true })
  // Asking for a removed connection answers null and does not reject.
  expect(await call('connection_get', one)).toEqual({ connection: null })
  expect(await rowOf('custom:one')).toBeUndefined()
})

test('models can be described, hidden and forgotten, whatever they are called', async () => {
  // On a plain object, assigning to the key `__proto__` sets the prototype and adds no entry, so a
  // model of that name would be lost from a careless map.
  for (const id of ['eyes', '__proto__']) {
    // The empty effort must be dropped: `['low', '']` is expected back as `['low']` below.
    const model = { id, context_window: 9, vision_enabled: true, reasoning_efforts: ['low', ''], odd: 1 }
    await call('manual_model_upsert', { ...one, model })
    await call('picker_visibility_set', { ...one, model_id: id, visible: false })
  }
  const known = { origin: 'manual', context_window: 9, reasoning_efforts: ['low'], picker_visible: false }
  // The first two descriptors are `large` and `small`, which the connection had before.
  // `toMatchObject` also compares array lengths, so exactly these two must follow.
  expect((await rowOf('custom:one'))?.model_descriptors.slice(2)).toMatchObject([
    { id: 'eyes', ...known },
    { id: '__proto__', ...known },
  ])
  // The expected windows are built from entries because `__proto__: 9` in an object literal would
  // add no key, and the comparison would then miss that model.
  expect(await room.service.storedConnection('custom:one')).toEqual({
    baseUrl: room.provider.baseUrl,
    credentialRef: expect.stringContaining('cred_'),
    contextWindows: Object.fromEntries([
      ['eyes', 9],
      ['__proto__', 9],
    ]),
  })

  const { revision = 0 } = (await room.connected()).connection ?? {}
  const forget = { ...one, modelId: '__proto__' }
  // One behind the current revision, as if another page had written in between. With revision 5
  // this sends 4 and is refused, and the delete without an expectation then gives 6, which also
  // shows that the refusal raised nothing.
  const stale = { ...forget, expected_revision: revision - 1 }
  await expect(call('manual_model_delete', stale)).rejects.toHaveProperty('code', 'MODEL_CONNECTION_REVISION_CONFLICT')
  expect(await call('manual_model_delete', forget)).toMatchObject({ connection: { revision: revision + 1 } })
  // `eyes` was hidden from the picker and is still listed: hiding keeps a model, deleting removes
  // it.
  expect((await rowOf('custom:one'))?.model_descriptors.map(({ id }) => id)).toEqual(['large', 'small', 'eyes'])
})

test('the device always knows what is connected, and the model of new conversations', async () => {
  // Looks at the latest call each time it is used, so it follows every change that a test makes.
  const told = () => room.keepConnections.mock.lastCall?.[0]
  // No default was set by a command; storing the first connection is enough to make `large` the
  // default.
  expect(told()).toMatchObject({ connectionIds: ['custom:one'], defaultRoute: { model_id: 'large', vision: false } })
  const model = { id: 'eyes', context_window: 9, vision_enabled: true }
  await call('manual_model_upsert', { ...one, model })
  await call('default_set', { ...one, model_id: 'eyes' })
  expect(told()).toMatchObject({ defaultRoute: { model_id: 'eyes', vision: true, context_window: 9 } })

  // A model given by its id alone turns up as the picture maker, while the default stays `eyes`.
  await call('manual_model_upsert', { ...one, model: { id: 'flux-two' } })
  expect(told()).toMatchObject({ defaultRoute: { model_id: 'eyes', picture_maker: { model_id: 'flux-two' } } })

  const other = draftFor(room.provider.baseUrl, { connection_id: 'custom:two' })
  const { connection } = await call<{ connection: ModelConnectionRecord }>('connection_upsert', { connection: other })
  // This removes the connection that holds the default. The default moves to `custom:two` and to
  // its `large`, since `eyes` was added to `custom:one` only.
  await call('connection_delete', one)
  expect(told()).toMatchObject({
    connectionIds: ['custom:two'],
    defaultRoute: { connection_id: 'custom:two', model_id: 'large', provider: { base_url: connection.base_url } },
  })
  // With the last connection gone the device is still told, with an empty list and a null route,
  // so it does not keep the old one.
  await call('connection_delete', { connection_id: 'custom:two' })
  expect(told()).toEqual({ connectionIds: [], defaultRoute: null })
})

test('one connected model may describe images for the others', async () => {
  const choice = { ...one, model_id: 'large' }
  expect(await call('vision_aux_set', choice)).toEqual({ vision_aux: choice })
  // `custom:two` was never stored in this test. The read that follows shows that the refused
  // choice left the earlier one in place.
  const unknown = { ...choice, connection_id: 'custom:two' }
  await expect(call('vision_aux_set', unknown)).rejects.toHaveProperty('code', 'MODEL_CONNECTION_NOT_FOUND')
  expect(await call('vision_aux_get')).toEqual({ vision_aux: choice })
  // Clearing works even though the payload names an unknown connection, so `clear` takes
  // precedence over that check.
  expect(await call('vision_aux_set', { ...unknown, clear: true })).toEqual({ vision_aux: null })
})

// A blank id, an absent connection, a revision and a timeout sent as text, and an absent
// `visible`. These come back as an answer with an error in it, whereas refusals by the service
// reject.
test.each([
  ['connection_get', { connectionId: ' ' }],
  ['connection_upsert', {}],
  ['connection_upsert', { connection: {}, expectedRevision: '1' }],
  ['connection_validate', { ...one, timeoutSeconds: '5' }],
  ['picker_visibility_set', { ...one, model_id: 'large' }],
])('%s refuses %j', async (command, payload) => {
  expect(await call(command, payload)).toMatchObject({ error: { code: 'INVALID_COMMAND_PAYLOAD' } })
})

test('signing in at a provider is refused until it is released', async () => {
  // One payload carries the fields of all the steps, so a refusal cannot be put down to an absent
  // field.
  const payload = { provider_id: 'halden', session_id: 's', operation_id: 'o', code: 'c', connection: {} }
  for (const step of ['start', 'submit', 'poll', 'cancel', 'import_external']) {
    await expect(call(`oauth_${step}`, payload)).rejects.toHaveProperty('code', 'MODEL_OAUTH_NOT_RELEASED')
  }
  // A refused sign-in must also leave no operation behind that could be recovered later.
  expect(await room.operationStore.listRecoverable(OWNER)).toEqual([])
})
