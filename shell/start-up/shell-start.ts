import type { DeviceHomes } from '@quillstead/cloud/service'
import type { QuillsteadRuntimeEnvironment } from '../environment/runtime-environment.ts'
import type { DesktopHost } from '../host/desktop-host.ts'
import type { ProcessReference } from '../quit/app-lifecycle.ts'
import type { HeldLaunches } from './second-launch.ts'
import type { StartTrace } from './start-trace.ts'

/** What the shell needs of Node's `process`. */
export type ShellProcess = ProcessReference & Pick<NodeJS.Process, 'env' | 'platform' | 'arch' | 'execPath' | 'argv'>

/** What is settled before the owners are built, and the same for all of them. */
export interface ShellStart extends StartTrace {
  host: DesktopHost
  process: ShellProcess
  logger: Pick<Console, 'log' | 'info' | 'warn' | 'error'>
  isDev: boolean
  /** Joins segments below the application's resources. */
  resourcePath(...segments: string[]): string
  runtimeEnv: QuillsteadRuntimeEnvironment
  processStartedAtMs: number
  launches: HeldLaunches
  /** Tells the cloud service of this computer who answers for the device. */
  answerFromDevice(homes: DeviceHomes): void
  /** Where the cloud service of this computer listens, if there is one. */
  cloudOrigin: string | undefined
  /** The host's ready signal. */
  ready: Promise<void>
}
