import { unavailable } from '../errors.ts'
import type { ComponentReleaseSource } from './component-releases.ts'

export interface ComponentHostClientOptions {
  binaryPath: string
  runtimeRoot: string
  releaseSource: ComponentReleaseSource
}

/** Has the device of one slot install and check the components that its tools need. */
export interface ComponentHostClient {
  reconcile(): Promise<void>
}

export function createComponentHostClient(_options: ComponentHostClientOptions): ComponentHostClient {
  return { reconcile: unavailable('Installing components') }
}
