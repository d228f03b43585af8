import { existsSync, linkSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import type { DamageReport } from '@quillstead/types/damage-reports'
import { writeDamageReport } from '../damage-reports.ts'
import { earlierCopyOf, planOf, setAside } from '../damaged-files.ts'
import { flushFolder, replaceFileSync } from '../durable-files.ts'
import { hasCode } from '../has-code.ts'

/**
 * A recovered database takes the place of a damaged one by a plan, which is written once the new one is whole. Whoever is
 * killed before that has changed nothing, and whoever is killed later leaves the rest to the next one.
 */
export interface Replacement {
  /** Where the damaged one goes. */
  keptPath: string
  /** Each part of the damaged one as it was read. Whoever has written to it since then has newer work. */
  state: Record<string, string | null>
  /** Null when nothing is missing. */
  report: Omit<DamageReport, 'keptPath'> | null
}

/** Under which the new database is made. */
export const copyNameOf = (file: string): string => `${file}.copy`

export function planReplacement(file: string, plan: Replacement): void {
  replaceFileSync(planOf(file), JSON.stringify(plan))
}

/** Nobody else may do so at the same time. */
export function finishReplacement(file: string): void {
  finishEarlierOne(file)
  if (!existsSync(planOf(file))) return
  const plan = readPlan(file)
  const copy = copyNameOf(file)
  if (plan && existsSync(copy) && isStill(file, plan)) {
    const { keptPath, report } = plan
    if (report) writeDamageReport({ ...report, keptPath })
    // A new database with an old log would be damaged at once.
    for (const part of ['-shm', '-wal']) setAside(file + part, keptPath + part)
    keep(file, keptPath)
    renameSync(copy, file)
    flushFolder(path.dirname(file))
  }
  removeDatabase(copy)
  rmSync(planOf(file))
}

export function removeDatabase(file: string): void {
  for (const part of ['', '-journal', '-wal', '-shm']) rmSync(file + part, { force: true })
}

/** Of the parts that hold its rows. */
export function stateOf(file: string): Replacement['state'] {
  return Object.fromEntries(
    PARTS.map((part) => {
      const status = statSync(file + part, { throwIfNoEntry: false })
      // Whoever reads may leave an empty log.
      return [part, status?.size ? [status.ino, status.size, status.mtimeMs].join(' ') : null]
    }),
  )
}

const PARTS = ['', '-wal']

/** Nothing when it is damaged itself. Then whoever opens the database meets its damage again. */
function readPlan(file: string): Replacement | null {
  try {
    return JSON.parse(readFileSync(planOf(file), 'utf8')) as Replacement
  } catch (error) {
    if (error instanceof SyntaxError) return null
    throw error
  }
}

/** Parts may be kept already. */
function isStill(file: string, { state, keptPath }: Replacement): boolean {
  const now = stateOf(file)
  return PARTS.every((part) => now[part] === state[part] || (now[part] === null && existsSync(keptPath + part)))
}

/** The database never is missing: whoever came just then would begin an empty one. */
function keep(file: string, keptPath: string): void {
  try {
    linkSync(file, keptPath)
  } catch (error) {
    if (hasCode(error, 'ENOENT', 'EEXIST')) return
    // Not all disks know a second name for a file.
    renameSync(file, keptPath)
  }
}

function finishEarlierOne(file: string): void {
  if (!existsSync(file) && !existsSync(`${file}-wal`) && existsSync(earlierCopyOf(file))) {
    renameSync(earlierCopyOf(file), file)
  }
}
