/*
 * Reports whether computer and browser use work on this machine, and keeps the user's switch for
 * each. A status joins two sources: an obstacle worked out afresh at each call, and the stored
 * switch with its revision. Changes go straight to the switches, so they reach the next status
 * through these and not through a copy held here. Operations that would install, update or
 * describe a component reject, whereas the bootstrap list, the permissions and `close` resolve
 * with neutral answers.
 */
import type { ComponentHostClient } from '../components/component-host-client.ts'
import type { ComponentReleaseSource } from '../components/component-releases.ts'
import type { BrowserComponentRepository } from '../components/component-repositories.ts'
import { unavailable } from '../errors.ts'
import type { ComputerUseDriverRuntime, EmbeddedComputerUseDriver } from './computer-use-driver.ts'
import { createProviderSwitches, type ProviderSwitchStorage } from './provider-switches.ts'

export type DeviceTool = 'computer_use' | 'browser_use'

export interface DeviceToolProviderRuntimeOptions extends ProviderSwitchStorage {
  applicationVersion: string
  /** Whether this machine has an engine for websites. */
  canBrowse: () => boolean
  releaseSource: ComponentReleaseSource
  /** Asked at each use: the client changes with the account's device slot. */
  componentHostClient: () => ComponentHostClient | null
  browserComponents: BrowserComponentRepository
  computerUseDriver: ComputerUseDriverRuntime
  /** macOS only. */
  embeddedComputerUseDriver: EmbeddedComputerUseDriver | null
}

/** As pages read it. */
export interface DeviceToolProviderStatus {
  supported: boolean
  installed: boolean
  provisioned: boolean
  compatible: boolean
  enabled: boolean
  activation_pending: boolean
  /**
   * Handed back as `expectedRevision` when switching, so that a change based on an outdated view
   * fails. It is a string to compare, such as '0' before the first change and '1' after it.
   */
  configuration_revision: string
  /**
   * The application's own version while the tool can be used, otherwise null.
   */
  current_version: string | null
  update_available: boolean
  /** Why it can't be used. */
  error: string | null
}

export interface DeviceToolDescriptor {
  id: string
  [member: string]: unknown
}

export interface DeviceToolProgress {
  stage: string
  progress: number
  message: string
  loadedBytes?: number
  totalBytes?: number
}

export type ReportProgress = (progress: DeviceToolProgress) => void

export interface DeviceToolProviderRuntime {
  status(tool: DeviceTool): Promise<DeviceToolProviderStatus>
  /** Holds over restarts. A stale revision fails. */
  setEnabled(tool: DeviceTool, enabled: boolean, expectedRevision?: string): Promise<void>
  /** Installs the tool's component when it is missing; a changed one waits for `commitUpdate` or `rollBackUpdate`. */
  ensureInitialized(tool: DeviceTool, report: ReportProgress): Promise<{ changed: boolean; transactionId: string }>
  commitUpdate(tool: DeviceTool, transactionId: string, report: ReportProgress): Promise<void>
  rollBackUpdate(tool: DeviceTool, transactionId: string, report: ReportProgress): Promise<void>
  descriptor(tool: DeviceTool): Promise<DeviceToolDescriptor>
  invalidateDescriptor(tool: DeviceTool): void
  bootstrapDescriptors(): Promise<readonly DeviceToolDescriptor[]>
  /** A permission that nobody has observed is absent. */
  computerPermissions(): Promise<{ accessibility?: boolean; screen_recording?: boolean }>
  close(): Promise<{ stopped: boolean }>
}

export function createDeviceToolProviderRuntime(options: DeviceToolProviderRuntimeOptions): DeviceToolProviderRuntime {
  // Shared by the four component operations below; each call rejects with an error of its own.
  const refuse = unavailable('Computer and browser use')
  const switches = createProviderSwitches(options)

  // Null means that the tool can be used; a text is both the verdict and the message for the page.
  // Computer use is ruled out before `canBrowse` is asked, so a browser on the machine makes no
  // difference to it.
  function obstacleOf(tool: DeviceTool): string | null {
    if (tool === 'computer_use') return 'Computer use is not available in this version'
    return options.canBrowse() ? null : 'No Chromium, Chrome or Edge was found on this device'
  }

  return {
    async status(tool) {
      const error = obstacleOf(tool)
      const isThere = error === null
      // Read even when an obstacle stands, because the page still needs the true revision. The
      // stored choice isn't altered by the obstacle.
      const { enabled, revision } = await switches.read(tool)
      // With no browser and the switch on at revision '0', this gives `enabled: false`,
      // `current_version: null`, revision '0' and the reason in `error`. Once a browser is found,
      // the same stored switch yields `enabled: true` without any change by the user.
      return {
        supported: isThere,
        installed: isThere,
        provisioned: isThere,
        compatible: isThere,
        enabled: isThere && enabled,
        activation_pending: false,
        configuration_revision: revision,
        current_version: isThere ? options.applicationVersion : null,
        update_available: false,
        error,
      }
    },
    setEnabled: switches.change,
    ensureInitialized: refuse,
    commitUpdate: refuse,
    rollBackUpdate: refuse,
    descriptor: refuse,
    // `descriptor` rejects each time and nothing is cached, so there is nothing to forget.
    invalidateDescriptor() {},
    // Resolves to an empty list where `descriptor` rejects: having no tools to announce is a valid
    // answer, not a failure.
    bootstrapDescriptors: async () => [],
    // An empty object claims nothing: both permissions count as unobserved, which differs from
    // denied.
    computerPermissions: async () => ({}),
    // This runtime starts nothing, so it reports that nothing was stopped.
    close: async () => ({ stopped: false }),
  }
}
