/** Counts how long a page has been played, and asks for a picture as often as the window is painted. */
export interface PlayClock {
  readonly isRunning: boolean
  /** In whole milliseconds, without pauses. */
  time(): number
  /** Each tick has to be done before the next one comes. One that answers false is the last. */
  start(tick: () => Promise<boolean>): void
  stop(): void
  reset(): void
}

export function createPlayClock(): PlayClock {
  let passed = 0
  let startedAt: number | null = null
  let frame = 0
  const now = (): number => passed + (startedAt === null ? 0 : performance.now() - startedAt)

  function stop(): void {
    passed = now()
    startedAt = null
    cancelAnimationFrame(frame)
  }

  return {
    get isRunning() {
      return startedAt !== null
    },
    time: () => Math.floor(now()),
    start(tick) {
      stop()
      const started = (startedAt = performance.now())
      const schedule = (): void => {
        frame = requestAnimationFrame(() => {
          void tick().then((goesOn) => {
            if (goesOn && startedAt === started) schedule()
          })
        })
      }
      schedule()
    },
    stop,
    reset() {
      stop()
      passed = 0
    },
  }
}
