/*
 * Joins what the machine offers with what the user wants into one status for each device tool.
 * `status` probes the machine through `findProvider` and reads the stored switch;
 * `bootstrapDescriptors` builds on it to list the usable tools. Changes go through the switches,
 * which check the revision, and then to `onSwitched`. No status is cached here, so a browser or
 * helper that appears later counts at the next call.
 */
import type { DeviceTool, DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import type { ComponentHostClient } from '../components/component-host-client.ts'
import type { ComponentReleaseSource } from '../components/component-releases.ts'
import type { BrowserComponentRepository } from '../components/component-repositories.ts'
import { unavailable } from '../errors.ts'
import type { ComputerUseDriverRuntime, EmbeddedComputerUseDriver } from './computer-use-driver.ts'
import { findProvider, type ProviderSources } from './provider-status.ts'
import { createProviderSwitches, type ProviderSwitchStorage } from './provider-switches.ts'

/**
 * Extends both sources so that the same object can be passed on whole to the switches and to
 * `findProvider`.
 */
export interface DeviceToolProviderRuntimeOptions extends ProviderSwitchStorage, ProviderSources {
  /**
   * Reported as the version of an installed tool, since the tools have none of their own here.
   */
  applicationVersion: string
  releaseSource: ComponentReleaseSource
  /** Asked at each use: the client changes with the account's device slot. */
  componentHostClient: () => ComponentHostClient | null
  browserComponents: BrowserComponentRepository
  computerUseDriver: ComputerUseDriverRuntime
  /** macOS only. */
  embeddedComputerUseDriver: EmbeddedComputerUseDriver | null
  /** The user has switched a tool on or off. */
  onSwitched: () => void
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
  /**
   * `enabled` in the answer means usable now: installed and switched on. A tool that is switched
   * on but not installed reads as false.
   */
  status(tool: DeviceTool): Promise<DeviceToolProviderStatus>
  /** Holds over restarts. A stale revision fails. */
  setEnabled(tool: DeviceTool, enabled: boolean, expectedRevision?: string): Promise<void>
  /** Installs the tool's component when it is missing; a changed one waits for `commitUpdate` or `rollBackUpdate`. */
  ensureInitialized(tool: DeviceTool, report: ReportProgress): Promise<{ changed: boolean; transactionId: string }>
  commitUpdate(tool: DeviceTool, transactionId: string, report: ReportProgress): Promise<void>
  rollBackUpdate(tool: DeviceTool, transactionId: string, report: ReportProgress): Promise<void>
  descriptor(tool: DeviceTool): Promise<DeviceToolDescriptor>
  invalidateDescriptor(tool: DeviceTool): void
  /**
   * Lists the tools whose status is enabled, in a fixed order; empty when there are none.
   */
  bootstrapDescriptors(): Promise<readonly DeviceToolDescriptor[]>
  /** A permission that nobody has observed is absent. */
  computerPermissions(): Promise<{ accessibility?: boolean; screen_recording?: boolean }>
  close(): Promise<{ stopped: boolean }>
}

export function createDeviceToolProviderRuntime(options: DeviceToolProviderRuntimeOptions): DeviceToolProviderRuntime {
  const refuse = unavailable('Computer and browser use')
  // Created once for the runtime, because changes wait for each other within one set of switches.
  // A set made per call would let two changes compare against the same revision and both succeed.
  const switches = createProviderSwitches(options)
  const tools: readonly DeviceTool[] = ['browser_use', 'computer_use']

  async function status(tool: DeviceTool): Promise<DeviceToolProviderStatus> {
    const { supported, installed, error } = await findProvider(tool, options)
    // Read even when the tool is not installed, because callers need the revision for their next
    // change.
    const { enabled, revision } = await switches.read(tool)
    return {
      supported,
      installed,
      provisioned: installed,
      compatible: installed,
      operation_ok: installed,
      enabled: installed && enabled,
      activation_pending: false,
      configuration_revision: revision,
      current_version: installed ? options.applicationVersion : null,
      update_available: false,
      error,
    }
  }

  return {
    status,
    async setEnabled(tool, enabled, expectedRevision) {
      // A stale revision throws here, so `onSwitched` is skipped. Without an expected revision the
      // change goes through unchecked.
      await switches.change(tool, enabled, expectedRevision)
      // Follows the write, so a listener that reads the status sees the new state. It also runs
      // when the tool already had the requested state, as the revision grows then too.
      options.onSwitched()
    },
    // They come with the system, so there is never one to install.
    ensureInitialized: async () => ({ changed: false, transactionId: '' }),
    commitUpdate: refuse,
    rollBackUpdate: refuse,
    // Answers for a tool that is switched off as well; the filter by status is in
    // `bootstrapDescriptors`.
    descriptor: async (tool) => ({ id: tool }),
    // Descriptors are built afresh at each call, so there is nothing to forget.
    invalidateDescriptor() {},
    async bootstrapDescriptors() {
      // The probes run side by side, yet the order of `tools` is kept. If one status fails, the
      // whole list fails.
      const states = await Promise.all(tools.map(async (id) => ({ id, ...(await status(id)) })))
      return states.filter(({ enabled }) => enabled).map(({ id }) => ({ id }))
    },
    async computerPermissions() {
      // X11 asks nobody.
      const isGranted = options.canReachScreens()
      // One observation answers for both permissions, so they can't differ.
      return { accessibility: isGranted, screen_recording: isGranted }
    },
    // This runtime starts no process, hence `stopped` is false.
    close: async () => ({ stopped: false }),
  }
}
