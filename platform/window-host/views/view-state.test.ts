/*
 * Checks when `watchViewState` reports the end of a load that turns into a file. Events are raised
 * by hand: loading starts, an answer with status 200 comes, loading stops, and 50 ms later the
 * download is announced.
 */
import { expect, test, vi } from 'vitest'
import type { DevtoolsSession } from '../devtools/session.ts'
import { createNotices } from '../services/notices.ts'
import { watchViewState } from './view-state.ts'

test('a tab goes on loading until its file has been announced', async () => {
  const engine = createNotices<Record<string, [object]>>()
  // One answer serves all commands: its empty history and empty icon address change nothing in the
  // state, so no further entries appear in `happened`.
  const session = { on: engine.on, send: async () => ({ currentIndex: 0, entries: [], result: { value: '' } }) }
  const happened: string[] = []
  const watch = watchViewState({
    session: session as unknown as DevtoolsSession,
    mainFrameId: 'main',
    changed: () => void happened.push(watch.state().loading ? 'loading' : 'loaded'),
    complain: (error) => void happened.push(String(error)),
  })
  const tell = (event: string, more = {}) => engine.raise(event, { frameId: 'main', ...more })

  tell('Page.frameStartedLoading')
  tell('Fetch.requestPaused', { responseStatusCode: 200 })
  tell('Page.frameStoppedLoading')
  setTimeout(() => {
    happened.push('file')
    tell('Page.downloadWillBegin')
  }, 50)
  await vi.waitFor(() => expect(happened).toHaveLength(3))
  expect(happened).toEqual(['loading', 'file', 'loaded'])
})
