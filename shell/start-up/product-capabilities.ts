import type {
  DeviceToolProgress,
  DeviceToolProviderRuntime,
} from '@quillstead/native-device-host/device-tools/provider-runtime'
import type { DeviceTool } from '@quillstead/types/device-tools'
import { compactError } from '../environment/shared-helpers.ts'
import { type DeviceChannelConnector, resolveDeviceChannelConnectors } from './neighbours.ts'
import { onceSuccessful } from './once-successful.ts'
import type { OwnerSlots } from './owner-slots.ts'
import type { ShellStart } from './shell-start.ts'

export interface ProductCapabilityDependencies {
  slots: OwnerSlots
  emitToRenderer(event: string, payload: unknown): unknown
}

export type ProductCapability = 'keepAwake' | 'figma' | 'computerRuntime' | 'browserRuntime' | 'channelConnectors'
export type CapabilityReadiness = { state: 'ready' } | { state: 'degraded'; reasonCode: string }
export type ProductCapabilityReadiness = Readonly<Record<ProductCapability, CapabilityReadiness>>

export interface ProductCapabilities {
  /** Never fails: what can't be had is degraded, for the life of the process. */
  initializeProductCapabilitiesForStartup(): Promise<ProductCapabilityReadiness>
  resolveDeviceChannelConnectorsForStartup(): Promise<readonly DeviceChannelConnector[]>
}

export function createProductCapabilities(
  { host, logger, isDev, resourcePath, runtimeEnv, ready, process: { env } }: ShellStart,
  { slots, emitToRenderer }: ProductCapabilityDependencies,
): ProductCapabilities {
  let readiness: Promise<ProductCapabilityReadiness> | null = null

  const channelConnectors = onceSuccessful(async () => {
    try {
      const connectors = await resolveDeviceChannelConnectors({
        isDevelopment: isDev,
        desktopRoot: host.app.appRoot,
        packagedRoot: resourcePath('resources/agent-runtime-channel-connectors'),
        installRoot: `${runtimeEnv.runtimeRoot}/agent-runtime-channel-connectors/installation`,
        environment: env,
      })
      slots.channelConnectors = Object.freeze([...connectors])
      if (connectors.length > 0) slots.domains?.reconcilers.processCapabilities.markCapabilityReady()
      return slots.channelConnectors
    } catch (error) {
      logger.warn('[startup:capability] Device Channel Connector is degraded', compactError(error))
      throw error
    }
  })

  async function initialize(): Promise<ProductCapabilityReadiness> {
    await ready
    const capabilities: [ProductCapability, () => Promise<unknown>][] = [
      ['keepAwake', () => requireDomains().keepAwake.initialize()],
      ['figma', startFigmaWriter],
      ['computerRuntime', initializeComputerUse],
      ['browserRuntime', initializeBrowserUse],
      ['channelConnectors', channelConnectors.get],
    ]
    const outcomes = await Promise.all(
      capabilities.map(async ([name, start]) => [name, await outcomeOf(name, start)] as const),
    )
    return Object.freeze(Object.fromEntries(outcomes)) as ProductCapabilityReadiness
  }

  async function outcomeOf(name: ProductCapability, start: () => Promise<unknown>): Promise<CapabilityReadiness> {
    try {
      await start()
      return { state: 'ready' }
    } catch (error) {
      const code = error instanceof Error && 'code' in error ? error.code : null
      // What this version lacks is missing at every start.
      const tell = code === 'CAPABILITY_UNAVAILABLE' ? logger.info : logger.warn
      tell(`[startup:capability] ${name} is degraded`, compactError(error))
      return { state: 'degraded', reasonCode: code ? String(code) : 'CAPABILITY_STARTUP_FAILED' }
    }
  }

  async function startFigmaWriter(): Promise<void> {
    await requireDomains().figmaCompanionInstaller.install()
    await slots.figmaCanvasWriter?.start()
  }

  async function initializeComputerUse(): Promise<void> {
    const { deviceToolProviders, reconcilers } = requireDomains()
    await initializeTool(deviceToolProviders, 'computer_use', 'computer-initial')
    slots.areDeviceToolsReady = true
    reconcilers.providers.markCapabilityReady()
  }

  async function initializeBrowserUse(): Promise<void> {
    const { deviceToolProviders, reconcilers } = requireDomains()
    const hasChanged = await initializeTool(deviceToolProviders, 'browser_use', 'browser-initial')
    if (hasChanged) reconcilers.providers.markCapabilityReady()
  }

  /** Answers whether a new component was taken over. */
  async function initializeTool(
    providers: DeviceToolProviderRuntime,
    tool: DeviceTool,
    operation: string,
  ): Promise<boolean> {
    const operationId = `${operation}-${Date.now().toString(36)}`
    const report = (progress: DeviceToolProgress) =>
      emitToRenderer('device-tool-provider-update-progress', { ...progress, operationId, tool, background: true })

    const { changed, transactionId } = await providers.ensureInitialized(tool, report)
    providers.invalidateDescriptor(tool)
    if (!changed) return false
    try {
      // A browser that can't even describe itself isn't kept.
      if (tool === 'browser_use') await providers.descriptor(tool)
      await providers.commitUpdate(tool, transactionId, report)
      return true
    } catch (error) {
      await providers.rollBackUpdate(tool, transactionId, report).catch((failure) => {
        logger.warn(`[startup:capability] ${tool} could not be rolled back`, compactError(failure))
      })
      providers.invalidateDescriptor(tool)
      throw error
    }
  }

  function requireDomains(): NonNullable<OwnerSlots['domains']> {
    if (!slots.domains) throw new Error('Agent Runtime Device domain is not initialized')
    return slots.domains
  }

  return {
    initializeProductCapabilitiesForStartup: () => (readiness ??= initialize()),
    resolveDeviceChannelConnectorsForStartup: channelConnectors.get,
  }
}
