const MIN_STREAMING_INTERVAL_MS = 32

/** Messages whose changes nobody sees yet, by their place in the list, and the time when they are to be shown. */
export interface MessageUpdateQueue {
  queueUpdate(index: number): void
  collectPendingIndices(length: number): number[]
  clearPending(): void
  /** With the next frame. */
  scheduleFlush(): void
  flushImmediate(): void
  /** Whether a stream was shown a moment ago: then it is shown again a little later. */
  deferStreamingFlushIfNeeded(now: number): boolean
  resetSchedule(): void
}

export function createMessageUpdateQueue(flush: () => void): MessageUpdateQueue {
  const pending = new Set<number>()
  let frame: number | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastStreamingFlush = 0

  function scheduleFlush(): void {
    frame ??= requestAnimationFrame(() => {
      frame = undefined
      flush()
    })
  }

  function cancel(): void {
    if (frame !== undefined) cancelAnimationFrame(frame)
    clearTimeout(timer)
    frame = undefined
    timer = undefined
  }

  return {
    queueUpdate(index) {
      pending.add(index)
      scheduleFlush()
    },
    collectPendingIndices: (length) => [...pending].filter((index) => index >= 0 && index < length),
    clearPending: () => pending.clear(),
    scheduleFlush,
    flushImmediate() {
      cancel()
      flush()
    },
    deferStreamingFlushIfNeeded(now) {
      if (now - lastStreamingFlush >= MIN_STREAMING_INTERVAL_MS) {
        lastStreamingFlush = now
        return false
      }
      timer ??= setTimeout(() => {
        timer = undefined
        scheduleFlush()
      }, MIN_STREAMING_INTERVAL_MS)
      return true
    },
    resetSchedule() {
      cancel()
      lastStreamingFlush = 0
    },
  }
}
