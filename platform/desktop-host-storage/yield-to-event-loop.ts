import { setImmediate as nextTurn } from 'node:timers/promises'

/**
 * Work that may take long awaits this between its steps: once all such work has gone on for some milliseconds,
 * everybody else goes first. Nothing to wait for costs no turn.
 */
export function yieldToEventLoop(): Promise<void> | undefined {
  if (sliceStartedAt === undefined) {
    sliceStartedAt = performance.now()
    setImmediate(() => {
      sliceStartedAt = undefined
    })
    return undefined
  }
  return performance.now() - sliceStartedAt < MAX_SLICE_MS ? undefined : nextTurn()
}

const MAX_SLICE_MS = 5
let sliceStartedAt: number | undefined
