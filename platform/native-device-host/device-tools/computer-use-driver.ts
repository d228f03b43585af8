/*
 * Gives computer use two shapes of driver, one that resolves to a folder and one that starts and
 * closes inside this process. Both factories ignore their options and hand the real work to
 * `unavailable`, so a caller meets the refusal on use and not on creation.
 */
import type { ManagedComponentRepository } from '../components/component-repositories.ts'
import { unavailable } from '../errors.ts'
import type { InteractionStopStore } from './interaction-stop-store.ts'

export interface ComputerUseDriverRuntime {
  resolve(): Promise<{ root: string }>
}

export function createManagedComputerUseDriver(_options: {
  repository: ManagedComponentRepository
}): ComputerUseDriverRuntime {
  // `unavailable` runs once here and yields the function that becomes `resolve`.
  return { resolve: unavailable('Computer use') }
}

export interface EmbeddedComputerUseDriverOptions {
  hostBundleId: string
  stopReceipts: InteractionStopStore
  onGenerationChange: () => void
  hostIdentity: () => Promise<MacosHostIdentity>
}

/** The driver as a service of this very process, which holds the permissions on macOS. */
export interface EmbeddedComputerUseDriver {
  start(): Promise<void>
  close(): Promise<void>
}

export function createEmbeddedComputerUseDriver(_options: EmbeddedComputerUseDriverOptions): EmbeddedComputerUseDriver {
  // `close` resolves whether or not `start` was called or succeeded, so shutdown code can await it
  // unconditionally.
  return { start: unavailable('Computer use'), close: async () => {} }
}

/** Whom the system grants permissions to. */
export interface MacosHostIdentity {
  bundleId: string
  teamId: string
}

export const readMacosHostIdentity: (executablePath: string) => Promise<MacosHostIdentity> = unavailable(
  'The identity of the running application',
)
