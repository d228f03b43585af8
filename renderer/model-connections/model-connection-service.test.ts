/*
 * Tests the connection service against a mocked port that keeps one connection in memory, and the
 * real port against a fixture of the desktop bridge. `serve` makes a new port, refresh spy and
 * service for each scenario, so call counts don't leak between tests. The assertions look mainly
 * at the request that reaches the port, at how often the catalog was refreshed, and at which
 * failures reach the caller and which become null.
 */
import type { ModelConnectionRecord } from '@quillstead/types/model-connections'
import { expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../shell/bridge/desktop-bridge.fixture.ts'
import { createModelConnectionPort, type ModelConnectionPort } from './model-connection-port.ts'
import { ModelConnectionService } from './model-connection-service.ts'
import type { ModelProviderDescriptor } from './model-records.ts'
import { endpointTemplateRow, providerRow, scriptedCatalog } from './scripted-models.fixture.ts'

/**
 * The tests take the providers by position, so the order of `rows` matters: the built-in one
 * first, the endpoint template second.
 */
const { providers } = await scriptedCatalog({ cloud: [], rows: [providerRow('halden'), endpointTemplateRow()] }).load()
const halden = providers[0]!
const template = providers[1]!
/**
 * Copies each nested level instead of changing it, because other tests use `halden` as the
 * provider that does need a key.
 */
const withoutKey: ModelProviderDescriptor = {
  ...halden,
  configuration: { ...halden.configuration, credential: { ...halden.configuration.credential, mode: 'none' } },
}

/**
 * `enabled` and `discover_models` are the opposite of what a new draft gets, so a test can tell a
 * stored value that was carried over from a default.
 */
const record: ModelConnectionRecord = {
  connection_id: 'builtin:halden',
  provider_id: 'halden',
  kind: 'builtin',
  name: 'My Halden',
  enabled: false,
  discover_models: false,
  base_url: 'http://127.0.0.1:1/v1',
  api_mode: 'anthropic',
  allow_insecure_http: true,
  credential_ref: 'quillstead-secure://model-credentials/cred_1',
  manual_models: {},
  model_preferences: { m: { picker_visible: false } },
  revision: 4,
  created_at: '',
  updated_at: '',
}

/** Holds one connection, and does with it what is asked. */
function serve(stored: ModelConnectionRecord | null) {
  // `upsert` also replaces `stored`, so the next `get` finds what was saved. It lays the draft
  // over `record`, so a saved connection has revision 4.
  const port = {
    get: vi.fn(async () => stored),
    upsert: vi.fn<ModelConnectionPort['upsert']>(async ({ connection }) => (stored = { ...record, ...connection })),
    remove: vi.fn<ModelConnectionPort['remove']>(async () => {}),
    validate: vi.fn<ModelConnectionPort['validate']>(),
    manualModelUpsert: vi.fn<ModelConnectionPort['manualModelUpsert']>(async () => record),
    visionAuxGet: vi.fn<ModelConnectionPort['visionAuxGet']>(async () => ({ connection_id: '', model_id: 'm' })),
  }
  const refresh = vi.fn(async () => {})
  // The port has just the methods that these tests reach, hence the cast. A test that needs
  // another one has to add it above.
  return { port, refresh, service: new ModelConnectionService(port as Partial<ModelConnectionPort> as never, refresh) }
}

test('an address of the user gets an id of its own, unless it has one', async () => {
  const { port, service, refresh } = serve(null)
  await service.save({ provider: template, name: ' Studio ', baseUrl: ' https://studio.test ', secret: '  ' })
  await service.save({ provider: { ...template, connectionId: 'custom:7' }, secret: ' key ', allowInsecureHttp: true })
  // Both saves start from the template, and `get` answers null for the first one. The second
  // already has an id that begins with `custom:`, so it keeps `custom:7` instead of getting a
  // random one.
  const [first, second] = port.upsert.mock.calls.map(([request]) => request)
  expect(first).toEqual({
    connection: {
      connection_id: expect.stringMatching(/^custom:[0-9a-f-]{36}$/),
      provider_id: 'custom',
      kind: 'custom_endpoint',
      name: 'Studio',
      base_url: 'https://studio.test',
      discover_models: true,
      picker_visibility_default: false,
      enabled: true,
    },
    expectedRevision: 0,
    operationId: expect.stringMatching(/^renderer-save-/),
    timeoutSeconds: 60,
  })
  // `toEqual` would let `secret: undefined` pass. This proves that a blank key leaves the member
  // out altogether.
  expect(first).not.toHaveProperty('secret')
  expect(second).toMatchObject({ connection: { connection_id: 'custom:7', allow_insecure_http: true }, secret: 'key' })
  expect(refresh).toHaveBeenCalledTimes(2)
})

test('what the user leaves alone stays, except the leave for plain http', async () => {
  const { port, service } = serve(record)
  await service.save({ provider: halden, name: ' ', baseUrl: '' })
  const { connection, expectedRevision } = port.upsert.mock.calls[0]![0]
  // Takes out what the draft must not repeat: the leave for http, the empty `manual_models`, the
  // two dates, and the revision, which travels beside the connection as `expectedRevision`.
  const { allow_insecure_http: _, manual_models: __, revision, created_at: ___, updated_at: ____, ...kept } = record
  expect(connection).toEqual({ ...kept, enabled: true, picker_visibility_default: false })
  expect(expectedRevision).toBe(revision)
})

test('a provider that needs no key is connected when it is first used', async () => {
  const { port, service } = serve(null)
  await service.validate(withoutKey, { timeoutSeconds: 3 })
  await service.addManualModel(withoutKey, { id: 'm' })
  // Validation created the connection, and adding the model then found it stored, so a second
  // upsert would mean that the stored one was overlooked.
  expect(port.upsert).toHaveBeenCalledTimes(1)
  expect(port.validate).toHaveBeenCalledWith('builtin:halden', { timeoutSeconds: 3 })

  // Nothing is stored here and `halden` needs a key. Validation still asks the port, adding a
  // model is refused, and disconnecting does nothing.
  const other = serve(null)
  await other.service.validate(halden)
  await expect(other.service.addManualModel(halden, { id: 'm' })).rejects.toThrow('Connect this provider before')
  await other.service.disconnect(halden)
  expect(other.port.upsert).not.toHaveBeenCalled()
  expect(other.port.remove).not.toHaveBeenCalled()
})

test('a failure is told as it is, and the list shows what it has left behind', async () => {
  const { port, service, refresh } = serve(record)
  port.upsert.mockRejectedValueOnce(new Error('refused key'))
  await expect(service.save({ provider: halden, secret: 'wrong' })).rejects.toThrow('refused key')
  // The save failed, yet the catalog was read again once, and the caller got the port's own error
  // rather than one from the refresh.
  expect(refresh).toHaveBeenCalledTimes(1)

  // Unlike the rejection above, this one holds for every later `get`: `connection` turns it into
  // null, while `disconnect` passes it on.
  port.get.mockRejectedValue(new Error('unreadable'))
  expect(await service.connection('builtin:halden')).toBeNull()
  await expect(service.disconnect(halden)).rejects.toThrow('unreadable')
  expect(await service.visionAuxModel()).toBeNull()
})

test('without a shell nobody manages connections', async () => {
  const service = new ModelConnectionService(undefined, async () => {})
  const code = 'DIRECT_MODEL_CONNECTION_OWNER_NOT_RELEASED'
  await expect(service.save({ provider: halden })).rejects.toMatchObject({ code })
  expect([await service.connection('x'), await service.visionAuxModel()]).toEqual([null, null])
})

test('commands wait for the agent, and a refused request is a failure', async () => {
  const ready = Promise.withResolvers<void>()
  const { calls } = installDesktopBridge(({ command }) =>
    command === 'model_connection_list'
      ? { schema_version: 2, providers: [] }
      : { error: { code: 'INVALID_COMMAND_PAYLOAD', message: 'no model' } },
  )
  const port = createModelConnectionPort({ ready: () => ready.promise })
  const list = port.list()
  const removal = port.manualModelDelete('custom:7', 3, 'm')
  // Both commands have been called, but neither may reach the bridge while `ready` is pending.
  expect(calls).toEqual([])
  ready.resolve()
  expect(await list).toEqual([])
  await expect(removal).rejects.toMatchObject({ code: 'INVALID_COMMAND_PAYLOAD' })
  // Both calls wait for the same promise and go on in the order in which they were made, so the
  // removal is the second command.
  expect(calls[1]).toEqual({
    command: 'model_manual_model_delete',
    payload: { connectionId: 'custom:7', expectedRevision: 3, modelId: 'm' },
  })
})
