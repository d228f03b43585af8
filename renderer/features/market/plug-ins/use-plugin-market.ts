/*
 * Keeps the list of plug-ins, the one that is looked at and the state of the running action for a
 * Vue component, and carries out the user's wishes through the runtime it is given. A refresh
 * loads the list, `show` narrows and localizes it, and the computed values follow from it. Actions
 * pass through `act`, which admits one at a time, and refresh the list once they succeed. A
 * counter of loads decides whose answer still counts. It has to be called during a component's
 * setup.
 */
import { computed, ref, type Ref, shallowRef, watch } from 'vue'
import { type MessageKey, translate, useLocalizedText } from '../../../shell/text/translate.ts'
import type { DeviceToolUpdateProgress } from '../../device-tools/index.ts'
import {
  applyPluginIntegrationStatus,
  type CapabilityOperation,
  localizePluginCatalogEntry,
  type PluginIntegrationSnapshot,
  type PluginState,
} from '../../plugins/index.ts'
import { onReturn } from '../base/on-return.ts'
import { describeServerFailure } from '../mcp/server-texts.ts'
import type { CapabilityMarket, MarketClient, SkillMarketRuntime } from '../owner/market-runtime.ts'
import { isFoundBy, isListedBy, type PluginFilter } from './plugin-status.ts'
import { pluginConnectionStatusText } from './plugin-status-text.ts'

/** What this takes of the market's runtime. */
export interface PluginMarketRuntime extends Pick<SkillMarketRuntime, 'presentation'> {
  readonly capabilityMarket: Pick<
    CapabilityMarket,
    'listPlugins' | 'setPluginEnabled' | 'installPluginRuntime' | 'updatePluginRuntime' | 'testPluginConnection'
  >
  readonly client: Pick<MarketClient, 'notify' | 'confirmAction'>
}

export interface PluginMarketOptions {
  readonly runtime: PluginMarketRuntime
  readonly query: Readonly<Ref<string>>
  /**
   * Passed on to the market's calls. Putting another object in the ref loads the list again.
   */
  readonly scope: Readonly<Ref<object>>
  /** Leaves out what needs no component of this computer. */
  readonly nativeOnly?: Readonly<Ref<boolean>>
  /**
   * Narrows `visibleItems` alone; `items` and the counts of the filters still include what isn't
   * installed.
   */
  readonly installedOnly?: Readonly<Ref<boolean>>
}

export type PluginMarketAction = 'toggle' | 'test' | 'install' | 'update'

const FILTERS: readonly PluginFilter[] = ['all', 'enabled', 'available', 'attention']
const SOURCE = 'PluginMarketPanel'
const words = (key: MessageKey, { displayName: name }: PluginState) => translate(key, { name })

/** The built-in plug-ins: which there are, and what the user does with them. */
export function usePluginMarket({ runtime, query, scope, nativeOnly, installedOnly }: PluginMarketOptions) {
  const { capabilityMarket, client, presentation } = runtime
  const items = shallowRef<readonly PluginState[]>([])
  // Only the identifier is kept. `selected` looks it up in the current list, so an open plug-in
  // shows its new state after a load.
  const selectedId = ref('')
  const selectedConnectionId = ref('')
  const operation = shallowRef<CapabilityOperation>()
  const loading = ref(false)
  const pendingAction = ref<PluginMarketAction | ''>('')
  const busy = computed(() => pendingAction.value !== '')
  const error = ref('')
  const filter = ref<PluginFilter>('all')
  // Number of the latest load. A refresh remembers its own number and may change the state only
  // while the two are equal.
  let latestLoad = 0
  let hasOpenedInitial = false

  const selected = computed(() => items.value.find(({ id }) => id === selectedId.value))
  const filterOptions = computed(() =>
    FILTERS.map((id) => {
      // Counts ignore the search text and `installedOnly`, so they can be higher than the number
      // of entries in sight.
      const { length: count } = items.value.filter((plugin) => isListedBy(id, plugin))
      return { id, label: translate(`desktop.skillMarket.plugin.filters.${id}`, { count }) }
    }),
  )
  const visibleItems = computed(() =>
    items.value.filter(
      (plugin) =>
        (plugin.installed || !installedOnly?.value) &&
        isListedBy(filter.value, plugin) &&
        isFoundBy(query.value, plugin),
    ),
  )

  // Doesn't reject when loading fails, but keeps the text in `error`. If load 1 answers after load
  // 2 has begun, 1 is no longer the latest number, so its list, its failure and its end of loading
  // are all ignored.
  async function refresh(): Promise<void> {
    const load = ++latestLoad
    loading.value = true
    error.value = ''
    try {
      const listed = await capabilityMarket.listPlugins(scope.value)
      if (load === latestLoad) show(listed)
    } catch (failure) {
      if (load === latestLoad) error.value = describe(failure)
    } finally {
      if (load === latestLoad) loading.value = false
    }
  }

  // Takes over a new list and brings the selection in line with it. The order matters: `items` is
  // set first, because `selected` is computed from it.
  function show(listed: readonly PluginState[]): void {
    const wanted = listed.filter(({ connectionModes }) => !nativeOnly?.value || connectionModes.some(isNative))
    items.value = wanted.map(localizePluginCatalogEntry)
    const initial = items.value.find(({ name }) => name === presentation?.initialPluginId)
    // The flag is set even when the plug-in isn't in this list. A later load therefore doesn't
    // open it over what the user is looking at by then.
    if (presentation?.initialPluginId && !hasOpenedInitial) {
      hasOpenedInitial = true
      if (initial) openDetail(initial)
    }
    // A selected plug-in that is gone closes the detail. One that is still there but has lost the
    // chosen connection falls back to its active or default connection; otherwise the user's
    // choice survives the refresh.
    if (!selected.value) closeDetail()
    else if (!selected.value.connectionModes.some(({ id }) => id === selectedConnectionId.value)) {
      openDetail(selected.value)
    }
  }

  function openDetail({ id, activeConnectionId, defaultConnectionId }: PluginState): void {
    selectedId.value = id
    // An empty active identifier falls back to the default too, not just a missing one.
    selectedConnectionId.value = activeConnectionId || defaultConnectionId
  }

  function closeDetail(): void {
    selectedId.value = ''
    selectedConnectionId.value = ''
  }

  function describe(failure: unknown): string {
    // An `errorMessage` that is missing or answers an empty text leaves the wording to the general
    // description.
    return presentation?.errorMessage?.(failure) || describeServerFailure(failure)
  }

  /** One thing at a time: what is asked for meanwhile is dropped. */
  async function act(action: PluginMarketAction, work: () => Promise<void>): Promise<void> {
    // Nothing is awaited between this check and the next line, so two calls in a row can't both
    // get through.
    if (busy.value) return
    pendingAction.value = action
    error.value = ''
    try {
      await work()
    } catch (failure) {
      // The failure ends here, so callers get a promise that resolves and have to read `error`.
      // The action is released in `finally`, whether it worked or not.
      error.value = describe(failure)
      client.notify('error', error.value, SOURCE)
    } finally {
      pendingAction.value = ''
    }
  }

  // Runs inside `act`, which is what reports its failure to the user. The operation it keeps up to
  // date remains after the end, marked as terminal.
  async function update(plugin: PluginState): Promise<void> {
    // Merges a part into the operation, so fields that are left out keep their last value. A
    // report is dropped if the operation by now belongs to another plug-in.
    const observe = (part: Partial<CapabilityOperation>) => {
      if (operation.value?.target === plugin.id) operation.value = { ...operation.value, ...part }
    }
    // Has to come before the request, as `observe` drops reports while the target is not this
    // plug-in.
    operation.value = newUpdate(plugin)
    try {
      const status = await capabilityMarket.updatePluginRuntime(plugin, scope.value, (progress) =>
        observe(readProgress(progress)),
      )
      const activationPending = status.activation_pending === true
      const message = words(
        activationPending
          ? 'desktop.skillMarket.plugin.updateActivationPending'
          : 'desktop.skillMarket.plugin.updateSuccess',
        plugin,
      )
      // Waiting for activation leaves the progress where it was: after a last report of 40 it
      // stays 40, while a finished update goes to 100.
      const phase = activationPending ? { phase: 'activation_pending' } : { phase: 'complete', progress: 100 }
      observe({ ...phase, status: 'succeeded', message, result: { activationPending }, terminal: true })
      client.notify(activationPending ? 'warning' : 'success', message, SOURCE)
    } catch (failure) {
      const message = describe(failure)
      observe({ status: 'failed', phase: 'failed', progress: 100, error: message, message, terminal: true })
      // Passed on so that `act` sets `error` and notifies. The refresh below is skipped, which
      // would have cleared that text again.
      throw failure
    }
    await refresh()
  }

  // Catalogue texts are localized when a list is shown, so a change of language needs a new load
  // just as a change of scope does. The immediate run is the first load.
  watch([scope, useLocalizedText().localeRevision], refresh, { immediate: true })
  // The user may have switched a plug-in elsewhere.
  onReturn(refresh)

  return {
    items,
    selected,
    selectedConnectionId,
    operation,
    operationActive: computed(() => operation.value !== undefined && !operation.value.terminal),
    loading,
    busy,
    pendingAction,
    error,
    filter,
    filterOptions,
    visibleItems,

    refresh,
    openDetail,
    closeDetail,
    // An identifier that is no connection of the selected plug-in is ignored, as is any call while
    // nothing is selected.
    selectConnection(id: string) {
      if (selected.value?.connectionModes.some((mode) => mode.id === id)) selectedConnectionId.value = id
    },

    setEnabled: (plugin: PluginState, enabled: boolean, connectionId = plugin.defaultConnectionId) =>
      act('toggle', async () => {
        // Each report replaces the operation as a whole, unlike the merging in `update`.
        const observe = (next: CapabilityOperation) => void (operation.value = next)
        await capabilityMarket.setPluginEnabled(plugin, enabled, connectionId, scope.value, observe)
        const key = enabled ? 'desktop.skillMarket.plugin.enableSuccess' : 'desktop.skillMarket.plugin.disableSuccess'
        client.notify('success', translate(key), SOURCE)
        // Success has been told by now. Should this load fail, `refresh` keeps the failure to
        // itself and no error notice follows for a switch that worked.
        await refresh()
      }),

    testConnection: (plugin: PluginState, connectionId: string) =>
      act('test', async () => {
        // A connection that doesn't work comes back as a result and leads to a warning; only a
        // thrown failure reaches `act` as an error.
        const result = await capabilityMarket.testPluginConnection(plugin, connectionId, scope.value)
        if (result.ok) client.notify('success', translate('desktop.skillMarket.plugin.connectionReady'), SOURCE)
        else {
          const mode = plugin.connectionModes.find(({ id }) => id === connectionId)
          const { errorCode: lastErrorCode, message: lastError } = result
          // The outcome of this test takes the place of the error stored with the mode. Without a
          // matching mode or a text for it, the general sentence is used.
          const reason = pluginConnectionStatusText(mode && { ...mode, lastErrorCode, lastError })
          client.notify('warning', reason || translate('desktop.skillMarket.plugin.connectionUnavailable'), SOURCE)
        }
        await refresh()
      }),

    installRuntime: (plugin: PluginState) =>
      act('install', async () => {
        const status = await capabilityMarket.installPluginRuntime(plugin, scope.value)
        if (status.activation_pending) {
          client.notify('warning', words('desktop.skillMarket.plugin.installActivationPending', plugin), SOURCE)
        } else client.notify('success', words('desktop.skillMarket.plugin.installSuccess', plugin), SOURCE)
        await refresh()
      }),

    // Only asks. `act` begins with the confirmation, so an open question doesn't make the market
    // busy, and a confirmation during another action is dropped.
    updateRuntime(plugin: PluginState) {
      const { updateRequired, displayName: name, runtimeVersion, latestRuntimeVersion } = plugin
      const versions = { current: runtimeVersion || '—', latest: latestRuntimeVersion || '—' }
      const kind = updateRequired ? 'updateRequired' : 'updateConfirm'
      client.confirmAction({
        title: translate(`desktop.skillMarket.plugin.${kind}Title`, { name }),
        description: translate(`desktop.skillMarket.plugin.${kind}Description`, versions),
        okText: translate('desktop.skillMarket.plugin.update'),
        warning: updateRequired,
        // The question closes, and the operation tells how far it is.
        onConfirm: () => void act('update', () => update(plugin)),
      })
    },

    /** A list that is still on its way may be older. */
    acceptIntegrationSnapshot(snapshot: PluginIntegrationSnapshot) {
      // Outdates a refresh that is still running. That refresh will then no longer end `loading`
      // itself, which is why the next line does.
      latestLoad++
      loading.value = false
      // Builds a new array, because a shallow ref notices a replaced value and not a change inside
      // it. The snapshot's `pluginId` is compared with the name, not with `id`.
      items.value = items.value.map((plugin) =>
        plugin.name === snapshot.pluginId ? applyPluginIntegrationStatus(plugin, snapshot) : plugin,
      )
    },
  }
}

export type PluginMarket = ReturnType<typeof usePluginMarket>

const isNative = ({ runtimeKind }: PluginState['connectionModes'][number]) => runtimeKind === 'device_provider'

/**
 * The state before the first report. `target` is what later reports are matched by.
 */
function newUpdate({ id }: PluginState): CapabilityOperation {
  return {
    operationId: `plugin-update-${id}-${Date.now().toString(36)}`,
    kind: 'device_tool_update',
    target: id,
    status: 'running',
    phase: 'checking',
    progress: 0,
    message: '',
    error: '',
    result: {},
    details: {},
    terminal: false,
  }
}

/**
 * Turns a report into the part of an operation that it changes. A stage of `downloading` gives a
 * running status that isn't terminal; `complete` and `failed` are both terminal.
 */
function readProgress(update: DeviceToolUpdateProgress): Partial<CapabilityOperation> {
  const { stage, progress, message, loadedBytes, totalBytes } = update
  const status = stage === 'failed' ? 'failed' : stage === 'complete' ? 'succeeded' : 'running'
  // Spreading `false` adds nothing, so an unknown size leaves no key behind, while a size of 0 is
  // kept.
  const details = { ...(loadedBytes !== undefined && { loadedBytes }), ...(totalBytes !== undefined && { totalBytes }) }
  return { phase: stage, progress, message, status, details, terminal: status !== 'running' }
}
