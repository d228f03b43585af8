/*
 * Checks two steps that a message passes through before it is sent. The first table resolves a
 * stored choice against a scripted catalog; the later tests turn a choice of the user's own model
 * into a route for the device. They share the row `acme`, and `routeTo` puts each row into the
 * catalog and its record into the connections, since a route needs both. Failures are told apart
 * by a part of their message, as they share one code.
 */
import type { ModelConnectionRecord, ModelProviderRow } from '@quillstead/types/model-connections'
import { expect, test } from 'vitest'
import type { ChatModel, ModelSelection } from '../../model-connections/model-records.ts'
import { endpointRow, providerRow, scriptedCatalog } from '../../model-connections/scripted-models.fixture.ts'
import { resolveDeviceDirectModelRoute } from './device-direct-route.ts'
import { resolveConversationModelConfiguration } from './model-configuration.ts'

/**
 * 'clever' is the default and answers to 'smart' as well, while 'swift' lacks the effort 'high'.
 * So one stored effort of 'high' shows both outcomes: kept with 'clever', dropped with 'swift'.
 */
const CLOUD: ChatModel[] = [
  { id: 'swift', reasoning_enabled: true, reasoning_efforts: ['low'] },
  { id: 'clever', is_default: true, reasoning_enabled: true, reasoning_efforts: ['low', 'high'], aliases: ['smart'] },
]

/**
 * The revision is 1 unless a test sets it, although `acme` stands at 3. The routes below are thus
 * asked for with an older revision and must still be found.
 */
function ownModel(row: ModelProviderRow, modelId: string, connectionRevision = 1): ModelSelection {
  const { connection_id: connectionId, provider_id: providerId } = row
  return { schemaVersion: 1, expectedRouteKind: 'device_direct', connectionId, providerId, modelId, connectionRevision }
}

const acme = providerRow('acme', [{ id: 'pen' }, { id: 'eye', vision_enabled: true }], { connection_revision: 3 })

// Each row holds the stored model, its selection and effort, then the model and effort expected.
// 'gone' has no selection, so it counts as one of the cloud and gives way to 'clever'.
// 'chat.balanced' stays and loses its effort, as the configuration that is returned unresolved
// carries none. 'pen' is found in spite of its revision 2 and takes on the catalog's 3. 'brush'
// isn't in the catalog, but as the user's own model it stays at 2.
test.each([
  ['smart', undefined, 'high', 'clever', 'high'],
  ['gone', undefined, 'high', 'clever', 'high'],
  ['swift', undefined, 'high', 'swift', undefined],
  ['chat.balanced', undefined, 'high', 'chat.balanced', undefined],
  ['pen', ownModel(acme, 'pen', 2), undefined, 'pen', undefined],
  ['brush', ownModel(acme, 'brush', 2), undefined, 'brush', undefined],
])('a stored choice of "%s" follows the models that there are', async (model, modelSelection, effort, now, kept) => {
  const snapshot = await scriptedCatalog({ cloud: CLOUD, rows: [acme] }).load()
  const stored = { model, ...(modelSelection && { modelSelection }), ...(effort && { reasoningEffort: effort }) }
  const resolved = resolveConversationModelConfiguration(snapshot, stored)
  expect(resolved).toMatchObject({ model: now })
  // Compared on its own, so that `undefined` in a row demands that the stored effort be dropped.
  expect(resolved.reasoningEffort).toBe(kept)
  // The one that has gone stays as it was stored.
  if (modelSelection) expect(resolved.modelSelection?.connectionRevision).toBe(model === 'pen' ? 3 : 2)
})

const KEY = 'quillstead-secure://model-credentials/cred_a'
/**
 * The row has neither an address nor a language, so each case must bring its own through the
 * connection's record.
 */
const local = endpointRow('mine', [{ id: 'pen' }], { base_url: undefined, api_mode: undefined })

/**
 * Derives the record from the row, so that ids and revision agree in both. `changes` come last and
 * win over what the row says.
 */
function stored(row: ModelProviderRow, changes: Partial<ModelConnectionRecord> = {}): ModelConnectionRecord {
  const { connection_id, provider_id, name, enabled, discover_models, connection_revision: revision } = row
  const ids = { connection_id, provider_id, kind: row.configuration.connection_kind }
  return { ...ids, name, enabled, discover_models, revision, created_at: '', updated_at: '', ...changes }
}

/**
 * `connection` may be null while the row is still in the catalog: that is a model which is listed
 * but not connected. `aux` names only the connection that sees for the model; the model there is
 * always 'eye'.
 */
async function routeTo(
  row: ModelProviderRow,
  connection: ModelConnectionRecord | null,
  modelId = 'pen',
  aux?: string,
  others: readonly [ModelProviderRow, ModelConnectionRecord][] = [],
) {
  const connections = new Map([
    [row.connection_id, connection],
    ...others.map(([{ connection_id }, record]) => [connection_id, record] as const),
  ])
  return resolveDeviceDirectModelRoute(ownModel(row, modelId), {
    catalog: scriptedCatalog({ cloud: [], rows: [row, ...others.map(([other]) => other)] }),
    connections: {
      // An id that no test registered gets null, just like a connection given as null.
      connection: async (id) => connections.get(id) ?? null,
      visionAuxModel: async () => (aux ? { connection_id: aux, model_id: 'eye' } : null),
    },
  })
}

test('the device learns where a model is and which key to take, and who sees for it', async () => {
  const connection = stored(acme, { credential_ref: KEY })
  const address = {
    connection_id: 'builtin:acme',
    provider: { base_url: 'https://acme.test/v1', api_format: 'openai' },
    credential_ref: KEY,
  }
  const route = { route_kind: 'device_direct', ...address }
  // `toEqual` allows no further fields with a value, so this also shows that no helper is added
  // when none is set.
  expect(await routeTo(acme, connection, 'eye')).toEqual({ ...route, model_id: 'eye', vision: true })
  const pen = { ...route, model_id: 'pen', vision: false }
  // A helper whose connection has gone is left out, and the route itself still succeeds.
  expect(await routeTo(acme, connection, 'pen', 'builtin:gone')).toEqual(pen)
  expect(await routeTo(acme, connection, 'pen', 'builtin:acme')).toEqual({
    ...pen,
    vision_aux: { ...address, model_id: 'eye' },
  })
  // 'new' is in no provider row. Its vision can only come from the models entered by hand in the
  // connection's record.
  const manual_models = { new: { id: 'new', vision_enabled: true } }
  expect(await routeTo(acme, { ...connection, manual_models }, 'new')).toMatchObject({ vision: true })
})

test('pictures are made by a model of the same connection, else of another that can be reached', async () => {
  // The id is part of the picture model's name, so `model_id` alone tells which connection was
  // taken.
  const other = (id: string, changes: Partial<ModelProviderRow> = {}): [ModelProviderRow, ModelConnectionRecord] => {
    const row = providerRow(id, [{ id: 'pen' }, { id: `maker/flux-${id}` }], changes)
    return [row, stored(row, { credential_ref: KEY })]
  }
  const makerFor = async (row: ModelProviderRow, ...others: ReturnType<typeof other>[]) =>
    (await routeTo(row, stored(row, { credential_ref: KEY }), 'pen', undefined, others)).picture_maker
  const [own] = other('own')
  expect(await makerFor(acme)).toBeUndefined()
  // 'first' could make pictures too, but the connection of the chosen model goes before it.
  expect(await makerFor(own, other('first'))).toMatchObject({
    connection_id: 'builtin:own',
    model_id: 'maker/flux-own',
  })
  // `acme` has no picture model, so the others are tried. 'off' is disabled and 'odd' speaks
  // another language, which leaves 'on', though it comes last.
  expect(
    await makerFor(
      acme,
      other('off', { availability: 'disabled' }),
      other('odd', { api_mode: 'anthropic' }),
      other('on'),
    ),
  ).toEqual({
    connection_id: 'builtin:on',
    model_id: 'maker/flux-on',
    provider: { base_url: 'https://on.test/v1', api_format: 'openai' },
    credential_ref: KEY,
  })
})

test.each<[string, ModelProviderRow, Partial<ModelConnectionRecord> | null, string | null]>([
  ['no connection', acme, null, 'is not connected'],
  ['a missing key', acme, {}, 'credential reference is invalid'],
  ['a key of another kind', acme, { credential_ref: 'env://KEY' }, 'credential reference is invalid'],
  ['no address', local, { api_mode: 'openai' }, 'base URL is invalid'],
  ['an unknown language', local, { base_url: 'https://mine.test' }, 'API format is unsupported'],
  [
    'an open address',
    local,
    { base_url: 'http://192.168.1.5', allow_insecure_http: true, api_mode: 'openai' },
    'HTTPS',
  ],
  ['one that isn’t allowed', local, { base_url: 'http://127.0.0.1', api_mode: 'openai' }, 'must use HTTPS'],
  [
    'an allowed one, without a key',
    local,
    { base_url: 'http://[::1]:1', allow_insecure_http: true, api_mode: 'openai' },
    null,
  ],
])('a connection with %s', async (_what, row, changes, failure) => {
  // An empty object is truthy, so 'a missing key' still gets a record, only one without a
  // reference.
  const route = routeTo(row, changes && stored(row, changes))
  if (failure === null) expect(await route).toMatchObject({ credential_ref: '' })
  else
    await expect(route).rejects.toMatchObject({
      code: 'MODEL_SELECTION_ROUTE_INVALID',
      message: expect.stringContaining(failure),
    })
})
