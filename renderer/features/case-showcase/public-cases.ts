/*
 * Lists published cases and loads single ones from the service, with a cache in front of the
 * single ones. A load tries the cache first, then joins a request under way for the same id, and
 * otherwise asks the service and stores the answer. Trouble with the cache is logged and never
 * fails a load; an error of the service reaches the caller.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { CacheManager } from '../../shell/cache/cache-manager.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { BaseApiService } from '../../shell/http/api-service.ts'

/** A published case, as a card shows it. Its members come from the service, and are tested by whoever shows them. */
export interface PublicCase {
  readonly id: string
  readonly title?: unknown
  readonly tags?: unknown
  readonly cover?: unknown
  readonly updated_at?: unknown
}

export interface CaseReadOptions {
  /** Doesn't ask the cache. */
  forceRefresh?: boolean
  /** What the cache holds from another time doesn't count. */
  expectedUpdatedAt?: string
}

export interface CaseDependencies {
  api?: { get(caseId: string): Promise<JsonObject> }
  cache?: CaseCache
}

/**
 * An undefined record means a miss, and the load goes on to the service.
 */
export interface CaseCache {
  read(caseId: string, expectedUpdatedAt?: string): Promise<JsonObject | undefined>
  write(record: JsonObject): Promise<void>
}

export async function listPublicCases({ limit }: { limit: number }): Promise<readonly PublicCase[]> {
  const items = await caseApi.list(limit)
  // Entries that aren't objects with a string id are dropped without a word, so the result can be
  // shorter than the limit.
  return items.filter((item): item is JsonObject & PublicCase => isJsonObject(item) && typeof item.id === 'string')
}

export function loadPublicCase(caseId: string, options: CaseReadOptions = {}): Promise<JsonObject> {
  return fetchCaseShowcase(caseId, options)
}

/** Whoever asks for a case that is already on its way gets that one. */
export async function fetchCaseShowcase(
  caseId: string,
  { forceRefresh, expectedUpdatedAt }: CaseReadOptions = {},
  { api = caseApi, cache = caseCache }: CaseDependencies = {},
): Promise<JsonObject> {
  // The trimmed id is the key for both cache and requests, so ' a ' and 'a' share one load.
  const id = caseId.trim()
  if (!id) throw new Error('caseId is required')
  if (!forceRefresh) {
    const known = await cache.read(id, expectedUpdatedAt).catch(warnOf('read', id))
    if (known) return known
  }
  // A forced refresh skips the cache but still joins a request under way. Nothing is awaited
  // between this lookup and the `set` below, so two callers can't both begin one.
  const begun = requests.get(id)
  if (begun) return begun
  const request = api
    .get(id)
    .then(async (record) => {
      // Callers get the record after the attempt to store it, even when that attempt fails.
      await cache.write(record).catch(warnOf('write', id))
      return record
    })
    .finally(() => requests.delete(id))
  requests.set(id, request)
  return request
}

const requests = new Map<string, Promise<JsonObject>>()

function warnOf(step: 'read' | 'write', caseId: string) {
  // Returning undefined turns a failed read into a miss.
  return (error: unknown): undefined => {
    getLogger('CaseShowcase').warn(`${step} case showcase cache failed`, { caseId, error: messageOf(error) })
  }
}

class CaseShowcaseApi extends BaseApiService {
  constructor() {
    super('/v1/case-showcases')
  }

  async list(limit: number): Promise<readonly unknown[]> {
    const { data } = (await this.client.get(`${this.baseEndpoint}?${this.buildQuery({ limit })}`)) as {
      data: { items: readonly unknown[] }
    }
    return data.items
  }

  async get(caseId: string): Promise<JsonObject> {
    // Encoding keeps the id one segment of the path: 'a/b' becomes 'a%2Fb'.
    const { data } = (await this.getResource(this.baseEndpoint, encodeURIComponent(caseId))) as { data: JsonObject }
    return data
  }
}

const caseApi = new CaseShowcaseApi()
const records = new CacheManager({ namespace: 'case-showcases', enableSmartCleanup: false })

const caseCache: CaseCache = {
  async read(caseId, expectedUpdatedAt) {
    // A case that is known to be unchanged may be as old as it likes.
    const { data } = await records.get<JsonObject>(caseId, { allowStale: expectedUpdatedAt !== undefined })
    // With an expected time the match must be exact; a record without `updated_at` is then a miss.
    const isExpected = expectedUpdatedAt === undefined || data?.updated_at === expectedUpdatedAt
    return data && isExpected ? data : undefined
  },
  async write(record) {
    // A record without a string id is returned to the caller but not stored.
    if (typeof record.id === 'string') await records.set(record.id, record)
  },
}
