import type { LedgerMessage } from './ledger-message.ts'
import type { ProjectedRun } from './projection-types.ts'

/**
 * An answer stands where its run began, behind the question, however late it speaks. What belongs to no run, or to none that
 * is known, finds its place by its time. Whoever watches a conversation sees its messages come in this order.
 */
export function inOrderOfRuns(
  messages: readonly LedgerMessage[],
  runs: ReadonlyMap<string, ProjectedRun>,
): LedgerMessage[] {
  const ofRuns = new Map([...runs.keys()].map((id): [string, LedgerMessage[]] => [id, []]))
  const others: LedgerMessage[] = []
  for (const message of messages) {
    const ofRun = ofRuns.get(message.extra_data?.run_id ?? '')
    if (!ofRun) others.push(message)
    else if (message.type === 'ai') ofRun.push(message)
    else ofRun.unshift(message)
  }
  others.sort((one, other) => one.timestamp - other.timestamp)
  let next = 0
  const ordered: LedgerMessage[] = []
  for (const [id, { admitted_at }] of runs) {
    const time = Date.parse(admitted_at)
    while (next < others.length && others[next]!.timestamp <= time) ordered.push(others[next++]!)
    ordered.push(...ofRuns.get(id)!)
  }
  return [...ordered, ...others.slice(next)]
}
