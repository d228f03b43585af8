import { DevtoolsError } from './session.ts'

/** The engine's code for calls that came too late: the frame, document or window is no longer there. */
const TOO_LATE = -32000

/** For the `catch` of calls whose answer nobody needs: a page may go away at any time, everything else is told. */
export function complainUnlessGone(log: Pick<Console, 'warn'>): (error: unknown) => void {
  return (error) => {
    if (error instanceof DevtoolsError && (error.code === 'CLOSED' || error.code === TOO_LATE)) return
    log.warn('[window-host] the page engine refused a call', error)
  }
}
