/*
 * Registers the task hub's external link commands as refusals, with no exception for reads.
 */
import type { CommandRegistration } from '../../registry/command-registry.ts'
import { registerUnavailableCommands } from './unavailable-commands.ts'

export function registerTaskHubExternalLinkCommands(registry: CommandRegistration): void {
  registerUnavailableCommands(registry, 'task-hub-external-links', 'The task hub')
}
