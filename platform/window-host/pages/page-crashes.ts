import type { DevtoolsSession } from '../devtools/session.ts'

const MIN_LIFE_MS = 10_000

/** Loads a page again whose process has ended, unless that has just been of no use. */
export function reviveCrashedPage(session: DevtoolsSession, complain: (error: unknown) => void): void {
  let revivedAt = Number.NEGATIVE_INFINITY

  session.on('Inspector.targetCrashed', () => {
    complain(new Error("The page's process has crashed"))
    if (performance.now() - revivedAt < MIN_LIFE_MS) return
    revivedAt = performance.now()
    session.send('Page.reload').catch(complain)
  })
  session.send('Inspector.enable').catch(complain)
}
