import { statusOf } from '../../../shell/diagnostics/thrown-values.ts'
import type { PresentationTemplate, TemplateJob, TemplateList, TemplatePreview } from './template-records.ts'

/** What is kept of the service's answers, by kind. */
interface CachedValues {
  catalog: TemplateList<PresentationTemplate>
  jobs: TemplateList<TemplateJob>
  preview: TemplatePreview
}

interface CacheEntry<Value = CachedValues[keyof CachedValues]> {
  readonly value: Value
  readonly storedAt: number
  readonly identity: string
}

export const TEMPLATE_LIBRARY_CACHE_TTL_MS = 60_000
export const TEMPLATE_LIBRARY_CACHE_ENTRIES = 64

/** By the service that answered, in the order in which they were last used. */
const caches = new WeakMap<object, Map<string, CacheEntry>>()

/** Lets the library show at once what it showed a moment ago. The identity says for whom it was read. */
export const presentationTemplateReadCache = {
  read<Kind extends keyof CachedValues>(
    catalog: object,
    identity: string,
    kind: Kind,
    key: string,
  ): CacheEntry<CachedValues[Kind]> | undefined {
    const entries = caches.get(catalog)
    const id = JSON.stringify([identity, kind, key])
    const entry = entries?.get(id)
    if (!entries || !entry) return undefined
    entries.delete(id)
    if (isOld(entry)) return undefined
    entries.set(id, entry)
    return entry as CacheEntry<CachedValues[Kind]>
  },

  write<Kind extends keyof CachedValues>(
    catalog: object,
    identity: string,
    kind: Kind,
    key: string,
    value: CachedValues[Kind],
  ): void {
    const entries = caches.get(catalog) ?? new Map<string, CacheEntry>()
    caches.set(catalog, entries)
    for (const [id, entry] of entries) if (isOld(entry)) entries.delete(id)
    const id = JSON.stringify([identity, kind, key])
    entries.delete(id)
    entries.set(id, { value, storedAt: Date.now(), identity })
    for (const oldest of entries.keys()) {
      if (entries.size <= TEMPLATE_LIBRARY_CACHE_ENTRIES) break
      entries.delete(oldest)
    }
  },

  invalidate(catalog: object, identity: string): void {
    const entries = caches.get(catalog)
    for (const [id, entry] of entries ?? []) if (entry.identity === identity) entries?.delete(id)
  },

  /** Then nothing that was read may show any more. */
  isAccessFailure: (error: unknown): boolean => [401, 403, 404].includes(statusOf(error) ?? 0),
}

function isOld({ storedAt }: CacheEntry): boolean {
  return Date.now() - storedAt >= TEMPLATE_LIBRARY_CACHE_TTL_MS
}
