/*
 * Ties an extension market controller to the life of a Vue component. State flows one way: the
 * controller announces a change, the whole snapshot is replaced, and the computed refs derive from
 * it. Writes to the scene or the installed filter go to the controller and come back through the
 * next snapshot. It has to be called during setup, as it registers lifecycle hooks.
 */
import { computed, onBeforeUnmount, onMounted, type Ref, shallowRef, watch } from 'vue'
import { marketScheduler } from '../base/market-scheduler.ts'
import { onWindowFocus } from '../base/on-window-focus.ts'
import type { ExtensionMarketClient } from '../service/extension-market-client.ts'
import { createExtensionMarketController, type ExtensionMarketSnapshot } from './extension-market-controller.ts'
import type { NativeComponentRuntime } from './native-component.ts'

/** For the panel of the extension market. */
export function useExtensionMarket(
  market: ExtensionMarketClient,
  query: Readonly<Ref<string>>,
  openUrl: (url: string) => Promise<void>,
  native: Readonly<Ref<NativeComponentRuntime | undefined>>,
) {
  const controller = createExtensionMarketController(market, marketScheduler, openUrl, native.value)
  // Shallow, because the snapshot is replaced as a whole; changing a field inside it would update
  // nothing.
  const snapshot = shallowRef(controller.getSnapshot())
  const unsubscribe = controller.subscribe(() => (snapshot.value = controller.getSnapshot()))
  const read = <Name extends keyof ExtensionMarketSnapshot>(name: Name) => computed(() => snapshot.value[name])

  // The controller got only the value native had at creation, so later ones are handed over here.
  // Synchronous flushing lets it know before the code that made the change goes on.
  watch(native, (replacement) => void controller.replaceNative(replacement), { flush: 'sync' })
  watch(query, (text) => controller.setFilters({ query: text }), { flush: 'sync' })
  onMounted(() => {
    // The watcher above doesn't run for the initial query, so it is set here, before the first
    // refresh.
    controller.setFilters({ query: query.value })
    void controller.refresh()
  })
  onWindowFocus(() => void controller.focus())
  onBeforeUnmount(() => {
    // Unsubscribing first keeps anything announced during dispose from reaching the snapshot.
    unsubscribe()
    controller.dispose()
  })

  // The spread comes first, so the refs below win over controller members of the same name.
  return {
    ...controller,
    scene: computed({
      get: () => snapshot.value.scene,
      set: (scene) => controller.setFilters({ scene }),
    }),
    installedOnly: computed({
      get: () => snapshot.value.installedOnly,
      set: (installedOnly) => controller.setFilters({ installedOnly }),
    }),
    categories: read('categories'),
    items: read('items'),
    total: read('total'),
    loading: read('loading'),
    selected: read('selected'),
    connection: read('connection'),
    flow: read('flow'),
    features: read('features'),
    material: read('material'),
    installedSkill: read('installedSkill'),
    nativeState: read('nativeState'),
    busy: read('busy'),
    activeAction: read('activeAction'),
    error: read('error'),
    errorArea: read('errorArea'),
    authorizing: read('authorizing'),
    withdrawing: read('withdrawing'),
    needsMaterialization: read('needsMaterialization'),
    updateAvailable: read('updateAvailable'),
    nativePending: read('nativePending'),
    canManageTools: read('canManageTools'),
  }
}

/** What the parts of the panel get. */
export type ExtensionMarket = ReturnType<typeof useExtensionMarket>
