import { existsSync, readdirSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import type { DamageReport } from '@quillstead/types/damage-reports'
import { replaceFileSync } from './durable-files.ts'

/**
 * A report lies beside the damaged file until the user has seen it: the process that has met the damage may have no
 * window, and end before there is one.
 */
export function writeDamageReport(report: DamageReport): void {
  replaceFileSync(reportOf(report.keptPath), JSON.stringify(report))
}

/** Of the files in these folders. One without its file is about a recovery that was killed before it had changed anything. */
export async function readDamageReports(folders: readonly string[]): Promise<DamageReport[]> {
  const files = folders.flatMap((folder) => namesIn(folder).map((name) => path.join(folder, name)))
  const read = files.filter((file) => file.endsWith(SUFFIX)).map((file) => readFile(file, 'utf8').then(parse, () => []))
  return (await Promise.all(read)).flat().filter(({ keptPath }) => existsSync(keptPath))
}

export async function forgetDamageReport(keptPath: string): Promise<void> {
  await rm(reportOf(keptPath), { force: true })
}

const SUFFIX = '.report.json'

function reportOf(keptPath: string): string {
  return keptPath + SUFFIX
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

function parse(text: string): DamageReport[] {
  try {
    return [JSON.parse(text) as DamageReport]
  } catch {
    return []
  }
}
