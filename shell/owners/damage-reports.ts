import path from 'node:path'
import { forgetDamageReport, readDamageReports } from '@quillstead/desktop-host-storage/damage-reports'
import type { DamageReport } from '@quillstead/types/damage-reports'

export interface DamageReportsOptions {
  userDataRoot: string
  /** Where the device of the account in use keeps its data. */
  deviceState(): Promise<string>
  showInFolder(file: string): void
}

/** What disks have damaged, until the user has seen it. */
export interface DamageReports {
  list(): Promise<DamageReport[]>
  /** Shows the damaged file. Both do nothing for files without a report. */
  reveal(keptPath: string): Promise<void>
  settle(keptPath: string): Promise<void>
}

export function createDamageReports({ userDataRoot, deviceState, showInFolder }: DamageReportsOptions): DamageReports {
  async function list(): Promise<DamageReport[]> {
    return readDamageReports([userDataRoot, path.join(userDataRoot, 'cloud'), await deviceState()])
  }
  const isKnown = async (keptPath: string) => (await list()).some((report) => report.keptPath === keptPath)

  return {
    list,
    async reveal(keptPath) {
      if (await isKnown(keptPath)) showInFolder(keptPath)
    },
    async settle(keptPath) {
      if (await isKnown(keptPath)) await forgetDamageReport(keptPath)
    },
  }
}
