import {
  type ComponentReleaseSource,
  MARKET_MCP_COMPONENTS,
} from '@quillstead/native-device-host/components/component-releases'
import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import type { DeviceToolProviderRuntime } from '@quillstead/native-device-host/device-tools/provider-runtime'
import type {
  ProcessBootstrapBindings,
  ProcessBootstrapProvider,
} from '@quillstead/native-device-host/runtime/process-bootstrap'
import { deviceWorkspaceRoots } from '@quillstead/native-device-host/runtime/workspace-roots'
import type { BackendBridge } from '@quillstead/native-device-host/surfaces/backend-bridge'
import type { QuillsteadWorkspaceDomain } from './neighbours.ts'
import type { DeviceReconcilers, OwnerSlots } from './owner-slots.ts'

export interface ProcessBootstrapDependencies {
  slots: Pick<OwnerSlots, 'areDeviceToolsReady' | 'channelConnectors'>
  controlPlane: Pick<DeviceProductControlPlane, 'createProcessBootstrap'>
  workspaceDomain: Pick<QuillsteadWorkspaceDomain, 'listWorkspaces'>
  deviceToolProviders: Pick<DeviceToolProviderRuntime, 'bootstrapDescriptors'>
  backendBridge: Pick<BackendBridge, 'runtimeBinding'>
  releaseSource: ComponentReleaseSource
  reconcilers: { [Name in keyof DeviceReconcilers]: Pick<DeviceReconcilers[Name], 'captureBootstrapRevision'> }
}

/** Tells each device process at its start what this machine has to offer. */
export function createProcessBootstrapProvider({
  slots,
  controlPlane,
  workspaceDomain,
  deviceToolProviders,
  backendBridge,
  releaseSource,
  reconcilers,
}: ProcessBootstrapDependencies): ProcessBootstrapProvider {
  async function resolveLocalBindings(): Promise<ProcessBootstrapBindings> {
    const [workspaces, deviceProviders, desktopBridge] = await Promise.all([
      workspaceDomain.listWorkspaces(),
      slots.areDeviceToolsReady ? deviceToolProviders.bootstrapDescriptors() : [],
      backendBridge.runtimeBinding(),
    ])
    const componentReleases = await releaseSource.runtimeBootstrap(
      deviceProviders.map(({ id }) => id),
      { productId: 'quillstead', mcpComponents: MARKET_MCP_COMPONENTS },
    )
    // Nothing may come between these two: the revision stands for the very list that goes out.
    reconcilers.processCapabilities.captureBootstrapRevision()
    const { channelConnectors } = slots

    return {
      localResourceScope: 'trusted_host',
      terminalHost: null,
      desktopBridge,
      workspaceRoots: deviceWorkspaceRoots(workspaces),
      deviceProviders,
      channelConnectors,
      componentReleases,
    }
  }

  return async function processBootstrapProvider(request) {
    reconcilers.providers.captureBootstrapRevision()
    return controlPlane.createProcessBootstrap({ ...request, resolveLocalBindings })
  }
}
