/*
 * Loads the application list page by page and writes it to the shared store. Each load that starts
 * and each filter change cancels what was under way before, so a slow answer can't overwrite a
 * newer one. Filters go into the store first and are read back from there when a page is asked
 * for.
 */
import type { MarketScheduler } from '../base/market-scheduler.ts'
import type { ExtensionMarketClient } from '../service/extension-market-client.ts'
import type { ExtensionMarketState, ExtensionMarketStore } from './extension-market-state.ts'

export type ExtensionFilters = Partial<Pick<ExtensionMarketState, 'query' | 'scene' | 'installedOnly'>>

/** The list of applications, page by page. */
export interface ExtensionCatalogue {
  /** Loads the first page, or else the next one. */
  refresh(more?: boolean): Promise<void>
  setFilters(filters: ExtensionFilters): void
  dispose(): void
}

const TYPING_PAUSE_MS = 200

export function createExtensionCatalogue(
  market: ExtensionMarketClient,
  scheduler: MarketScheduler,
  store: ExtensionMarketStore,
  closeDetail: () => void,
): ExtensionCatalogue {
  let request = new AbortController()
  let cancelPause: (() => void) | undefined
  /** Whether there is a page that another one could follow. */
  let hasPage = false
  let isDisposed = false

  /** Only the latest request counts. */
  function beginAnew(): AbortSignal {
    cancelPause?.()
    request.abort()
    request = new AbortController()
    return request.signal
  }

  /** The detail's errors stay: they have nothing to do with the list. */
  const withoutError = () => !store.state().selected && { error: '' }

  async function refresh(more = false): Promise<void> {
    const { items: loaded, total: known, loading, scene, query, installedOnly } = store.state()
    // Asking for more during a load is dropped, since it would abort that load. With 50 of 120
    // loaded it goes on, with 120 of 120 it stops.
    if (isDisposed || (more && (!hasPage || loading || loaded.length >= known))) return
    const signal = beginAnew()
    store.publish({ loading: true, ...withoutError() })
    try {
      const offset = more ? loaded.length : 0
      const filter = { keyword: query.trim(), installedOnly, offset, ...(scene && { scene }) }
      const { items, total, categories } = await market.list(filter, signal)
      if (signal.aborted) return
      // Entries can shift between pages while the user scrolls, so the ones that are loaded
      // already are left out of the next page.
      const ids = new Set(more ? loaded.map(({ id }) => id) : [])
      const added = items.filter(({ id }) => !ids.has(id))
      // Asking on would never end.
      hasPage = !more || added.length > 0 || total <= loaded.length
      if (!hasPage) throw new Error('Application page did not advance')
      store.publish({ categories, total, items: more ? [...loaded, ...added] : items })
    } catch (error) {
      if (!signal.aborted && !store.state().selected) store.report(error)
    } finally {
      // A superseded request leaves this flag to its successor, which has set it to true.
      if (!signal.aborted) store.publish({ loading: false })
    }
  }

  return {
    refresh,
    setFilters(filters) {
      const before = store.state()
      const next = { query: before.query, scene: before.scene, installedOnly: before.installedOnly, ...filters }
      const isOtherList = next.scene !== before.scene || next.installedOnly !== before.installedOnly
      if (!isOtherList && next.query === before.query) return
      beginAnew()
      // The old items stay in the store until the new first page arrives, and their number would
      // be a wrong offset for the new filters.
      hasPage = false
      if (isOtherList) closeDetail()
      // Already true during the typing pause, because the aborted request no longer touches it.
      store.publish({ ...next, loading: true, ...withoutError() })
      if (isOtherList) void refresh()
      else cancelPause = scheduler.schedule(TYPING_PAUSE_MS, () => void refresh())
    },
    dispose() {
      isDisposed = true
      cancelPause?.()
      request.abort()
    },
  }
}
