/*
 * Two tests follow requests from a client method to the command it becomes. The first hands in its
 * own `ask` and compares the exact arguments. The second uses the functions exported one by one
 * over the fixture bridge, then listens for a session event and stops again.
 */
import type { BrowserUseSession } from '@quillstead/types/device-surfaces'
import { expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../../shell/bridge/desktop-bridge.fixture.ts'
import {
  clearBrowserUseData,
  closeBrowserUseSession,
  createBrowserUseClient,
  createBrowserUseTab,
  getBrowserUseStatus,
  listenBrowserUseSessionUpdates,
  pruneBrowserUseSessions,
} from './browser-use-client.ts'

// The id to close goes bare and the pruning policy under `policy`, while clearing passes no second
// argument, not even an empty request.
test('requests are wrapped, but for those that the shell reads otherwise', async () => {
  const ask = vi.fn(async () => 'reply' as never)
  const client = createBrowserUseClient({ ask, listen: async () => () => {} })
  expect(await client.detachBrowserUsePanel()).toBe('reply')
  await client.closeBrowserUseSession('a')
  await client.pruneBrowserUseSessions({ warmTtlMs: 1 })
  await client.clearBrowserUseData()
  expect(ask.mock.calls).toEqual([
    ['browser_use_detach_panel', { request: {} }],
    ['browser_use_close_session', { browserSessionId: 'a' }],
    ['browser_use_prune_sessions', { policy: { warmTtlMs: 1 } }],
    ['browser_use_clear_data'],
  ])
})

test("the page's own client asks the shell, and tells of changed sessions until it is stopped", async () => {
  const { calls, emit } = installDesktopBridge(({ command }) => command)
  expect(await getBrowserUseStatus()).toBe('browser_use_get_status')
  await Promise.all([
    createBrowserUseTab(),
    closeBrowserUseSession('a'),
    pruneBrowserUseSessions(),
    clearBrowserUseData(),
  ])
  // The status question and the four calls run together make five.
  expect(calls).toHaveLength(5)

  const heard = vi.fn()
  const stop = await listenBrowserUseSessionUpdates(heard)
  const session = { browserSessionId: 'a' } as BrowserUseSession
  emit('browser-use:session-updated', session)
  // The same session is emitted again after this, so a handler that was still attached would be
  // called twice.
  stop()
  emit('browser-use:session-updated', session)
  expect(heard).toHaveBeenCalledExactlyOnceWith(session)
})
