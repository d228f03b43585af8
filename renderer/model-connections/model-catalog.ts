import { getLogger } from '../shell/diagnostics/logger.ts'
import {
  DEVICE_DIRECT,
  QUILLSTEAD_CLOUD,
  type ModelCatalogSnapshot,
  type ModelCatalogSourceId,
  type ModelDescriptor,
  type ModelProviderDescriptor,
  type ModelSelection,
} from './model-records.ts'
import { equalSelections, normalizeModelSelection } from './model-selection.ts'

/** A model as its source describes it. Its key in lists comes from the catalog. */
export type SourceModel = Omit<ModelDescriptor, 'optionKey'>

export interface ModelCatalogSource {
  readonly id: ModelCatalogSourceId
  load(options: { forceRefresh: boolean }): Promise<readonly SourceModel[]>
  /** Those of the latest load. */
  providers?(): readonly ModelProviderDescriptor[]
}

export type ModelCatalogListener = (snapshot: ModelCatalogSnapshot) => void

/** How long a list counts as fresh, and how often it is read again while somebody looks at it. */
export const MODEL_CATALOG_REFRESH_MS = 300_000

/** Nobody waits longer for the cloud: what it lists is no part of a message to the user's own models. */
export const MAX_CLOUD_WAIT_MS = 2000

const NOTHING_LOADED: ModelCatalogSnapshot = { models: [], providers: [], sources: {}, loadedAt: 0, status: 'idle' }

/** One list of all models, those of the cloud and those of the user's connections. */
export class ModelCatalog {
  readonly #cloud: ModelCatalogSource
  readonly #deviceDirect: ModelCatalogSource
  /** Replaced whole, so that a listener may change it while all are called. */
  #subscriptions: readonly Subscription[] = []
  #snapshot = NOTHING_LOADED
  #byOptionKey: ReadonlyMap<string, ModelDescriptor> = new Map()
  #running: Promise<ModelCatalogSnapshot> | undefined
  #cloudRequest: CloudRequest | undefined
  /** Whether somebody has waited for the cloud in vain. Until it is heard of again nobody else does. */
  #isCloudSilent = false
  #refreshTimer: ReturnType<typeof setInterval> | undefined

  constructor(cloud: ModelCatalogSource, deviceDirect: ModelCatalogSource) {
    this.#cloud = cloud
    this.#deviceDirect = deviceDirect
  }

  snapshot(): ModelCatalogSnapshot {
    return this.#snapshot
  }

  /** Calls the listener at once, and then with every change. Answers how to stop. */
  subscribe(listener: ModelCatalogListener): () => void {
    const subscription = { call: listener }
    this.#subscriptions = [...this.#subscriptions, subscription]
    this.#refreshTimer ??= setInterval(() => this.#refreshInBackground(), MODEL_CATALOG_REFRESH_MS)
    this.#notify(subscription)
    return () => {
      this.#subscriptions = this.#subscriptions.filter((other) => other !== subscription)
      if (this.#subscriptions.length > 0) return
      clearInterval(this.#refreshTimer)
      this.#refreshTimer = undefined
    }
  }

  /**
   * Joins a running load. What is fresh is read again only with `force`. Fails only when neither source answers. What the
   * cloud answers late comes to all who follow the catalog.
   */
  load({ force = false } = {}): Promise<ModelCatalogSnapshot> {
    if (this.#running) return this.#running
    if (!force && this.#isFresh()) return Promise.resolve(this.#snapshot)
    const load: Promise<ModelCatalogSnapshot> = this.#load(force, () => this.#running === load).finally(() => {
      if (this.#running === load) this.#running = undefined
    })
    this.#running = load
    this.#publish({ ...this.#snapshot, status: 'loading' })
    return load
  }

  refresh(): Promise<ModelCatalogSnapshot> {
    return this.load({ force: true })
  }

  /** Forgets every model. What a running load still brings doesn't count any more. */
  reset(): void {
    this.#running = undefined
    this.#cloudRequest = undefined
    this.#isCloudSilent = false
    this.#byOptionKey = new Map()
    this.#publish(NOTHING_LOADED)
  }

  selectionForOptionKey(key: string): ModelSelection | undefined {
    return this.#byOptionKey.get(key.trim())?.selection
  }

  descriptorForSelection(selection: ModelSelection | null | undefined): ModelDescriptor | undefined {
    if (!selection) return undefined
    const wanted = normalizeModelSelection(selection)
    return this.#snapshot.models.find((model) => equalSelections(model.selection, wanted))
  }

  /** For what was stored before selections were. */
  descriptorsForLegacyModelId(modelId: string): ModelDescriptor[] {
    const wanted = modelId.trim()
    return wanted ? this.#snapshot.models.filter((model) => model.selection.modelId === wanted) : []
  }

  #isFresh(): boolean {
    const { status, loadedAt } = this.#snapshot
    return status === 'ready' && Date.now() - loadedAt < MODEL_CATALOG_REFRESH_MS
  }

  async #load(forceRefresh: boolean, isCurrent: () => boolean): Promise<ModelCatalogSnapshot> {
    const request = (this.#cloudRequest ??= this.#askCloud(forceRefresh))
    const [deviceDirect] = await Promise.all([
      askSource(this.#deviceDirect, forceRefresh),
      this.#isCloudSilent ? undefined : settlesWithin(request.settled, MAX_CLOUD_WAIT_MS),
    ])
    if (!isCurrent()) return this.#snapshot
    this.#isCloudSilent = request.answer === undefined
    this.#take(request.answer ?? null, deviceDirect)
    if (!request.answer && !deviceDirect) throw new Error('All model catalog sources are unavailable')
    return this.#snapshot
  }

  #askCloud(forceRefresh: boolean): CloudRequest {
    const request: CloudRequest = {
      settled: askSource(this.#cloud, forceRefresh).then((answer) => {
        request.answer = answer
        if (this.#cloudRequest !== request) return
        this.#cloudRequest = undefined
        if (!this.#isCloudSilent || !answer) return
        this.#isCloudSilent = false
        // A running load takes it along.
        if (!this.#running) this.#take(answer)
      }),
    }
    return request
  }

  /** Null of a source that hasn't answered: it keeps the models that it had. */
  #take(cloud: readonly SourceModel[] | null, deviceDirect?: readonly SourceModel[] | null): void {
    const previous = this.#snapshot
    const kept = (source: ModelCatalogSourceId) => previous.models.filter((model) => model.catalogSource === source)
    const models = assignOptionKeys([...(cloud ?? kept(QUILLSTEAD_CLOUD)), ...(deviceDirect ?? kept(DEVICE_DIRECT))])
    this.#byOptionKey = new Map(models.map((model) => [model.optionKey, model]))
    const isDeviceReady =
      deviceDirect === undefined ? previous.sources[DEVICE_DIRECT]?.status === 'ready' : deviceDirect !== null
    this.#publish({
      models,
      providers: deviceDirect ? (this.#deviceDirect.providers?.() ?? []) : previous.providers,
      sources: {
        [QUILLSTEAD_CLOUD]: { source: QUILLSTEAD_CLOUD, status: cloud ? 'ready' : 'error' },
        [DEVICE_DIRECT]: { source: DEVICE_DIRECT, status: isDeviceReady ? 'ready' : 'error' },
      },
      loadedAt: cloud || deviceDirect ? Date.now() : previous.loadedAt,
      status: cloud && isDeviceReady ? 'ready' : cloud || isDeviceReady ? 'degraded' : 'error',
    })
  }

  #refreshInBackground(): void {
    this.refresh().catch((error: unknown) => {
      logger().warn('Background model catalog refresh failed; retaining the last snapshot', error)
    })
  }

  #publish(snapshot: ModelCatalogSnapshot): void {
    this.#snapshot = snapshot
    for (const subscription of this.#subscriptions) this.#notify(subscription)
  }

  #notify(subscription: Subscription): void {
    try {
      subscription.call(this.#snapshot)
    } catch (error) {
      logger().error('A listener of the model catalog failed', error)
    }
  }
}

interface CloudRequest {
  readonly settled: Promise<void>
  /** Null when it failed. Missing until then. */
  answer?: readonly SourceModel[] | null
}

/** Even one listener subscribed twice has two. */
interface Subscription {
  call: ModelCatalogListener
}

const SOURCE_NAMES = { [QUILLSTEAD_CLOUD]: 'Quillstead Cloud model', [DEVICE_DIRECT]: 'Device direct-model' }

const logger = () => getLogger('ModelCatalog')

/** Answers nothing when the source fails. */
async function askSource(source: ModelCatalogSource, forceRefresh: boolean): Promise<readonly SourceModel[] | null> {
  try {
    return await source.load({ forceRefresh })
  } catch (error) {
    logger().error(`Failed to load the ${SOURCE_NAMES[source.id]} catalog`, error)
    return null
  }
}

async function settlesWithin(work: Promise<void>, waitMs: number): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const wait = new Promise<void>((resolve) => (timer = setTimeout(resolve, waitMs)))
  await Promise.race([work, wait])
  clearTimeout(timer)
}

/** Entries with the same selection are numbered from the second on. */
function assignOptionKeys(models: readonly SourceModel[]): ModelDescriptor[] {
  const counts = new Map<string, number>()
  return models.map((model) => {
    const key = baseOptionKey(model.selection)
    const count = counts.get(key) ?? 0
    counts.set(key, count + 1)
    return { ...model, optionKey: count === 0 ? key : `${key}:${count}` }
  })
}

/** Without the revision: lists keep their rows when a connection was only saved anew. */
function baseOptionKey(selection: ModelSelection): string {
  const { expectedRouteKind, connectionId, providerId, modelId, catalogModelId = '' } = selection
  return `model-selection:${JSON.stringify([expectedRouteKind, connectionId, providerId, modelId, catalogModelId])}`
}
