/*
 * Lets the shell be wired up for computer use while nothing on the screen is touched. The
 * factories ignore their options and return objects with harmless answers, and the commands of the
 * group are registered as refusals.
 */
import type { ChildProcesses, HostApp, HostScreen } from '../../host/desktop-host.ts'
import type { CommandRegistration } from '../../registry/command-registry.ts'
import { registerUnavailableCommands } from './unavailable-commands.ts'

export interface ComputerUseController {
  resolveApplicationIconDataUrl(application: { name: string; bundleId: string; path: string }): Promise<string | null>
}

export function createComputerUseController(_options: {
  app: HostApp
  screen: HostScreen
  execFileAsync: ChildProcesses['run']
  computerUseHelperPath(): string
  storeLocalAttachment(userDataRoot: string, request: { bytes: unknown }): Promise<object>
  getLocalAttachment(userDataRoot: string, id: string): Promise<object>
  getUserDataRoot(): string
  now(): string
}): ComputerUseController {
  // The declared type allows null, so a caller must cope with an application that has no icon.
  return { resolveApplicationIconDataUrl: async () => null }
}

/** The window that shows on the screen what the agent is doing. */
export function createComputerUseOverlayManager(_options: { isDev: boolean; pageScript: string }): {
  destroy(): Promise<void>
} {
  // No window was opened, so there is nothing to take down and repeated calls do no harm.
  return { destroy: async () => {} }
}

export function createComputerUseOverlayPayloadBuilder(_options: { screen: HostScreen }): () => object {
  // Makes a new object for each call, so changing one payload does not affect the next.
  return () => ({})
}

export function registerComputerUseCommands(registry: CommandRegistration): void {
  registerUnavailableCommands(registry, 'computer-use', 'Computer use')
}
