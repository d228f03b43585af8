/*
 * Keeps the state behind the tool server panel and carries out what the user asks for. `refresh`
 * reads the list, and the selected server is followed through `access`, whose snapshots are
 * written back into selection and list. Installing, adding, switching, authorizing and removing go
 * through `act`, which lets one run at a time, reports its failure and has the list read again at
 * the end of the work. Changes of tool access take their own way through `access` and don't wait
 * for these.
 */
import { computed, ref, type Ref, shallowRef, watch } from 'vue'
import { memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { CapabilityOperation, McpServerConfig, McpServerRecord } from '../../plugins/index.ts'
import { onReturn } from '../base/on-return.ts'
import type { CapabilityMarket, MarketClient, SkillMarketRuntime } from '../owner/market-runtime.ts'
import { allowedTools, type McpToolMarket } from './mcp-tool-access-controller.ts'
import { isListedBy, type ServerFilter } from './server-health.ts'
import { describeServerFailure, descriptionOf, sourceOf } from './server-texts.ts'
import { useMcpToolAccess } from './use-mcp-tool-access.ts'

/** What this takes of the market's runtime. */
export interface McpMarketRuntime extends Pick<SkillMarketRuntime, 'presentation'> {
  readonly capabilityMarket: McpToolMarket &
    Pick<CapabilityMarket, 'listMcp' | 'installMcp' | 'addMcp' | 'setMcpEnabled' | 'removeMcp' | 'authorizeMcp'>
  readonly client: Pick<MarketClient, 'notify' | 'confirmDelete' | 'confirmAction' | 'openExternalUrl'>
}

export interface McpMarketOptions {
  readonly runtime: McpMarketRuntime
  readonly query: Readonly<Ref<string>>
  /**
   * A ref, because another scope makes the list load anew.
   */
  readonly scope: Readonly<Ref<object>>
  /** Those that came with a component are shown with it. */
  readonly excludeComponentBundles: boolean
  readonly installedOnly?: Readonly<Ref<boolean>>
}

export type McpMarketAction = 'install' | 'create' | 'toggle' | 'authorize' | 'remove'

const FILTERS: readonly ServerFilter[] = ['all', 'connected', 'available', 'attention']
const SOURCE = 'McpMarketPanel'

/** The tool servers of the agent: which there are, and what the user does with them. */
export function useMcpMarket({ runtime, query, scope, excludeComponentBundles, installedOnly }: McpMarketOptions) {
  const { capabilityMarket, client, presentation } = runtime
  // Only replacing the array is noticed, not a change within it.
  const items = shallowRef<readonly McpServerRecord[]>([])
  const selected = shallowRef<McpServerRecord>()
  const operation = shallowRef<CapabilityOperation>()
  const authorizationUrl = ref('')
  const loading = ref(false)
  const pendingAction = ref<McpMarketAction | ''>('')
  const busy = computed(() => pendingAction.value !== '')
  const error = ref('')
  const filter = ref<ServerFilter>('all')
  const setupOpen = ref(false)
  const setupItem = shallowRef<McpServerRecord>()
  // The address that was opened last. Progress may report the same one repeatedly, and it should
  // open once.
  let openedUrl = ''
  // The number of the newest load. An answer to an older one is dropped.
  let latestLoad = 0

  const access = useMcpToolAccess(capabilityMarket, selected, scope)
  const snapshot = computed(() => access.state.value.snapshot)
  /** The snapshot is that of the selected server. */
  const snapshotOf = ({ id }: McpServerRecord) => (id === selected.value?.id ? snapshot.value : undefined)

  const catalogueItems = computed(() =>
    items.value.filter(({ ownerType }) => !excludeComponentBundles || ownerType !== 'component_bundle'),
  )
  // Counted before the query and `installedOnly` apply, so the numbers stay the same while the
  // user types.
  const filterOptions = computed(() =>
    FILTERS.map((id) => {
      const { length: count } = catalogueItems.value.filter((server) => isListedBy(id, server, snapshotOf(server)))
      return { id, label: translate(`desktop.skillMarket.mcp.filters.${id}`, { count }) }
    }),
  )
  const visibleItems = computed(() => {
    const wanted = query.value.trim().toLocaleLowerCase()
    return catalogueItems.value.filter((server) => {
      const { displayName, transport, authType, installed } = server
      // Description and source are searched as they are shown, in the user's language.
      const texts = [displayName, descriptionOf(server), sourceOf(server), transport, authType]
      if (installedOnly?.value && !installed) return false
      // A query of blanks is trimmed to nothing, which each text includes, so it hides no server.
      if (!texts.some((text) => text.toLocaleLowerCase().includes(wanted))) return false
      return isListedBy(filter.value, server, snapshotOf(server))
    })
  })

  async function refresh(): Promise<void> {
    // If a second load starts while the first is under way, the first finds 1 where 2 is the
    // latest and touches neither list, error nor `loading`. Failures end up in `error` and aren't
    // thrown, so an action that ends with a refresh doesn't fail by it.
    const load = ++latestLoad
    loading.value = true
    error.value = ''
    try {
      const listed = await capabilityMarket.listMcp(scope.value)
      if (load !== latestLoad) return
      items.value = listed
      // Takes the fresh record of the same server. If it is gone from the list, the selection
      // ends.
      selected.value = listed.find(({ id }) => id === selected.value?.id)
    } catch (failure) {
      if (load === latestLoad) error.value = describe(failure)
    } finally {
      if (load === latestLoad) loading.value = false
    }
  }

  function describe(failure: unknown): string {
    // The host's own wording goes first. `||` also passes over an empty text.
    return presentation?.errorMessage?.(failure) || describeServerFailure(failure)
  }

  function succeed(message: string): void {
    client.notify('success', message, SOURCE)
  }

  /** One thing at a time: what is asked for meanwhile is dropped. Answers the failure, of which the user has been told. */
  async function act(action: McpMarketAction, work: () => Promise<void>): Promise<{ failure: unknown } | undefined> {
    // Nothing is awaited between this check and the next line, so two quick clicks can't both get
    // through. Dropped requests answer `undefined`, just as successful ones do.
    if (busy.value) return undefined
    pendingAction.value = action
    error.value = ''
    try {
      await work()
      return undefined
    } catch (failure) {
      error.value = describe(failure)
      // The dialog says it beside what was typed.
      if (!setupOpen.value) client.notify('error', error.value, SOURCE)
      return { failure }
    } finally {
      pendingAction.value = ''
    }
  }

  // Called with the progress of an installation or authorization. Once it carries an address, that
  // is opened without holding up the operation.
  function observe(next: CapabilityOperation): void {
    operation.value = next
    const url = memberOf(next.details, 'authorization_url')
    if (typeof url !== 'string' || !url.trim()) return
    authorizationUrl.value = url.trim()
    if (authorizationUrl.value === openedUrl) return
    openedUrl = authorizationUrl.value
    // Needs no `await`, as a failure to open is caught and told there.
    void openAuthorization()
  }

  async function openAuthorization(): Promise<void> {
    if (!authorizationUrl.value) return
    try {
      await client.openExternalUrl(authorizationUrl.value)
    } catch (failure) {
      client.notify('error', `${translate('desktop.skillMarket.mcp.authOpenFailed')} (${describe(failure)})`, SOURCE)
    }
  }

  async function install(server: McpServerRecord, environment: Readonly<Record<string, string>>): Promise<void> {
    await act('install', async () => {
      const result = await capabilityMarket.installMcp(server, environment, scope.value, observe)
      // Missing values count as a failure. Thrown before the dialog closes, they leave it open for
      // the user to fill in.
      if (result.missingEnvironment.length > 0) {
        const items = result.missingEnvironment.join(', ')
        throw new Error(translate('desktop.skillMarket.plugin.missingEnvironment', { items }))
      }
      setupOpen.value = false
      // Degraded means a warning in place of the success, but the list is read again either way.
      if (result.operation?.status === 'degraded') {
        const message = result.operation.message || translate('desktop.skillMarket.mcp.installDegraded')
        client.notify('warning', message, SOURCE)
      } else succeed(translate('desktop.skillMarket.mcp.installSuccess'))
      await refresh()
    })
  }

  // With a server the dialog installs that one, without it the user describes a server of their
  // own.
  function openSetup(server?: McpServerRecord): void {
    setupItem.value = server
    setupOpen.value = true
    error.value = ''
  }

  async function test(server: McpServerRecord): Promise<void> {
    // For the selected server the result has to reach the snapshot on display, so `access` runs
    // the test and keeps a failure in its state. For others a failure is thrown to the caller.
    if (server.id === selected.value?.id) await access.refreshTools()
    else await capabilityMarket.testMcp(server, scope.value)
  }

  function setToolAccess(toolNames: readonly string[], enabled: boolean): void {
    // What the user had in view when choosing. `apply` compares it with what is there once the
    // question is answered.
    const seen = snapshot.value
    const server = seen?.server ?? selected.value
    if (!server) return
    const apply = () => {
      const present = snapshot.value
      // Meanwhile another server may have been selected, or this one replaced. The choice was not
      // meant for that one, so it is dropped without a word.
      if (selected.value?.id !== server.id || present?.instanceId !== seen?.instanceId) return
      // Without a filter the choice turns "all tools" into a list. If the tools have changed since
      // the question, the user would settle something they have not seen, so they are warned and
      // nothing is saved.
      if (!server.toolFilterConfigured && present?.inventoryRevision !== seen?.inventoryRevision) {
        client.notify('warning', translate('desktop.skillMarket.mcp.access.conflict'), SOURCE)
      } else access.setTools(toolNames, enabled)
    }
    // With a filter in place nothing is converted, so there is no question.
    if (server.toolFilterConfigured) return apply()
    client.confirmAction({
      title: translate('desktop.skillMarket.mcp.access.chooseTools'),
      description: translate('desktop.skillMarket.mcp.access.convertAllDescription'),
      okText: translate('desktop.skillMarket.mcp.access.confirmSelection'),
      onConfirm: apply,
    })
  }

  // Also does the first load.
  watch(scope, refresh, { immediate: true })
  // What is looked at is always up to date, also in the list.
  watch(snapshot, (latest) => {
    // The snapshot may still be that of the server selected before, which must not overwrite the
    // new selection.
    if (!latest || latest.server.id !== selected.value?.id) return
    selected.value = latest.server
    items.value = items.value.map((item) => (item.id === latest.server.id ? latest.server : item))
  })
  // Servers come and go meanwhile.
  onReturn(refresh)

  return {
    items,
    selected,
    operation,
    operationActive: computed(() => operation.value !== undefined && !operation.value.terminal),
    authorizationUrl,
    loading,
    busy,
    pendingAction,
    error,
    filter,
    filterOptions,
    visibleItems,
    setupOpen,
    setupItem,
    setupMode: computed(() => (setupItem.value ? 'install' : 'custom')),
    access,
    snapshot,
    testing: computed(() => access.state.value.refreshing),
    snapshotOf,
    authorizedToolCount: computed(() => {
      // Counts only tools the server has now. Those that are allowed but gone are counted
      // separately below.
      const isAllowed = allowedTools(snapshot.value)
      return snapshot.value?.tools.filter(({ name }) => isAllowed(name)).length ?? 0
    }),
    unavailableToolCount: computed(() => access.tools.value.filter(({ available }) => !available).length),

    refresh,
    openDetail: (server: McpServerRecord) => void (selected.value = server),
    closeDetail: () => void (selected.value = undefined),
    openCustomDialog: () => openSetup(),
    closeSetup() {
      setupOpen.value = false
      // The dialog showed the failure, so it would be out of place once that is closed.
      error.value = ''
    },

    async requestInstall(server: McpServerRecord) {
      // Opening the dialog doesn't pass through `act`, so the check is needed here too.
      if (busy.value) return
      // Values the server needs have to be asked for first. With none, it is installed right away.
      if (server.requiredEnvironment.length > 0) openSetup(server)
      else await install(server, {})
    },
    install,

    async addCustom(typedName: string, config: McpServerConfig) {
      // People write names in words. Shown, they are words again.
      const name = typedName.trim().split(/\s+/).join('-')
      // The answer of `addMcp` isn't used: the new server is looked up by name in the list that
      // was just read. If that read failed, none is found, and the user gets the warning instead
      // of the success.
      await act('create', async () => {
        await capabilityMarket.addMcp(name, config, scope.value)
        setupOpen.value = false
        await refresh()
        selected.value = items.value.find((item) => item.name === name)
        // A program that has to be fetched first may take minutes.
        if (selected.value?.connected) succeed(translate('desktop.skillMarket.mcp.customSuccess'))
        else client.notify('warning', translate('desktop.skillMarket.mcp.installDegraded'), SOURCE)
      })
    },

    async setEnabled(server: McpServerRecord, enabled: boolean) {
      await act('toggle', async () => {
        await capabilityMarket.setMcpEnabled(server, enabled, scope.value)
        succeed(translate(enabled ? 'desktop.skillMarket.mcp.enableSuccess' : 'desktop.skillMarket.mcp.disableSuccess'))
        await refresh()
      })
    },

    remove(server: McpServerRecord) {
      client.confirmDelete({
        title: translate('desktop.skillMarket.mcp.removeTitle'),
        description: translate('desktop.skillMarket.mcp.removeDescription', { name: server.displayName }),
        async onConfirm() {
          // `act` catches the failure and hands it back, so that it can be thrown again below.
          const failed = await act('remove', async () => {
            await capabilityMarket.removeMcp(server, scope.value)
            succeed(translate('desktop.skillMarket.mcp.removeSuccess'))
            // Closes the details before the list is read, so that a removed server isn't shown
            // meanwhile.
            selected.value = undefined
            await refresh()
          })
          // Whoever asked the question learns that it didn't work. A request dropped because
          // another action runs ends here without a failure.
          if (failed) throw failed.failure
        },
      })
    },

    async authorize(server: McpServerRecord) {
      await act('authorize', async () => {
        // Both are forgotten, so that a second try opens the page again even if the address is the
        // same.
        authorizationUrl.value = ''
        openedUrl = ''
        await capabilityMarket.authorizeMcp(server, scope.value, observe)
        succeed(translate('desktop.skillMarket.mcp.authSuccess'))
        await refresh()
        // The tools may only be readable with the new authorization, so they are asked for after
        // it.
        await test(server)
      })
    },

    openAuthorization,
    test,
    setToolAccess,
  }
}

/**
 * Derived from what is returned above, so the two can't drift apart.
 */
export type McpMarket = ReturnType<typeof useMcpMarket>
