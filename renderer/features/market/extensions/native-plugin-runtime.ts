/*
 * Installs, reads and switches off components that belong to plug-ins the application lists.
 * Whether one is ready is decided by verify, which finds the plug-in and compares its material
 * with the published receipt for its target. Installing brings or updates the runtime, polls
 * verify while activation is pending, verifies once more and then enables the plug-in, unless its
 * connection needs an account. Removing only disables it.
 */
import { isAbortError } from '../../../shell/diagnostics/thrown-values.ts'
import type { PluginState } from '../../plugins/index.ts'
import { type MarketScheduler, throwIfOperationAborted, waitOneSecond } from '../base/market-scheduler.ts'
import type { SkillMarketRuntime } from '../owner/market-runtime.ts'
import type { ExtensionMarketClient } from '../service/extension-market-client.ts'
import type { NativeMaterialReceipt } from '../service/native-material.ts'
import type { ExtensionCatalogueEntry } from '../service/extension-records.ts'
import {
  componentError,
  isOnCurrentRelease,
  MAX_INSTALLATION_MS,
  type NativeComponentRuntime,
  NO_COMPONENT,
  stillInstalling,
} from './native-component.ts'

/** Components of the plug-ins that come with the application. */
export function createNativePluginRuntime(
  market: ExtensionMarketClient,
  scheduler: MarketScheduler,
  { capabilityMarket }: Pick<SkillMarketRuntime, 'capabilityMarket'>,
): NativeComponentRuntime {
  async function findPlugin({ kind, release }: ExtensionCatalogueEntry, signal: AbortSignal) {
    const { component_id: componentId, native_execution_profile: profile } = release
    const isPlugin = kind === 'plugin' && (profile === 'cli' || profile === 'embedded_runtime')
    // Without a component id the list stays empty; otherwise the search below would match
    // undefined with any plug-in that has no nativeComponentId.
    const plugins = isPlugin && componentId ? await capabilityMarket.listPlugins() : []
    throwIfOperationAborted(signal)
    return plugins.find(({ nativeComponentId }) => nativeComponentId === componentId)
  }

  async function resolve(entry: ExtensionCatalogueEntry, signal: AbortSignal): Promise<PluginState> {
    const plugin = await findPlugin(entry, signal)
    if (plugin) return plugin
    throw componentError('desktop.skillMarket.extension.component.unsupported', '当前客户端不支持此插件')
  }

  async function readPublished(entry: ExtensionCatalogueEntry, target: string | undefined, signal: AbortSignal) {
    // A plug-in without a target has nothing to look up, so the user is told to update the client
    // before the market is asked.
    if (!target) {
      throw componentError('desktop.skillMarket.extension.component.updateClient', '请更新客户端后安装')
    }
    try {
      const receipt = await market.nativeMaterial!(entry, target, signal)
      throwIfOperationAborted(signal)
      return receipt
    } catch (error) {
      // An abort goes through unchanged, so callers can still tell leaving from failing. Any other
      // error is wrapped, with the original as its cause.
      if (signal.aborted || isAbortError(error)) throw error
      const key = 'desktop.skillMarket.extension.component.unverified'
      throw componentError(key, '无法核对已发布组件，请刷新市场后重试', error)
    }
  }

  async function verify(entry: ExtensionCatalogueEntry, signal: AbortSignal) {
    const plugin = await resolve(entry, signal)
    const published = await readPublished(entry, plugin.nativeTarget, signal)
    return { plugin, ready: isPublished(plugin, published) }
  }

  async function waitUntilReady(entry: ExtensionCatalogueEntry, signal: AbortSignal): Promise<void> {
    const end = scheduler.now() + MAX_INSTALLATION_MS
    // Waits before it looks, as install has just found the component not ready. With looks that
    // take no time, they fall in seconds 1 to 120, and then it gives up.
    do {
      if (scheduler.now() >= end) throw stillInstalling()
      await waitOneSecond(scheduler, signal)
    } while (!(await verify(entry, signal)).ready)
  }

  return {
    async read(entry, signal) {
      if (!isOnCurrentRelease(entry)) return NO_COMPONENT
      const { plugin, ready } = await verify(entry, signal)
      // A plug-in that is on but has other material than the published one is reported as not
      // enabled.
      const enabled = ready && plugin.enabled
      return {
        ready,
        enabled,
        toolCount: plugin.discoveredToolCount,
        ...(ready && !enabled && canJustEnable(plugin) && { activationPending: true }),
      }
    },

    async install(entry, signal) {
      if (!isOnCurrentRelease(entry)) throw new Error('请先完成账号安装')
      const before = await verify(entry, signal)
      if (!before.ready) {
        // Calling through capabilityMarket[bring] keeps the method's receiver, which a detached
        // function would lose.
        const bring = before.plugin.installed ? 'updatePluginRuntime' : 'installPluginRuntime'
        const status = await capabilityMarket[bring](before.plugin)
        throwIfOperationAborted(signal)
        // Without a pending activation there is nothing to wait for, and the check below decides
        // right away.
        if (status.activation_pending) await waitUntilReady(entry, signal)
      }
      // The plug-in read at the start may be out of date by now, so both the decision and the call
      // to enable it use a new reading.
      const { plugin, ready } = await verify(entry, signal)
      if (!ready) {
        const key = 'desktop.skillMarket.extension.component.mismatch'
        throw componentError(key, '当前组件与已发布版本不一致，请重试安装')
      }
      // A plug-in that needs an account stays off, and the installation still succeeds.
      if (canJustEnable(plugin)) await capabilityMarket.setPluginEnabled(plugin, true, connectionIdOf(plugin))
    },

    async remove(entry, signal) {
      // Uses findPlugin rather than resolve, which would throw for an unsupported plug-in and so
      // hold up uninstalling.
      const plugin = await findPlugin(entry, signal)
      if (plugin) await capabilityMarket.setPluginEnabled(plugin, false, connectionIdOf(plugin))
    },
  }
}

/**
 * Id, version and archive digest all have to agree. A receipt with a bundle digest describes a
 * tool server, so it never fits a plug-in.
 */
function isPublished({ installed, nativeMaterial }: PluginState, published: NativeMaterialReceipt): boolean {
  return (
    installed &&
    nativeMaterial?.component_id === published.componentId &&
    nativeMaterial.version === published.version &&
    nativeMaterial.archive_sha256 === published.archiveSha256 &&
    !published.bundleSha256
  )
}

/**
 * The connection in use goes before the default, so enabling and disabling keep what is already
 * chosen.
 */
function connectionIdOf({ activeConnectionId, defaultConnectionId }: PluginState): string {
  return activeConnectionId || defaultConnectionId
}

/** Connections by an account want the user first. */
function canJustEnable(plugin: PluginState): boolean {
  // A connection id that matches no mode also answers no, so a plug-in with an unknown connection
  // isn't enabled on its own.
  const connection = plugin.connectionModes.find(({ id }) => id === connectionIdOf(plugin))
  return connection !== undefined && connection.runtimeKind !== 'integration'
}
