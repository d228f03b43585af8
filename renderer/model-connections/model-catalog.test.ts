/*
 * Tests the catalog's merging, keys, subscriptions and timing. Most tests change a scripted set of
 * cloud models and connection rows between loads and compare the snapshots. The last two use
 * hand-made sources whose promises they settle themselves, because there the order of answers is
 * what counts. Fake timers and spies are undone after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { ModelCatalog, MODEL_CATALOG_REFRESH_MS, type ModelCatalogSource, type SourceModel } from './model-catalog.ts'
import type { ModelCatalogStatus } from './model-records.ts'
import {
  endpointRow,
  endpointTemplateRow,
  providerRow,
  scriptedCatalog,
  type ScriptedModels,
} from './scripted-models.fixture.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const script = (): ScriptedModels => ({ cloud: [{ id: 'c' }], rows: [providerRow('halden', [{ id: 'h' }])] })

test('a source that fails keeps the models that it had', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const models = script()
  const catalog = scriptedCatalog(models)
  const first = await catalog.load()
  expect(first).toMatchObject({ status: 'ready', providers: [{ connectionId: 'builtin:halden' }] })
  // The list is fresh, so the very same snapshot object comes back and no source is asked.
  expect(await catalog.load()).toBe(first)

  models.rows = new Error('the device is gone')
  models.cloud = [{ id: 'c2' }]
  const second = await catalog.refresh()
  // Cloud models come first, then the device's: 'c2' replaces 'c', while 'h' is kept from the load
  // before.
  expect(second.models.map((model) => model.selection.modelId)).toEqual(['c2', 'h'])
  expect(second).toMatchObject({
    status: 'degraded',
    providers: first.providers,
    sources: { quillstead_cloud: { status: 'ready' }, device_direct: { status: 'error' } },
  })

  models.cloud = new Error('offline')
  // No force is needed here, as a degraded snapshot never counts as fresh. The error state is
  // published before the load rejects, and models and load time stay those of the second load.
  await expect(catalog.load()).rejects.toThrow('All model catalog sources are unavailable')
  expect(catalog.snapshot()).toEqual({
    ...second,
    status: 'error',
    sources: {
      quillstead_cloud: { source: 'quillstead_cloud', status: 'error' },
      device_direct: { source: 'device_direct', status: 'error' },
    },
  })
})

test('every entry has a key of its own, which outlives a new revision of its connection', async () => {
  const models = script()
  models.cloud = []
  models.rows = [providerRow('halden', [{ id: 'h' }, { id: 'h' }, { id: 'h' }])]
  const catalog = scriptedCatalog(models)
  const before = await catalog.load()
  const keys = before.models.map((model) => model.optionKey)
  // Three equal selections share one base key; the second and third get ':1' and ':2', so that
  // each row can be told apart.
  expect(keys).toEqual([keys[0], `${keys[0]}:1`, `${keys[0]}:2`])
  expect(catalog.selectionForOptionKey(` ${keys[2]} `)).toBe(before.models[2]?.selection)
  // By selection the three are the same, so the first match is found, whichever one was picked.
  expect(catalog.descriptorForSelection(before.models[2]?.selection)).toBe(before.models[0])

  models.rows[0]!.connection_revision = 2
  const after = await catalog.refresh()
  expect(after.models.map((model) => model.optionKey)).toEqual(keys)
  // The old selection still carries revision 1 and the entry now has 2. Option keys leave the
  // revision out, which is why they survive while this lookup finds nothing.
  expect(catalog.descriptorForSelection(before.models[0]?.selection)).toBeUndefined()
  expect(catalog.descriptorsForLegacyModelId(' h ')).toHaveLength(3)
})

test('only what is connected and has the key it needs can be used', async () => {
  const missing = { configured: false, status: 'missing', generation: 0, secret_kind: 'api_key' } as const
  const model = { id: 'm', vision_enabled: false, context_window: 8000 }
  const models = script()
  models.cloud = [{ id: 'off', enabled: false }]
  models.rows = [
    providerRow('halden', [model]),
    providerRow('unreachable', [model], { availability: 'unreachable' }),
    providerRow('unconnected', [model], { connection_revision: 0, availability: 'credential_required' }),
    providerRow('off', [model], { enabled: false, availability: 'disabled' }),
    endpointRow('without-key', [model]),
    endpointRow('refused-key', [model], { credential_status: { ...missing, status: 'invalid' } }),
    endpointTemplateRow(),
  ]
  const { models: entries, providers } = await scriptedCatalog(models).load()
  // The cloud source sets no connection id itself; normalizing the selection supplies
  // 'quillstead-cloud'. The template row has no entry here, though it is among the providers
  // below.
  expect(entries.map((entry) => [entry.selection.connectionId, entry.selectable])).toEqual([
    ['quillstead-cloud', false],
    ['builtin:halden', true],
    ['builtin:unreachable', true],
    ['builtin:unconnected', false],
    ['builtin:off', false],
    ['custom:without-key', true],
    ['custom:refused-key', false],
  ])
  expect(entries[1]).toMatchObject({
    selection: { connectionRevision: 1 },
    capabilities: { vision: false, contextWindow: 8000 },
    compatibilityModel: { id: 'm', name: 'm', provider: 'halden', api_provider: 'halden', vision_enabled: false },
  })
  // Connected and selectable differ: the endpoint with the refused key is connected, yet its
  // models can't be chosen.
  expect(providers.map((provider) => provider.connected)).toEqual([true, true, false, false, true, true, false])
  expect(providers.at(-1)).toMatchObject({
    template: true,
    kind: 'custom_endpoint',
    configuration: { connectionKind: 'custom_endpoint', credential: { authType: 'api_key' } },
  })
})

test('whoever follows the catalog hears of every change, and keeps it fresh', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
  const models = script()
  const catalog = scriptedCatalog(models)
  const seen: ModelCatalogStatus[] = []
  // This listener throws at each call, the first one during subscribe. The catalog catches that,
  // so subscribe still returns and the second listener misses nothing.
  const leave = catalog.subscribe(() => {
    throw new Error('a fault of one listener')
  })
  const stop = catalog.subscribe(({ status }) => void seen.push(status))
  await catalog.load()
  expect(seen).toEqual(['idle', 'loading', 'ready'])
  // One listener remains, so the refresh timer must keep running.
  leave()
  await vi.advanceTimersByTimeAsync(MODEL_CATALOG_REFRESH_MS)
  expect(seen.slice(3)).toEqual(['loading', 'ready'])
  stop()
  // The last listener takes the interval with it, and the timeout of the cloud wait is cleared
  // once the sources have answered.
  expect(vi.getTimerCount()).toBe(0)
})

test('what was asked for before a reset never arrives', async () => {
  const asked: ((models: SourceModel[]) => void)[] = []
  const source = (id: 'quillstead_cloud' | 'device_direct'): ModelCatalogSource => ({
    id,
    // Both sources are asked synchronously within a load, so each load adds two entries: 0 and 1
    // before the reset, 2 and 3 after it.
    load: () => new Promise((resolve) => asked.push(resolve)),
  })
  const catalog = new ModelCatalog(source('quillstead_cloud'), source('device_direct'))
  const [model] = (await scriptedCatalog(script()).load()).models
  const old = catalog.load()
  catalog.reset()
  const next = catalog.load()
  for (const answer of asked.slice(0, 2)) answer([model!])
  await old
  // The old load still resolves, but with the current snapshot instead of its own models, and it
  // must not end the new load's 'loading'.
  expect(catalog.snapshot()).toMatchObject({ models: [], status: 'loading' })
  for (const answer of asked.slice(2)) answer([])
  // An empty list is an answer: both sources are ready, with no models.
  expect(await next).toMatchObject({ models: [], status: 'ready' })
})

test('a cloud that doesn’t answer delays one load by two seconds, and none after it, and counts once it answers', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
  // The sample models come from a separate catalog, so the cloud below hasn't been asked yet.
  const [cloudModel, ownModel] = (await scriptedCatalog(script()).load()).models
  const asked: PromiseWithResolvers<SourceModel[]>[] = []
  const cloud: ModelCatalogSource = {
    id: 'quillstead_cloud',
    load() {
      const request = Promise.withResolvers<SourceModel[]>()
      asked.push(request)
      return request.promise
    },
  }
  const catalog = new ModelCatalog(cloud, { id: 'device_direct', load: async () => [ownModel!] })
  const timeOf = async (load: Promise<unknown>) => {
    const startedAt = Date.now()
    // Not awaited, so that the time is read when the load settles and not when the timers have run
    // out.
    void vi.runAllTimersAsync()
    await load
    return Date.now() - startedAt
  }
  // The refresh joins the running load, so both share one wait of 2000 ms.
  expect(await timeOf(Promise.all([catalog.load(), catalog.refresh()]))).toBe(2000)
  expect(catalog.snapshot()).toMatchObject({ status: 'degraded', models: [{ catalogSource: 'device_direct' }] })
  // The cloud is now known to be silent. This load reuses the open request without waiting for it,
  // hence still one request.
  expect(await timeOf(catalog.load())).toBe(0)
  expect(asked).toHaveLength(1)

  // A request may end without an answer, too.
  asked[0]!.reject(new Error('timeout'))
  await vi.advanceTimersByTimeAsync(0)
  // The rejection frees the place for a second request, but it is no sign of life: the cloud stays
  // silent and nobody waits.
  expect(await timeOf(catalog.load())).toBe(0)
  asked[1]!.resolve([cloudModel!])
  await vi.advanceTimersByTimeAsync(0)
  // The late answer is published without a load, next to the device's model, and makes the
  // snapshot ready and fresh.
  expect(catalog.snapshot()).toMatchObject({ status: 'ready', models: [{ catalogSource: 'quillstead_cloud' }, {}] })
  expect(await catalog.load()).toBe(catalog.snapshot())

  // Heard of again, the cloud is waited for once more. Its empty list removes the cloud model and
  // leaves only the device's.
  const next = catalog.refresh()
  asked[2]!.resolve([])
  expect((await next).models).toHaveLength(1)
})
