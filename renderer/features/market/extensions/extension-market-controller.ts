/*
 * Joins the parts of one panel around a single store: list, detail, sign-in observer and actions
 * all write to it, and views read its snapshots and subscribe to changes. Detail and observer need
 * each other, so one of them gets the other through a function. The native runtime can be replaced
 * while the panel lives, which is why the parts ask for it anew instead of keeping it.
 */
import type { MarketScheduler } from '../base/market-scheduler.ts'
import type { ExtensionMarketClient } from '../service/extension-market-client.ts'
import type { ExtensionCatalogueEntry } from '../service/extension-records.ts'
import { createAuthorizationObserver } from './authorization-observer.ts'
import { createExtensionActions, type ExtensionActions } from './extension-actions.ts'
import { createExtensionCatalogue, type ExtensionFilters } from './extension-catalogue.ts'
import { createExtensionDetail } from './extension-detail.ts'
import { createExtensionMarketStore, type ExtensionMarketSnapshot } from './extension-market-state.ts'
import type { NativeComponentRuntime } from './native-component.ts'

export type { ExtensionMarketSnapshot }

/** One panel of the extension market: the list of applications, and the one that is open. */
export interface ExtensionMarketController extends ExtensionActions {
  /**
   * The same frozen object until the next change, so comparing identity is enough to notice one.
   */
  getSnapshot(): ExtensionMarketSnapshot
  /** The listener is called after each change. */
  subscribe(listener: () => void): () => void

  setFilters(filters: ExtensionFilters): void
  /** Loads the first page, or else the next one. */
  refresh(more?: boolean): Promise<void>
  /** The window has the focus again, and something may have changed. */
  focus(): Promise<void>

  open(entry: ExtensionCatalogueEntry): Promise<void>
  close(): void
  /**
   * Rejects on failure and leaves the error unreported, unlike open, so the caller has to handle
   * it.
   */
  reloadDetail(): Promise<void>
  setFeature(key: string, on: boolean): void
  replaceNative(native: NativeComponentRuntime | undefined): Promise<void>
  dispose(): void
}

export function createExtensionMarketController(
  market: ExtensionMarketClient,
  scheduler: MarketScheduler,
  openUrl: (url: string) => Promise<void>,
  native?: NativeComponentRuntime,
): ExtensionMarketController {
  // Reads the parameter at the time of the call, since replaceNative assigns it again.
  const currentNative = () => native
  const store = createExtensionMarketStore(currentNative)
  // The observer is declared on the next line, so this function must not be called while the
  // detail is being created.
  const detail = createExtensionDetail(market, store, currentNative, () => observer)
  const observer = createAuthorizationObserver(market, scheduler, store, detail)
  const catalogue = createExtensionCatalogue(market, scheduler, store, detail.close)
  const refreshCatalogue = () => catalogue.refresh()
  const dependencies = { market, store, detail, observer, native: currentNative, openUrl, refreshCatalogue }

  return {
    ...createExtensionActions(dependencies),
    getSnapshot: store.state,
    subscribe: store.subscribe,
    setFilters: catalogue.setFilters,
    refresh: catalogue.refresh,
    async focus() {
      const { busy, selected } = store.state()
      // What is running ends with a reload of its own.
      if (busy) return
      if (!selected) return catalogue.refresh()
      // Taken before the reload, because closing puts a new signal in its place. A failure that
      // arrives after that is dropped.
      const signal = detail.signal()
      await detail.reload().catch((error: unknown) => !signal.aborted && store.report(error))
    },

    open: detail.open,
    close: detail.close,
    reloadDetail: detail.reload,
    setFeature: detail.setFeature,
    async replaceNative(replacement) {
      if (replacement === native) return
      native = replacement
      const { selected } = store.state()
      // Opened from scratch, so that the native state comes from the new runtime.
      if (selected?.release.component_id) await detail.open(selected)
    },
    dispose() {
      // Has to precede the closing of the store, which would swallow the emptied state.
      detail.close()
      catalogue.dispose()
      store.close()
    },
  }
}
