/*
 * Builds the agent's device runtime, the handler of its commands and the reconcilers that reload
 * it. `createAgentRuntime` resolves the binary and the current slot, binds that slot, and then
 * constructs the device, whose later account selections pass through the same `bindDeviceSlot`.
 * When the device reports ready, the reconcilers hear of it first and a startup milestone is
 * traced after that. The reconcilers are made apart from the device and look it up through
 * `slots.domains`, so they can exist before it does.
 */
import path from 'node:path'
import type { ComponentReleaseSource } from '@quillstead/native-device-host/components/component-releases'
import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import type { DeviceToolProviderRuntime } from '@quillstead/native-device-host/device-tools/provider-runtime'
import {
  BackgroundDeviceRuntime,
  type DeviceRuntimeStatus,
} from '@quillstead/native-device-host/runtime/background-device-runtime'
import { DeviceCapabilityGenerationReconciler } from '@quillstead/native-device-host/runtime/generation-reconciler'
import { loadPackagedOfficeRuntime } from '@quillstead/native-device-host/runtime/office-runtime'
import type { BackendBridge } from '@quillstead/native-device-host/surfaces/backend-bridge'
import type { ProductCapabilitySelectionRegistry } from '@quillstead/native-device-host/surfaces/capability-selection-registry'
import type { LocalOpenMethod } from '@quillstead/types/workspace-files'
import type { DeviceSlots } from './device-slots.ts'
import {
  type AgentRuntimeDeviceCommandHandler,
  type ArtifactMaterializer,
  createAgentRuntimeArtifactMaterializer,
  createAgentRuntimeDeviceCommandHandler,
  createArtifactWorkspaceFiles,
  createTerminalSessionDiagnostics,
  type LastingMemory,
  type QuillsteadWorkspaceDomain,
} from './neighbours.ts'
import type { DeviceReconcilers, OwnerSlots } from './owner-slots.ts'
import { createProcessBootstrapProvider } from './process-bootstrap.ts'
import type { SharedProjectWindows } from './shared-project-windows.ts'
import type { ShellStart } from './shell-start.ts'

/**
 * The whole object also goes to `createProcessBootstrapProvider`. A field that
 * `createAgentRuntime` doesn't read itself, such as `slots`, may still be needed there.
 */
export interface AgentRuntimeDependencies {
  slots: OwnerSlots
  deviceSlots: DeviceSlots
  resolveDeviceBinaryForStartup(): Promise<string>
  controlPlane: DeviceProductControlPlane
  workspaceDomain: QuillsteadWorkspaceDomain
  memory: LastingMemory
  backendBridge: BackendBridge
  capabilitySelections: ProductCapabilitySelectionRegistry
  deviceToolProviders: DeviceToolProviderRuntime
  releaseSource: ComponentReleaseSource
  reconcilers: DeviceReconcilers
  sharedProjectWindows: SharedProjectWindows
  createLocalPreviewUrl(filePath: string): string
  listLocalOpenAppsFor(filePath: string): Promise<readonly LocalOpenMethod[]>
  /** The page of the window in front. */
  preferredPageId(): number | null
  /** Takes down what stands when a later step fails. */
  unfinished: AsyncDisposableStack
}

export interface AgentRuntime {
  agentRuntimeDevice: BackgroundDeviceRuntime
  agentRuntimeCommands: AgentRuntimeDeviceCommandHandler
}

/** The agent's device, not started yet, and the handler of the pages' commands to it. */
export async function createAgentRuntime(
  shell: ShellStart,
  dependencies: AgentRuntimeDependencies,
): Promise<AgentRuntime> {
  const { host, logger, isDev, runtimeEnv, process: shellProcess } = shell
  const { controlPlane, backendBridge, deviceToolProviders, releaseSource, workspaceDomain } = dependencies
  const { deviceSlotsForStartup, currentDeviceSlot, bindDeviceSlot } = dependencies.deviceSlots
  // One object serves all three slot operations of the device. `adopted` and `released` are handed
  // on as bare functions below, so they must not depend on being called on `accountSlots`.
  const accountSlots = deviceSlotsForStartup()
  // Neither step needs the other, so they run together. If one fails, nothing has been bound yet.
  const [binaryPath, slot] = await Promise.all([dependencies.resolveDeviceBinaryForStartup(), currentDeviceSlot()])
  // Has to come before the construction below, which takes `runtimeRoot` and `deviceId` from this
  // slot.
  await bindDeviceSlot(slot, releaseSource)

  const agentRuntimeDevice = new BackgroundDeviceRuntime({
    deviceSlots: {
      // Binds the slot of the new account before the device learns of it. If binding fails, the
      // selection rejects and the device doesn't receive a slot that the rest of the shell hasn't
      // followed.
      async select(account) {
        const selected = await accountSlots.select(account)
        await bindDeviceSlot(selected, releaseSource)
        return selected
      },
      adopted: accountSlots.adopted,
      released: accountSlots.released,
    },
    officeRuntime: await loadPackagedOfficeRuntime({
      isDevelopment: isDev,
      binaryPath,
      resourcesRoot: host.app.resourcesRoot,
      runtimeRoot: runtimeEnv.runtimeRoot,
    }),
    binaryPath,
    runtimeRoot: slot.runtimeRoot,
    deviceId: slot.deviceId,
    controlPlane,
    desktopBridgeProvider: backendBridge.runtimeBinding,
    processBootstrapProvider: createProcessBootstrapProvider(dependencies),
  })
  // Registered directly after the construction, so a failure while the command handler is being
  // built, or in a later phase that shares this stack, detaches the device.
  dependencies.unfinished.defer(async () => void (await agentRuntimeDevice.detach()))
  // The listener is attached while the device hasn't started, so its first `ready` can't be
  // missed.
  agentRuntimeDevice.on('ready', (status) => deviceIsReady(shell, dependencies.reconcilers, status))

  // The members of `sharedProjectWindows` are spread first, so a field named below wins over one
  // of the same name. Terminal diagnostics are on in development, and otherwise when the variable
  // is exactly `1` after trimming: ` 1 ` switches them on, `true` doesn't.
  const agentRuntimeCommands = createAgentRuntimeDeviceCommandHandler({
    ...dependencies.sharedProjectWindows,
    runtime: agentRuntimeDevice,
    controlPlane,
    listProjectWorkspaces: workspaceDomain.listWorkspaces,
    deliverArtifactsToWorkspace: true,
    memory: dependencies.memory,
    artifactMaterializer: createArtifactMaterializer(shell, dependencies),
    resolveDeviceProviderDescriptors: deviceToolProviders.bootstrapDescriptors,
    terminalDiagnostics: createTerminalSessionDiagnostics({
      logRoot: runtimeEnv.logRoot,
      enabled: isDev || shellProcess.env.QUILLSTEAD_TERMINAL_SESSION_DIAGNOSTICS?.trim() === '1',
    }),
    logger,
    productCapabilitySelectionRegistry: dependencies.capabilitySelections,
    resolveSurfaceRenderer: dependencies.preferredPageId,
  })
  return { agentRuntimeDevice, agentRuntimeCommands }
}

/** What became ready after the running device's start reaches it by a reload. */
export function createDeviceReconcilers(
  slots: Pick<OwnerSlots, 'domains'>,
  logger: ShellStart['logger'],
): DeviceReconcilers {
  // Until the domains are in the slot, this reports a device that isn't ready, so a reconciler can
  // ask at any time without an exception.
  const runtimeStatus = () => slots.domains?.agentRuntimeDevice.status() ?? { ready: false }
  return {
    providers: new DeviceCapabilityGenerationReconciler({
      runtimeStatus,
      // Without domains the optional call gives undefined, which becomes `false`: nothing was
      // reloaded.
      reload: async () => (await slots.domains?.agentRuntimeCommands.reloadDeviceProviders()) ?? false,
      logger,
      logLabel: 'Device Provider generation',
    }),
    processCapabilities: new DeviceCapabilityGenerationReconciler({
      runtimeStatus,
      async reload() {
        if (!slots.domains) return false
        // Both owners are taken before the await, so the status below is read from the device that
        // belongs to the handler that reloaded, even if the slot is filled anew meanwhile.
        const { agentRuntimeCommands, agentRuntimeDevice } = slots.domains
        const reloaded = await agentRuntimeCommands.reloadDeviceProcessCapabilities()
        // A successful reload isn't enough here. It counts as applied when the device process also
        // reports its channel configuration as applied.
        return reloaded && agentRuntimeDevice.status().process.channelConfigurationApplied
      },
      logger,
      logLabel: 'Device process capability generation',
    }),
  }
}

/**
 * Runs on each `ready` event of the device, thus also when it becomes ready again after a restart.
 */
function deviceIsReady(shell: ShellStart, reconcilers: DeviceReconcilers, status: DeviceRuntimeStatus): void {
  const { startupTimingsMs, process: deviceProcess } = status
  reconcilers.providers.markRuntimeReady()
  // Unlike the providers, this reconciler is told whether the start itself already applied the
  // channel configuration.
  reconcilers.processCapabilities.markRuntimeReady({ bootstrapApplied: deviceProcess.channelConfigurationApplied })
  traceDevice(shell, 'device-product-active', status, { startupTimingsMs })
}

/** A milestone of the device process that runs now; each restart counts as a generation of its own. */
export function traceDevice(
  { trace, processStartedAtMs }: ShellStart,
  component: string,
  { process: { restartCount, localCoreDurationMs, productBootstrapSchema } }: DeviceRuntimeStatus,
  detail: object = {},
): void {
  // A `restartCount` of 0 gives generation 1, and 2 gives 3; the lower bound keeps a negative
  // count from going below 1. The start time is that of the shell process, so the milestone of a
  // restarted device is still measured from the application's start. In `detail`, the two values
  // from the status win over fields of the same name passed by the caller.
  trace({
    component,
    generation: Math.max(1, restartCount + 1),
    state: 'ready',
    startedAtMs: processStartedAtMs,
    blocking: false,
    detail: JSON.stringify({ ...detail, localCoreDurationMs, productBootstrapSchema }),
  })
}

function createArtifactMaterializer(
  { host, runtimeEnv: { userDataRoot } }: ShellStart,
  { workspaceDomain, createLocalPreviewUrl, listLocalOpenAppsFor }: AgentRuntimeDependencies,
): ArtifactMaterializer {
  // The cache, the workspace bindings and the files without a workspace each have their own folder
  // under `userDataRoot`. Changing one of these names leaves what was stored under the old one
  // behind.
  return createAgentRuntimeArtifactMaterializer({
    root: path.join(userDataRoot, 'agent-runtime-artifact-cache'),
    workspaceFiles: createArtifactWorkspaceFiles({
      stateRoot: path.join(userDataRoot, 'artifact-workspace-bindings'),
      standaloneRoot: path.join(userDataRoot, 'conversation-artifact-files'),
      listWorkspaces: workspaceDomain.listWorkspaces,
    }),
    shell: host.system,
    createPreviewUrl: createLocalPreviewUrl,
    listOpenMethods: listLocalOpenAppsFor,
    execFile: host.processes.run,
  })
}
