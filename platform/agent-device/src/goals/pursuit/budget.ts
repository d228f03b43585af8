import type { RunReader } from '../../ledger/run-reader.ts'
import type { RunRow } from '../../ledger/tables/conversations.ts'
import type { Store } from '../../storage/store.ts'
import type { GoalOnItsWay, PursuitNotes } from '../goal-store.ts'

/** Adds what a run has cost, with all its sub-agents. */
export type CountUsage = (way: GoalOnItsWay, run: RunRow) => void

export function createUsageCounter(store: Store, reader: RunReader): CountUsage {
  const countUsage: CountUsage = (way, run) => {
    const usage = way.pursuit.budgetUsage!
    const { tokens, toolCalls } = reader.history(run)
    usage.modelTokens += BigInt(tokens)
    // Whoever judges uses no tools, but tells the verdict by one.
    if (run.kind !== 'evaluation') usage.toolInvocations += BigInt(toolCalls.length)
    for (const child of store.all<RunRow>('SELECT * FROM run WHERE parent = ?', run.id)) countUsage(way, child)
  }
  return countUsage
}

/** From here on the budget counts anew. */
export function usageAt(now: number, { pursuit }: Pick<GoalOnItsWay, 'pursuit'>): PursuitNotes['granted'] {
  const { runs, modelTokens, toolInvocations } = pursuit.budgetUsage!
  return { runs, modelTokens: Number(modelTokens), toolInvocations: Number(toolInvocations), at: now }
}

/** Tells the user which limit has been reached; null while there is something left. */
export function spentBudget(now: number, way: GoalOnItsWay): string | null {
  const { maxRuns, maxModelTokens, maxToolInvocations, maxElapsedMillis } = way.goal.budget!
  const { granted } = way.notes
  const { runs, modelTokens, toolInvocations, at } = usageAt(now, way)
  const limits: [spent: number, limit: number, what: string][] = [
    [runs - granted.runs, maxRuns, 'steps'],
    [modelTokens - granted.modelTokens, Number(maxModelTokens), 'tokens'],
    [toolInvocations - granted.toolInvocations, Number(maxToolInvocations), 'uses of tools'],
    [(at - granted.at) / MINUTE_MS, Number(maxElapsedMillis) / MINUTE_MS, 'minutes'],
  ]
  const reached = limits.find(([spent, limit]) => spent >= limit)
  if (!reached) return null
  const [, limit, what] = reached
  return `The budget of ${Math.round(limit).toLocaleString('en')} ${what} is used up. Go on with the goal to allow as much again.`
}

const MINUTE_MS = 60 * 1000
