const ECHO_POLL_MS = 16
const FAST_POLL_MS = 180
const IDLE_POLL_MS = 1000
const HIDDEN_POLL_MS = 2000

const MAX_ECHO_WAIT_MS = 100
const ACTIVITY_MS = 3000

/** Asks for output: often while something happens, seldom else, and with each frame while a key waits for its echo. */
export interface TerminalPolling {
  start(): void
  typed(): void
  printed(): void
  /** There is more to read, and it can be read at once. */
  hasMore: boolean
  dispose(): void
}

/** `poll` never rejects, and hears whether it is only about an echo. */
export function createTerminalPolling(poll: (isEcho: boolean) => Promise<void>): TerminalPolling {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isDisposed = false
  let lastActivity = performance.now()
  let typedAt = -Infinity

  const awaitsEcho = () => performance.now() - typedAt < MAX_ECHO_WAIT_MS

  function delay(): number {
    if (document.hidden) return HIDDEN_POLL_MS
    if (polling.hasMore) return 0
    if (awaitsEcho()) return ECHO_POLL_MS
    return performance.now() - lastActivity < ACTIVITY_MS ? FAST_POLL_MS : IDLE_POLL_MS
  }

  function schedule(): void {
    if (isDisposed) return
    clearTimeout(timer)
    timer = setTimeout(() => {
      timer = undefined
      void poll(awaitsEcho() && !polling.hasMore).then(schedule)
    }, delay())
  }

  /** Whoever polls already comes to it anyway. */
  function hurry(): void {
    if (timer !== undefined) schedule()
  }

  const polling: TerminalPolling = {
    hasMore: false,
    start: schedule,
    typed() {
      const isWaiting = awaitsEcho()
      lastActivity = typedAt = performance.now()
      if (!isWaiting) hurry()
    },
    printed() {
      typedAt = -Infinity
      const wasIdle = performance.now() - lastActivity >= ACTIVITY_MS
      lastActivity = performance.now()
      if (wasIdle) hurry()
    },
    dispose() {
      isDisposed = true
      clearTimeout(timer)
    },
  }
  return polling
}
