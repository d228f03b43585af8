/*
 * Builds one runtime for plug-ins and one for tool servers, and passes each call on to the one
 * that the entry's execution profile selects. Reading, installing and tool settings reject when
 * there is no runtime for the entry, whereas removing then simply resolves. Tool settings also
 * reject when the chosen runtime has none.
 */
import type { MarketScheduler } from '../base/market-scheduler.ts'
import type { SkillMarketRuntime } from '../owner/market-runtime.ts'
import type { ExtensionMarketClient } from '../service/extension-market-client.ts'
import type { ExtensionCatalogueEntry } from '../service/extension-records.ts'
import { componentError, type NativeComponentRuntime } from './native-component.ts'
import { createNativeMcpRuntime } from './native-mcp-runtime.ts'
import { createNativePluginRuntime } from './native-plugin-runtime.ts'

/** Hands each component to whoever runs its kind. Only desktops have components. */
export function createNativeComponentRuntime(
  market: ExtensionMarketClient,
  scheduler: MarketScheduler,
  runtime: Pick<SkillMarketRuntime, 'capabilityMarket'>,
): Required<NativeComponentRuntime> | undefined {
  // Both runtimes call nativeMaterial with a non-null assertion and rely on this check.
  if (market.surface !== 'desktop' || !market.nativeMaterial) return undefined
  const plugins = createNativePluginRuntime(market, scheduler, runtime)
  const servers = createNativeMcpRuntime(market, scheduler, runtime)

  // 'mcp_stdio' goes to the servers, which are undefined on a device without nativeComponents; any
  // other profile goes to the plug-ins, and no profile to neither.
  function findRuntime({ release }: ExtensionCatalogueEntry): NativeComponentRuntime | undefined {
    const profile = release.native_execution_profile
    return profile === 'mcp_stdio' ? servers : profile ? plugins : undefined
  }

  function runtimeFor(entry: ExtensionCatalogueEntry): NativeComponentRuntime {
    const found = findRuntime(entry)
    if (!found) throw new Error('Native runtime unavailable')
    return found
  }

  return {
    // Being async turns a throw of runtimeFor into a rejection, so callers have one way of failing
    // to handle.
    read: async (entry, signal) => runtimeFor(entry).read(entry, signal),
    install: async (entry, signal) => runtimeFor(entry).install(entry, signal),
    // What can't run here isn't here either.
    remove: async (entry, signal) => findRuntime(entry)?.remove(entry, signal),
    async setToolEnabled(entry, tool, enabled, signal) {
      const chosen = runtimeFor(entry)
      if (!chosen.setToolEnabled) {
        throw componentError('desktop.skillMarket.extension.component.noToolSettings', '当前组件不提供独立工具设置')
      }
      await chosen.setToolEnabled(entry, tool, enabled, signal)
    },
  }
}
