import type { ConversationDomainEvent } from '../../conversation/domain/events.ts'

/** Notices runs of which nothing has been heard for long. */
export class RunLivenessMonitor {
  readonly #stallThresholdMs: number
  readonly #lastProgress = new Map<string, number>()
  /** Told already, and quiet since. */
  readonly #stalled = new Set<string>()

  constructor(stallThresholdMs: number) {
    this.#stallThresholdMs = stallThresholdMs
  }

  observeProgress(runId: string, now: number): { gapMs: number; recoveredFromStall: boolean } {
    const recoveredFromStall = this.#stalled.delete(runId)
    const gapMs = Math.max(0, now - (this.#lastProgress.get(runId) ?? now))
    this.#lastProgress.set(runId, now)
    return { gapMs, recoveredFromStall }
  }

  /** Answers the runs that have stalled since the last time. */
  inspect(activeRunIds: readonly string[], now: number): { runId: string; stalledForMs: number }[] {
    for (const runId of this.#lastProgress.keys()) {
      if (activeRunIds.includes(runId)) continue
      this.#lastProgress.delete(runId)
      this.#stalled.delete(runId)
    }
    return activeRunIds.flatMap((runId) => {
      const stalledForMs = now - (this.#lastProgress.get(runId) ?? now)
      if (!this.#lastProgress.has(runId)) this.#lastProgress.set(runId, now)
      if (stalledForMs < this.#stallThresholdMs || this.#stalled.has(runId)) return []
      this.#stalled.add(runId)
      return [{ runId, stalledForMs }]
    })
  }

  reset(): void {
    this.#lastProgress.clear()
    this.#stalled.clear()
  }
}

/** The run that an event tells of, if it is about one. */
export function runIdOfConversationEvent({ type, payload }: ConversationDomainEvent): string | undefined {
  switch (type) {
    case 'run.upserted':
      return payload.run.id
    case 'run.status.changed':
      return payload.runId
    case 'run.output.observed':
      return payload.item.runId ?? payload.run?.id
    case 'approval.requested':
      return payload.run?.id ?? payload.approval.runId
    default:
      return undefined
  }
}
