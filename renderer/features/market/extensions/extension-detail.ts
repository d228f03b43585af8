import type { ExtensionMarketClient } from '../service/extension-market-client.ts'
import type { ExtensionConnection } from '../service/extension-connection.ts'
import type { ExtensionCatalogueEntry } from '../service/extension-records.ts'
import type { AuthorizationObserver } from './authorization-observer.ts'
import type { ExtensionActivity, ExtensionErrorArea, ExtensionMarketStore } from './extension-market-state.ts'
import { isOnCurrentRelease, type NativeComponentRuntime } from './native-component.ts'

/** The one application that is shown in full. */
export interface ExtensionDetail {
  /** Aborts when it closes, or another one opens. */
  signal(): AbortSignal
  open(entry: ExtensionCatalogueEntry): Promise<void>
  close(): void
  /** Fails when something of it can't be read. */
  reload(): Promise<void>
  /** One at a time; whatever comes of it, the application is read anew afterwards. */
  act(
    activity: ExtensionActivity,
    area: ExtensionErrorArea,
    step: (entry: ExtensionCatalogueEntry, signal: AbortSignal) => Promise<unknown>,
  ): Promise<void>
  /** Chooses what the next sign-in asks for. */
  setFeature(key: string, on: boolean): void
}

export function createExtensionDetail(
  market: ExtensionMarketClient,
  store: ExtensionMarketStore,
  native: () => NativeComponentRuntime | undefined,
  observer: () => AuthorizationObserver,
): ExtensionDetail {
  let shown = new AbortController()
  /** Counts loads and actions: what an earlier load brings is outdated. */
  let sequence = 0
  let hasChosenFeatures = false

  function close(): void {
    observer().stop()
    shown.abort()
    shown = new AbortController()
    hasChosenFeatures = false
    store.publish({
      selected: undefined,
      connection: undefined,
      flow: undefined,
      features: [],
      material: undefined,
      installedSkill: undefined,
      nativeState: undefined,
      busy: false,
      activeAction: undefined,
      error: '',
    })
  }

  async function reload(): Promise<void> {
    const { selected, flow } = store.state()
    if (!selected) return
    const { signal } = shown
    const load = ++sequence
    const observation = observer().token()

    const [entry, connection] = await Promise.all([
      market.inspect(selected.id, signal),
      market.connection(selected.id, signal),
    ])
    const [[material, installedSkill], nativeState] = await Promise.all([
      readSkill(market, entry, signal),
      entry.release.component_id ? native()?.read(entry, signal) : undefined,
    ])
    if (signal.aborted || load !== sequence) return
    const { items, features: chosen } = store.state()
    store.publish({
      selected: entry,
      connection,
      features: hasChosenFeatures ? keysOf(connection, chosen) : proposedFeatures(connection),
      material,
      installedSkill,
      nativeState,
      items: items.map((item) => (item.id === entry.id ? entry : item)),
    })
    const { authorization } = connection
    // Somebody has begun to sign in meanwhile, or the sign-in went on.
    if (authorization === undefined || store.state().flow !== flow || observer().token() !== observation) return
    observer().stop()
    store.publish({ flow: authorization ?? undefined })
    if (authorization && store.state().authorizing) observer().watch(authorization, true)
  }

  return {
    signal: () => shown.signal,
    close,
    reload,

    async open(entry) {
      close()
      const { signal } = shown
      store.publish({ selected: entry, busy: true, activeAction: 'load' })
      try {
        await reload()
      } catch (error) {
        if (!signal.aborted) store.report(error)
      }
      if (!signal.aborted) store.publish({ busy: false, activeAction: undefined })
    },

    async act(activeAction, area, step) {
      const { selected, busy } = store.state()
      if (!selected || busy) return
      const { signal } = shown
      sequence++
      store.publish({ busy: true, activeAction, error: '' })
      try {
        await step(selected, signal)
        if (!signal.aborted) await reload()
      } catch (error) {
        if (!signal.aborted) {
          store.report(error, area)
          // The first failure is the one to tell.
          await reload().catch(() => {})
        }
      }
      if (!signal.aborted) store.publish({ busy: false, activeAction: undefined })
    },

    setFeature(key, on) {
      const { connection, features, busy, authorizing } = store.state()
      if (busy || authorizing || !connection?.features.some((feature) => feature.key === key)) return
      hasChosenFeatures = true
      store.publish({ features: keysOf(connection, on ? [...features, key] : features.filter((one) => one !== key)) })
    },
  }
}

/** The last import of a skill, and the copy that the account has of it. */
async function readSkill(market: ExtensionMarketClient, entry: ExtensionCatalogueEntry, signal: AbortSignal) {
  const { skillMaterial } = market
  if (entry.kind !== 'skill' || !entry.available || !isOnCurrentRelease(entry) || !skillMaterial) return []
  return Promise.all([skillMaterial.observe(entry, signal), skillMaterial.readInstalled(entry, signal)] as const)
}

function proposedFeatures({ features, provider }: ExtensionConnection): string[] {
  const granted = features.filter((feature) => feature.granted)
  if (granted.length > 0) return granted.map(({ key }) => key)
  // There each of them reaches far into the user's life.
  return provider === 'google' ? [] : features.map(({ key }) => key)
}

/** In the connection's order. */
function keysOf({ features }: ExtensionConnection, chosen: readonly string[]): string[] {
  return features.flatMap(({ key }) => (chosen.includes(key) ? key : []))
}
