import type { ComponentHostClient } from '../components/component-host-client.ts'
import type { ComponentReleaseSource } from '../components/component-releases.ts'
import type { BrowserComponentRepository } from '../components/component-repositories.ts'
import { unavailable } from '../errors.ts'
import type { ComputerUseDriverRuntime, EmbeddedComputerUseDriver } from './computer-use-driver.ts'

export type DeviceTool = 'computer_use' | 'browser_use'

export interface DeviceToolProviderRuntimeOptions {
  releaseSource: ComponentReleaseSource
  /** Asked at each use: the client changes with the account's device slot. */
  componentHostClient: () => ComponentHostClient | null
  browserComponents: BrowserComponentRepository
  computerUseDriver: ComputerUseDriverRuntime
  /** macOS only. */
  embeddedComputerUseDriver: EmbeddedComputerUseDriver | null
  readAppLocalKv: (key: string, fallback: unknown) => Promise<unknown>
  writeAppLocalKv: (key: string, value: unknown) => Promise<unknown>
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

export function createDeviceToolProviderRuntime(_options: DeviceToolProviderRuntimeOptions): DeviceToolProviderRuntime {
  const refuse = unavailable('Computer and browser use')
  return {
    ensureInitialized: refuse,
    commitUpdate: refuse,
    rollBackUpdate: refuse,
    descriptor: refuse,
    invalidateDescriptor() {},
    bootstrapDescriptors: async () => [],
    computerPermissions: async () => ({}),
    close: async () => ({ stopped: false }),
  }
}
