/** The clock of the market's controllers, so that tests have one of their own. */
export interface MarketScheduler {
  /** In milliseconds since the epoch. */
  now(): number
  /** Runs the callback once. The answered function prevents it. */
  schedule(ms: number, callback: () => void): () => void
}

export const marketScheduler: MarketScheduler = {
  now: () => Date.now(),
  schedule(ms, callback) {
    const timer = setTimeout(callback, ms)
    return () => clearTimeout(timer)
  },
}

export function throwIfOperationAborted(signal: AbortSignal): void {
  if (signal.aborted) throw signal.reason ?? new DOMException('Application operation was aborted', 'AbortError')
}

/** Between two looks at something that takes its time. */
export async function waitOneSecond(scheduler: MarketScheduler, signal: AbortSignal): Promise<void> {
  throwIfOperationAborted(signal)
  await new Promise<void>((resolve) => {
    const cancel = scheduler.schedule(1000, () => {
      signal.removeEventListener('abort', abort)
      resolve()
    })
    const abort = () => {
      cancel()
      resolve()
    }
    signal.addEventListener('abort', abort, { once: true })
  })
  throwIfOperationAborted(signal)
}
