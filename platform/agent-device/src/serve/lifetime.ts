export interface LifetimeOptions {
  /** How long the process stays after the last application has gone. With 0 it ends then, whatever it does. */
  lingerMs: number
  /** How long it waits for the first one. */
  firstClientMs: number
  isBusy(): boolean
  /** Whether another application could come. */
  isReachable(): boolean
  end(): void
}

export interface Lifetime {
  /** Called for each application that comes; answers what to call when it has gone. */
  clientCame(): () => void
  close(): void
}

const LOOK_MS = 5000

/** Ends a process that nobody needs any more: neither an application nor work that goes on without one. */
export function createLifetime({ lingerMs, firstClientMs, isBusy, isReachable, end }: LifetimeOptions): Lifetime {
  let clients = 0
  let timer: NodeJS.Timeout | undefined
  wait(firstClientMs)

  function wait(ms: number): void {
    clearTimeout(timer)
    const step = Math.min(ms, LOOK_MS)
    timer = setTimeout(() => {
      // The next one can't start as long as this one has the ledger, and goes on with its work.
      if (!isReachable()) end()
      else if (ms > step) wait(ms - step)
      else if (lingerMs > 0 && isBusy()) wait(LOOK_MS)
      else end()
    }, step)
  }

  return {
    clientCame() {
      clients += 1
      clearTimeout(timer)
      let hasGone = false
      return () => {
        if (hasGone) return
        hasGone = true
        clients -= 1
        if (clients === 0) wait(lingerMs)
      }
    },
    close: () => clearTimeout(timer),
  }
}
