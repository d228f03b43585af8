/*
 * Assembles the runtime that offers the agent a browser and computer use on this machine. One set
 * of release settings feeds both the browser repository and the release source; the release source
 * in turn serves the managed driver and the provider runtime, and goes back to the caller. The
 * component host client is looked up through the shared slots at the time of use. Changes reported
 * by the embedded driver or by the provider runtime both end in onChange.
 */
import path from 'node:path'
import {
  type ComponentReleaseSource,
  createComponentReleaseSource,
} from '@quillstead/native-device-host/components/component-releases'
import {
  createBrowserComponentRepository,
  createManagedComponentRepository,
} from '@quillstead/native-device-host/components/component-repositories'
import { resolveDesktopComponentStorage } from '@quillstead/native-device-host/components/component-storage'
import {
  createEmbeddedComputerUseDriver,
  createManagedComputerUseDriver,
  readMacosHostIdentity,
} from '@quillstead/native-device-host/device-tools/computer-use-driver'
import type { InteractionStopStore } from '@quillstead/native-device-host/device-tools/interaction-stop-store'
import {
  createDeviceToolProviderRuntime,
  type DeviceToolProviderRuntime,
} from '@quillstead/native-device-host/device-tools/provider-runtime'
import type { AppUpdater } from '../owners/app-updater.ts'
import { computerUseHelperPath, type DesktopLocalState } from './neighbours.ts'
import type { OwnerSlots } from './owner-slots.ts'
import type { ShellStart } from './shell-start.ts'

export interface DeviceToolDependencies {
  slots: Pick<OwnerSlots, 'componentHostClient'>
  localState: DesktopLocalState
  appUpdater: Pick<AppUpdater, 'getInstallationId'>
  stopReceipts: InteractionStopStore
  /** What the running device knows of the tools is out of date. */
  onChange(): void
}

export interface DeviceTools {
  releaseSource: ComponentReleaseSource
  deviceToolProviders: DeviceToolProviderRuntime
}

/** The agent's hands on this machine: its browser and its control of other programs, which come as components. */
export function createDeviceTools(
  { host, isDev, resourcePath, runtimeEnv, process: shellProcess }: ShellStart,
  { slots, localState, appUpdater, stopReceipts, onChange }: DeviceToolDependencies,
): DeviceTools {
  const { runtimeRoot, appNamespace } = runtimeEnv
  const { platform, execPath } = shellProcess
  const { repositoryRoot } = resolveDesktopComponentStorage(runtimeRoot)
  // Shared by the browser repository and the release source, so that they agree on version,
  // installation, network access and permitted origins. Development origins are allowed only when
  // isDev is set.
  const source = {
    resourcePath,
    applicationVersion: host.app.version,
    installationId: appUpdater.getInstallationId,
    fetch: host.net.fetch,
    allowDevelopmentOrigins: isDev,
    developmentTrustStorePath: isDev
      ? path.join(host.app.appRoot, '../../.shared/desktop-component-trust-store.json')
      : '',
  }
  const browserComponents = createBrowserComponentRepository({ ...source, runtimeRoot })
  const releaseSource = createComponentReleaseSource({ ...source, stateRoot: repositoryRoot })
  const computerUseDriver = createManagedComputerUseDriver({
    repository: createManagedComponentRepository({
      componentId: 'cua-driver',
      executable: platform === 'win32' ? 'cua-driver.exe' : 'cua-driver',
      repositoryRoot,
      releaseSource,
    }),
  })
  // macOS gives its permissions to the application, not to a program that it starts.
  const embeddedComputerUseDriver =
    platform === 'darwin'
      ? createEmbeddedComputerUseDriver({
          hostBundleId: appNamespace,
          stopReceipts,
          onGenerationChange: onChange,
          // Read when the driver asks for it, not while the tools are being built.
          hostIdentity: () => readMacosHostIdentity(execPath),
        })
      : null

  const deviceToolProviders = createDeviceToolProviderRuntime({
    applicationVersion: host.app.version,
    canBrowse: host.views.available,
    canReachScreens: host.screen.available,
    // Within the arrow the name means the imported function, which still needs the resource path
    // and the process filled in.
    computerUseHelperPath: () => computerUseHelperPath(resourcePath, shellProcess),
    releaseSource,
    // A function, because the slot is empty until a device has been bound and gets another client
    // when a different device is bound; a client captured here would be stale.
    componentHostClient: () => slots.componentHostClient,
    browserComponents,
    computerUseDriver,
    embeddedComputerUseDriver,
    readAppLocalKv: localState.readAppLocalKv,
    writeAppLocalKv: localState.writeAppLocalKv,
    onSwitched: onChange,
  })
  return { releaseSource, deviceToolProviders }
}
