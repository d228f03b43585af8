export interface OnceSuccessful<T> {
  /** Callers share one run, and from then on its result. A failure is forgotten: the next caller tries again. */
  get(): Promise<T>
  /** The next caller gets a fresh run; those who wait still get the earlier one's outcome. */
  forget(): void
}

export function onceSuccessful<T>(run: () => Promise<T>): OnceSuccessful<T> {
  let current: Promise<T> | null = null
  return {
    get() {
      if (current) return current
      const started = run()
      current = started
      started.catch(() => {
        if (current === started) current = null
      })
      return started
    },
    forget: () => void (current = null),
  }
}
