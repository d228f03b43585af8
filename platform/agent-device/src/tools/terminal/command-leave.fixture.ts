import type { Workplace } from '../../tool-contract/workplace.ts'
import { lastingForCommand } from './command-leave.ts'

/** What a lasting "yes" to a command counts for: first words, "the very command", or "nothing to ask". */
export async function countsFor(command: string, workplace: Workplace): Promise<string> {
  const lasting = await lastingForCommand(command, workplace)
  if (!lasting) return 'nothing to ask'
  return lasting.told.for === 'commands' ? lasting.told.names.join(', ') : 'the very command'
}

/** Answers every question with the lasting "yes", and tells which commands were asked about. */
export async function questionsFor(commands: readonly string[], workplace: Workplace): Promise<string[]> {
  const given = new Set<string>()
  const asked: string[] = []
  for (const command of commands) {
    const lasting = await lastingForCommand(command, workplace)
    if (!lasting || lasting.needs.every((names) => names.some((name) => given.has(name)))) continue
    asked.push(command)
    lasting.gives.forEach((name) => given.add(name))
  }
  return asked
}
