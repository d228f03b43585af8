import { unavailable } from '@quillstead/native-device-host/errors'
import { QUILLSTEAD_MAIN_EXACT_COMMAND_GROUPS } from '../../registry/command-families.ts'
import type { CommandRegistration } from '../../registry/command-registry.ts'

/** Refuses the commands of a group, but for reads that have an honest answer. */
export function registerUnavailableCommands(
  registry: CommandRegistration,
  label: string,
  capability: string,
  answers: Record<string, () => unknown> = {},
): void {
  const group = QUILLSTEAD_MAIN_EXACT_COMMAND_GROUPS.find((group) => group.label === label)
  if (!group) throw new Error(`No command group is called "${label}"`)
  for (const name of group.commands) registry.register(name, answers[name] ?? unavailable(capability))
}
