/*
 * Registers one command that passes a page's payload to `dispatchTaskHubExternalLink` and answers
 * with its result.
 */
import { dispatchTaskHubExternalLink, type TaskHubExternalLinkDependencies } from '../owners/task-hub-external-links.ts'
import type { CommandRegistration } from '../registry/command-registry.ts'

export { registerTaskHubExternalLinkCommands as register }

/** Pages never open the source of a task themselves. */
export function registerTaskHubExternalLinkCommands(
  registry: Pick<CommandRegistration, 'register'>,
  { browserUse, shell, fetchImpl, dnsLookup, logger }: TaskHubExternalLinkDependencies,
): void {
  // The five dependencies were taken out of the bag at registration, so replacing one in the bag
  // later has no effect here.
  registry.register('task_hub_open_external_decision', (payload) =>
    dispatchTaskHubExternalLink(payload, { browserUse, shell, fetchImpl, dnsLookup, logger }),
  )
}
