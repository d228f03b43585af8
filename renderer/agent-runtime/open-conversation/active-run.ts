import {
  type ConversationRun,
  type ConversationSnapshot,
  listNonTerminalRuns,
} from '../../conversation/domain/snapshot.ts'

/** The run that a conversation is about at the moment: not one that another run has begun, and of several the latest. */
export function activeRunOf(snapshot: Pick<ConversationSnapshot, 'runs'>): ConversationRun | undefined {
  const unfinished = listNonTerminalRuns(snapshot)
  const ids = new Set(unfinished.map(({ id }) => id))
  const independent = unfinished.filter(({ context }) => !(context.parentRunId && ids.has(context.parentRunId)))
  const candidates = independent.length > 0 ? independent : unfinished
  return candidates.reduce<ConversationRun | undefined>(
    (latest, run) => (latest && beginOf(latest) > beginOf(run) ? latest : run),
    undefined,
  )
}

/** One that waits for its turn begins last. */
function beginOf({ startedAt = Infinity }: ConversationRun): number {
  return startedAt
}
