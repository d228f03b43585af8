import { DevtoolsError } from './session.ts'

/** For the `catch` of calls whose answer nobody needs: a page may go away at any time, everything else is told. */
export function complainUnlessGone(log: Pick<Console, 'warn'>): (error: unknown) => void {
  return (error) => {
    if (!isTooLate(error)) log.warn('[window-host] trouble with the page engine', error)
  }
}

/** The frame, document or window that was meant is no longer there. */
function isTooLate(error: unknown): boolean {
  if (!(error instanceof DevtoolsError)) return false
  if (error.code === 'CLOSED' || error.code === -32000) return true
  return /uniqueContextId not found$|No target with given id found$/.test(error.message)
}
