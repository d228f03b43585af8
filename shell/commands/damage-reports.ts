import type { DamageReports } from '../owners/damage-reports.ts'
import type { CommandRegistration } from '../registry/command-registry.ts'

export function registerDamageReportCommands(
  registry: CommandRegistration,
  { damageReports }: { damageReports: DamageReports },
): void {
  registry.register('damage_report_list', () => damageReports.list())
  registry.register('damage_report_reveal', ({ keptPath }) => damageReports.reveal(String(keptPath)))
  registry.register('damage_report_settle', ({ keptPath }) => damageReports.settle(String(keptPath)))
}
