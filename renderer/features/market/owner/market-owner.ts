/*
 * Wraps the market's backends so that they work for one signed-in account and stop with it. The
 * identity is checked first, then one guard is made from the owner's signal and shared by every
 * wrapper below, so the parts end together. Requests go through methods or ask, calls that answer
 * at once through asserted, and notices through callback, which drops them silently after the end
 * instead of failing. The result has the shape of the backends, so it can be used in their place.
 */
import type { McpWatcher } from '../../plugins/index.ts'
import type { ExtensionMarketClient } from '../service/extension-market-client.ts'
import type { CapabilityMarket, MarketClient, MarketQuestion, SkillMarketRuntime } from './market-runtime.ts'
import { createOwnerGuard, type MarketOwnerSignal, type OwnerGuard } from './owner-guard.ts'

export type { MarketOwnerSignal }

/** What the market works with. It doesn't know by itself when its owner leaves. */
export type SkillMarketBackends = SkillMarketRuntime

/** For whom the market works: one account, as long as it is signed in. */
export interface MarketOwnerIdentity {
  readonly kind: string
  readonly accountId: string
  readonly loginSessionId: string
}

export interface MarketOwner {
  readonly runtime: SkillMarketRuntime
  /**
   * The guard itself, so others can watch for the end of this owner through the same signal the
   * runtime obeys.
   */
  readonly owner: MarketOwnerSignal
  /** Fails once the owner has left. */
  assertCurrent(): void
  close(): void
}

/**
 * Once the owner has left, every call fails, and so does each one that is still on its way: nothing of one account
 * reaches the screen of the next. Callbacks fall silent, and what was subscribed to is let go.
 */
export function createMarketOwner(
  backends: SkillMarketBackends,
  identity: MarketOwnerIdentity,
  ownerSignal: MarketOwnerSignal,
): MarketOwner {
  const { kind, accountId, loginSessionId } = identity
  // The declared types don't hold at runtime, and a blank text counts as missing: ' ' trims to
  // nothing and is refused.
  const isText = (value: unknown) => typeof value === 'string' && value.trim() !== ''
  if (![kind, accountId, loginSessionId].every(isText)) {
    throw new Error('Skill Market requires a complete owner identity')
  }
  const guard = createOwnerGuard(ownerSignal)
  return {
    runtime: guardRuntime(backends, guard),
    owner: guard,
    assertCurrent: guard.assertCurrent,
    close: guard.close,
  }
}

/**
 * Only what is named here gets into the runtime, so a new backend method needs its name added too.
 * Optional parts are spread in conditionally: a missing one leaves no key at all, and callers can
 * check for it.
 */
function guardRuntime(backends: SkillMarketBackends, guard: OwnerGuard): SkillMarketRuntime {
  const { extensionMarket, localMarket, presentation, archiveUpload, skillInstallation } = backends
  const { skillLibrary, skillAgentAccess, mcpAgentAccess, pluginDeviceManagement } = backends
  return {
    ...(extensionMarket && { extensionMarket: guardExtensionMarket(extensionMarket, guard) }),
    publicMarket: guard.methods(backends.publicMarket, 'listCategories', 'browse', 'inspect', 'recordView', 'install'),
    localMarket: {
      ...guard.methods(localMarket, 'listInstalled', 'inspect', 'reload', 'install', 'uninstall'),
      ...guard.methods(localMarket, 'importArchive', 'deleteLocal', 'readFile'),
    },
    capabilityMarket: guardCapabilityMarket(backends.capabilityMarket, guard),
    archive: guard.methods(backends.archive, 'pick'),
    client: guardClient(backends.client, guard),
    ...(presentation && { presentation }),
    ...(skillLibrary && {
      skillLibrary: guard.methods(skillLibrary, 'list', 'inspect', 'readResource', 'setAvailability'),
    }),
    ...(archiveUpload && {
      archiveUpload: {
        ...guard.methods(archiveUpload, 'pick', 'upload', 'observe', 'resume', 'list'),
        // What was picked has to be let go even in the end.
        release: (selection) => archiveUpload.release(selection),
        newCommandId: guard.asserted(() => archiveUpload.newCommandId()),
      },
    }),
    ...(skillInstallation && {
      skillInstallation: {
        ...guard.methods(skillInstallation, 'import', 'observe', 'resume', 'recover', 'readInstalled'),
        newCommandId: guard.asserted(() => skillInstallation.newCommandId()),
      },
    }),
    ...(skillAgentAccess && { skillAgentAccess: guard.methods(skillAgentAccess, 'read', 'enable', 'disable') }),
    ...(mcpAgentAccess && { mcpAgentAccess: guard.methods(mcpAgentAccess, 'read', 'save', 'setToolEnabled') }),
    ...(pluginDeviceManagement && {
      pluginDeviceManagement: {
        ...guard.methods(pluginDeviceManagement, 'read', 'install', 'setEnabled'),
        supports: guard.asserted((...target) => pluginDeviceManagement.supports(...target)),
      },
    }),
  }
}

/**
 * newCommandId answers at once, so it throws after the end where the requests reject. The arrow
 * function calls it on the market itself, which keeps its this.
 */
function guardExtensionMarket(market: ExtensionMarketClient, guard: OwnerGuard): ExtensionMarketClient {
  const { product, surface, skillMaterial } = market
  return {
    product,
    surface,
    ...guard.methods(market, 'list', 'inspect', 'setInstalled', 'reconcile', 'nativeMaterial'),
    ...guard.methods(market, 'connection', 'configureApiKey', 'configureResources', 'disconnect'),
    ...guard.methods(market, 'authorize', 'observeAuthorization', 'cancelAuthorization'),
    ...(skillMaterial && { skillMaterial: guard.methods(skillMaterial, 'install', 'observe', 'readInstalled') }),
    newCommandId: guard.asserted(() => market.newCommandId()),
  }
}

function guardCapabilityMarket(market: CapabilityMarket, guard: OwnerGuard): CapabilityMarket {
  const { nativeComponents, integrationConnections } = market
  return {
    ...guard.methods(market, 'listPlugins', 'setPluginEnabled', 'testPluginConnection'),
    ...guard.methods(market, 'installPluginRuntime', 'updatePluginRuntime'),
    ...guard.methods(market, 'listMcp', 'installMcp', 'addMcp', 'setMcpEnabled', 'setMcpTools', 'removeMcp'),
    ...guard.methods(market, 'testMcp', 'authorizeMcp', 'inspectMcp', 'updateMcpToolAccess'),
    // Asking through the guard makes both a late start and a start that is still under way fail
    // once the owner has left.
    watchMcp: (server, watcher, scope) =>
      guard.ask(() => {
        // The signal stops for whichever comes first, the owner's end or the watcher's own abort.
        // The callbacks are guarded as well, since a backend may still call them after the abort.
        const guardedWatcher: McpWatcher = {
          signal: AbortSignal.any([guard.signal, watcher.signal]),
          onSnapshot: guard.callback((snapshot) => watcher.onSnapshot(snapshot)),
          onError: guard.callback((error) => watcher.onError(error)),
        }
        return market.watchMcp(server, guardedWatcher, scope)
      }),
    ...(nativeComponents && { nativeComponents: guard.methods(nativeComponents, 'receipt', 'materialize') }),
    ...(integrationConnections && {
      integrationConnections: {
        ...guard.methods(integrationConnections, 'read', 'connect', 'disable'),
        newCommandId: guard.asserted(() => integrationConnections.newCommandId()),
      },
    }),
  }
}

/**
 * Three kinds of ending meet here: requests reject, asserted calls throw, and notices vanish, so
 * code that finishes late can report without having to catch anything.
 */
function guardClient(client: MarketClient, guard: OwnerGuard): MarketClient {
  const { hostedModels, systemPermissions } = client
  // A dialog can stay open longer than the sign-in lasts. Guarding the moment it is opened isn't
  // enough, so its answer is checked again when it comes.
  const guardAnswer = <Question extends MarketQuestion>(question: Question): Question => ({
    ...question,
    // Runs the caller's onConfirm only while the owner is there; afterwards the promise rejects
    // and the action isn't started.
    onConfirm: () => guard.ask(() => question.onConfirm()),
  })
  return {
    ...guard.methods(client, 'copyText', 'openExternalUrl'),
    ...guard.methods(client, 'getFigmaCanvasWriterStatus', 'installFigmaCanvasWriter'),
    notify: guard.callback((...notice) => client.notify(...notice)),
    trackEvent: guard.callback((...event) => client.trackEvent(...event)),
    trackFailure: guard.callback((...event) => client.trackFailure(...event)),
    confirmDelete: guard.asserted((question) => client.confirmDelete(guardAnswer(question))),
    confirmAction: guard.asserted((question) => client.confirmAction(guardAnswer(question))),
    ...(hostedModels && {
      hostedModels: {
        ...guard.methods(hostedModels, 'load'),
        snapshot: guard.asserted(() => hostedModels.snapshot()),
        subscribe: guard.asserted((listener) => {
          const unsubscribe = hostedModels.subscribe(guard.callback(listener))
          // Registers the backend's unsubscribe to run when the owner leaves, in case the
          // subscriber hasn't left by then.
          const forget = guard.subscribe(unsubscribe)
          // Leaving early takes the entry off the guard first, so unsubscribe doesn't run a second
          // time when the owner ends.
          return () => {
            forget()
            unsubscribe()
          }
        }),
      },
    }),
    ...(systemPermissions && { systemPermissions: guard.methods(systemPermissions, 'read', 'request', 'open') }),
  }
}
