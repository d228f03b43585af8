/** Lets work that nobody waits for give way to the commands of pages. */
export interface BackgroundThrottle {
  /** Runs a page's command. */
  take<Value>(command: () => Promise<Value>): Promise<Value>
  /** Resolves when pages have been quiet for a moment, and after a while in any case. */
  wait(): Promise<void>
}

const QUIET_MS = 20
const MAX_WAIT_MS = 100

export function createBackgroundThrottle(): BackgroundThrottle {
  let running = 0
  let lastEndedAt = -Infinity
  return {
    async take(command) {
      running += 1
      try {
        return await command()
      } finally {
        running -= 1
        lastEndedAt = performance.now()
      }
    },
    async wait() {
      const giveUpAt = performance.now() + MAX_WAIT_MS
      const isBusy = () => running > 0 || performance.now() - lastEndedAt < QUIET_MS
      while (isBusy() && performance.now() < giveUpAt) {
        await new Promise((resolve) => setTimeout(resolve, QUIET_MS / 2))
      }
    },
  }
}
