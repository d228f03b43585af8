/*
 * Lets pages list, reveal and settle damage reports, and announces a settled one to the renderer.
 */
import type { DamageReports } from '../owners/damage-reports.ts'
import type { CommandRegistration } from '../registry/command-registry.ts'

export function registerDamageReportCommands(
  registry: CommandRegistration,
  {
    damageReports,
    emitToRenderer,
  }: { damageReports: DamageReports; emitToRenderer: (event: string, payload: unknown) => unknown },
): void {
  registry.register('damage_report_list', () => damageReports.list())
  // Payload fields are untyped, so the path is turned into a string before the owner gets it.
  registry.register('damage_report_reveal', ({ keptPath }) => damageReports.reveal(String(keptPath)))
  registry.register('damage_report_settle', async ({ keptPath }) => {
    // Awaited before the event goes out: a failed settle rejects and announces nothing, and
    // listeners that reload the list find the new state.
    await damageReports.settle(String(keptPath))
    // Other windows show it, too.
    emitToRenderer('damage-reported', null)
  })
}
