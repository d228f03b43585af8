/*
 * Carries out what the user does with the shown application: installing, signing in, configuring
 * and switching tools. What changes the application goes through `detail.act`, and what changes
 * only the sign-in goes through `attempt`, which keeps the busy flag and the error in the store
 * itself. Most actions first check the store and return silently if they don't apply. Each step
 * gets a signal, and once it is aborted, results no longer go to the store from here.
 */
import type { ExtensionMarketClient } from '../service/extension-market-client.ts'
import type { AuthorizationContext } from '../service/extension-operation.ts'
import type { ExtensionIdentity } from '../service/extension-connection.ts'
import type { ExtensionCatalogueEntry } from '../service/extension-records.ts'
import type { AuthorizationObserver } from './authorization-observer.ts'
import type { ExtensionDetail } from './extension-detail.ts'
import type { ExtensionMarketStore } from './extension-market-state.ts'
import { componentError, type NativeComponentRuntime } from './native-component.ts'

/** What the user can do with the application that is shown. What makes no sense at the moment does nothing. */
export interface ExtensionActions {
  /** Installs it, or uninstalls it when it is installed. */
  install(): Promise<void>
  update(): Promise<void>
  /** Brings what the account has installed onto this device. */
  completeInstallation(): Promise<void>
  retryWithdrawal(): Promise<void>

  /** Begins to sign the user in to the outside service. */
  authorize(context?: AuthorizationContext | Readonly<Record<string, string>>): Promise<void>
  /** Opens the page of the service again. */
  continueAuthorization(): Promise<void>
  cancel(): Promise<void>
  disconnect(identity?: ExtensionIdentity): Promise<void>
  configureApiKey(secret: string): Promise<void>
  configureResources(values: Readonly<Record<string, string>>): Promise<void>
  setToolEnabled(toolKey: string, on: boolean): Promise<void>
  /** Also goes on observing a sign-in. */
  refreshDetail(): Promise<void>
}

/**
 * What the actions work with. They keep no state of their own: what they know comes from `store`,
 * and `detail` supplies the signal of the shown application.
 */
export interface ExtensionActionDependencies {
  market: ExtensionMarketClient
  store: ExtensionMarketStore
  detail: ExtensionDetail
  observer: AuthorizationObserver
  /**
   * Asked anew at each use. Without a runtime, installing a component fails, while uninstalling
   * just skips the removal from this device.
   */
  native(): NativeComponentRuntime | undefined
  openUrl(url: string): Promise<void>
  /** Loads the list anew. */
  refreshCatalogue(): Promise<void>
}

export function createExtensionActions(dependencies: ExtensionActionDependencies): ExtensionActions {
  const { market, store, detail, observer, native, openUrl, refreshCatalogue } = dependencies

  async function installMaterial(entry: ExtensionCatalogueEntry, signal: AbortSignal): Promise<void> {
    // Needs an entry that already counts as installed for the account, so `installRelease` must
    // inspect it again before it comes here.
    if (!market.skillMaterial || !entry.installation.installed) throw new Error('Skill installation is unavailable')
    const { status } = await market.skillMaterial.install(entry, signal)
    // A conflict comes back as a normal answer, so it has to be turned into an error to be shown
    // as one.
    if (status === 'conflict') throw new Error('Skill version changed')
  }

  async function installComponent(entry: ExtensionCatalogueEntry, signal: AbortSignal): Promise<void> {
    // An application without a component has nothing to put on this device, and that counts as
    // success.
    if (!entry.release.component_id) return
    const runtime = native()
    if (!runtime) throw new Error('Native runtime unavailable')
    await runtime.install(entry, signal)
  }

  /** For the account first, then for this device. */
  async function installRelease(entry: ExtensionCatalogueEntry, signal: AbortSignal): Promise<void> {
    await market.setInstalled(entry, true, market.newCommandId(), signal)
    // The entry passed in still describes the time before the installation; the steps on this
    // device need the new one. If they fail, the account keeps the application, and
    // `completeInstallation` can do the rest.
    const installed = await market.inspect(entry.id, signal)
    await (entry.kind === 'skill' ? installMaterial : installComponent)(installed, signal)
  }

  async function uninstall(entry: ExtensionCatalogueEntry, signal: AbortSignal): Promise<void> {
    // Once the account no longer has it, nobody could remove what is left here.
    if (entry.release.component_id) await native()?.remove(entry, signal)
    await market.setInstalled(entry, false, market.newCommandId(), signal)
    // An application that is still available stays on display, ready to be installed again. One
    // that isn't has no place left in the market, so its detail closes and the list is loaded
    // anew.
    if (entry.available || signal.aborted) return
    detail.close()
    await refreshCatalogue()
  }

  /** Like `act`, for what changes the sign-in, but not the application. */
  async function attempt(
    activeAction: 'authorize' | 'cancel' | 'refresh',
    step: (signal: AbortSignal) => Promise<unknown>,
  ): Promise<void> {
    // A second action is dropped while one is running, not queued.
    if (store.state().busy) return
    // Taken once at the start, so the whole step belongs to the application that was shown then.
    const signal = detail.signal()
    store.publish({ busy: true, activeAction, error: '' })
    try {
      await step(signal)
    } catch (error) {
      // An abort means that another application may be shown, and neither this error nor the end
      // of the busy state may be written over it.
      if (!signal.aborted) store.report(error, activeAction === 'refresh' ? 'detail' : 'connection')
    }
    if (!signal.aborted) store.publish({ busy: false, activeAction: undefined })
  }

  async function openAuthorizationPage(): Promise<void> {
    const { authorizing, flow } = store.state()
    // Reads the flow from the store, so a new flow must be published before this is called.
    // Without a pending flow or an address it does nothing.
    if (authorizing && flow?.authorization_url) await openUrl(flow.authorization_url)
  }

  return {
    async install() {
      // Read before `act` starts, so that the name of the action and the branch taken within it
      // agree.
      const isInstalled = store.state().selected?.installation.installed
      await detail.act(isInstalled ? 'uninstall' : 'install', 'detail', async (entry, signal) => {
        // Checked inside, so a pending sign-in blocks both directions.
        if (store.state().authorizing) return
        if (isInstalled) await uninstall(entry, signal)
        else if (entry.available) await installRelease(entry, signal)
      })
    },

    async update() {
      const { updateAvailable, authorizing } = store.state()
      // An update is an installation of the newer release, with the same steps in the same order.
      if (updateAvailable && !authorizing) await detail.act('update', 'detail', installRelease)
    },

    completeInstallation: () =>
      detail.act('install', 'detail', (entry, signal) =>
        (entry.release.component_id ? installComponent : installMaterial)(entry, signal),
      ),

    // Lets the market reconcile the application by its id; nothing on this device is touched here.
    retryWithdrawal: () => detail.act('uninstall', 'detail', ({ id }, signal) => market.reconcile(id, signal)),

    async authorize(context = {}) {
      const { selected: entry, connection, features, authorizing } = store.state()
      // Signing in a bot asks for no features, so it may begin with none chosen; a user's sign-in
      // needs at least one.
      const isForBot = 'identity' in context && context.identity === 'bot'
      // An API key is saved by `configureApiKey`, so there is no page to sign in on.
      const canBegin = entry?.installation.installed && connection?.can_authorize && connection.method !== 'api_key'
      if (!canBegin || authorizing || (features.length === 0 && !isForBot)) return
      await attempt('authorize', async (signal) => {
        const wanted = isForBot ? [] : features
        const commandId = market.newCommandId()
        const flow = await market.authorize(entry, wanted, commandId, signal, context as AuthorizationContext)
        // The flow belongs to an application that is no longer shown, and publishing it would
        // attach it to the next one.
        if (signal.aborted) return
        store.publish({ flow })
        // Begins before the page opens, so the sign-in is still followed if opening it fails and
        // the user goes there another way.
        observer.watch(flow)
        // For an application of the user's own there is a code to scan instead.
        if (!connection.connection_mode) await openAuthorizationPage()
      })
    },

    // Opens the address of the pending flow again without beginning a new one; the observation
    // goes on untouched.
    continueAuthorization: () => attempt('authorize', openAuthorizationPage),

    async cancel() {
      const { flow } = store.state()
      if (!flow) return
      await attempt('cancel', async (signal) => {
        // Comes first, or else a look under way could publish the pending flow over the cancelled
        // one.
        observer.stop()
        const cancelled = await market.cancelAuthorization(flow.id, signal)
        if (signal.aborted) return
        store.publish({ flow: cancelled })
        await detail.reload()
      })
    },

    disconnect: (identity) =>
      detail.act('disconnect', 'connection', async (entry, signal) => {
        // Read within the action, so the revision sent is the one known when the request goes out.
        const account = store.state().connection?.connection
        if (account) await market.disconnect(entry, account.revision, signal, identity)
      }),

    async configureApiKey(secret) {
      const { selected, connection } = store.state()
      const canSave = connection?.method === 'api_key' && connection.can_authorize
      if (!canSave || !selected?.installation.installed) return
      // The market gets the revision that the user saw; 0 stands for no connection yet.
      const revision = connection.connection?.revision ?? 0
      await detail.act('save', 'connection', (entry, signal) => market.configureApiKey(entry, revision, secret, signal))
    },

    async configureResources(values) {
      const { selected, connection } = store.state()
      const account = connection?.connection
      const isConnected = connection?.resource_scope && account?.status === 'connected'
      if (!market.configureResources || !isConnected || !selected?.installation.installed) return
      await detail.act('save', 'connection', async (entry, signal) => {
        // The check above has made sure that the method exists, but the compiler can't carry that
        // into the callback.
        await market.configureResources!(entry, account.revision, values, signal)
        // The component is installed again from a freshly inspected entry, because the one at hand
        // dates from before the new values. Without a component this step does nothing.
        await installComponent(await market.inspect(entry.id, signal), signal)
      })
    },

    setToolEnabled: (toolKey, on) =>
      detail.act('save', 'tools', async (entry, signal) => {
        const runtime = native()
        // Unlike the other actions, this one throws if it doesn't apply: the switch was visible,
        // so the user has to learn that the tools have changed since.
        const canSet = entry.release.component_id && entry.installation.installed && store.state().canManageTools
        if (!canSet || !runtime?.setToolEnabled) {
          throw componentError('desktop.skillMarket.extension.component.toolsChanged', '工具状态已更新，请刷新后重试。')
        }
        await runtime.setToolEnabled(entry, toolKey, on, signal)
      }),

    async refreshDetail() {
      if (!store.state().selected) return
      await attempt('refresh', async (signal) => {
        // Reloads first, since the flow in the store may have ended or been replaced meanwhile.
        await detail.reload()
        const { authorizing, flow } = store.state()
        // Looks at once, without a pause. This also takes up an observation that gave up after its
        // last retry.
        if (!signal.aborted && authorizing && flow) observer.watch(flow)
      })
    },
  }
}
