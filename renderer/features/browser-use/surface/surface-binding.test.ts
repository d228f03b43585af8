/*
 * Runs the surface binding against a fake desktop bridge whose `invokeResult` records each
 * command. `told` extracts the published contexts from those calls, so the tests compare what
 * reached the bridge, in order. Storage is emptied and the bridge installed before each test, and
 * the recorded calls are cleared afterwards.
 */
import type { BrowserSurfaceContext } from '@quillstead/types/device-surfaces'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createRecentWebsites } from '../../../workbench-surfaces/browsing/recent-websites.ts'
import { SAMPLE_TAB, sampleSession } from '../panel/browser-panel.fixture.ts'
import { createBrowserSurfaceBinding } from './surface-binding.ts'

const invokeResult = vi.fn(async (_command: string, _payload?: unknown): Promise<unknown> => null)
const told = () => invokeResult.mock.calls.map(([, payload]) => (payload as { context: BrowserSurfaceContext }).context)

beforeEach(() => {
  localStorage.clear()
  Object.assign(window, { __QUILLSTEAD_DESKTOP__: { invokeResult, on: () => () => {} } })
})
afterEach(() => {
  Reflect.deleteProperty(window, '__QUILLSTEAD_DESKTOP__')
  // Forgets the calls but keeps the implementation that resolves to null.
  invokeResult.mockClear()
})

test('the agent hears what the user sees, once, and again when it didn’t arrive', async () => {
  const binding = createBrowserSurfaceBinding({ id: 'surface', conversationId: 'mara' })
  const session = sampleSession(' browser ', { tabs: [{ ...SAMPLE_TAB, url: 'https://a.bc/', title: 'A' }] })
  invokeResult.mockRejectedValueOnce(new Error('not yet'))
  // The first call is refused, the second sends the same context again, and the third finds it
  // unchanged and sends nothing: two calls from three updates.
  for (let time = 0; time < 3; time++) await binding.update(session)
  await binding.update({ ...session, activeTabId: null })
  const common = { conversationId: 'mara', surfaceInstanceId: 'surface', browserSessionId: 'browser', visible: true }
  const withTab = { ...common, activeTabId: 'tab-1', url: 'https://a.bc/', title: 'A' }
  expect(told()).toMatchObject([withTab, withTab, common])
  // `toMatchObject` would let an extra member pass, so the missing address needs its own check.
  expect(told()[2]).not.toHaveProperty('url')

  await binding.clear()
  // Clearing must name the same publication under which the contexts were published.
  const { publicationId } = told()[0]!
  expect(invokeResult).toHaveBeenLastCalledWith('agent_runtime_product_surface_clear', {
    conversationId: 'mara',
    publicationId,
  })
})

test('websites are remembered for the conversation, but those of a private visit', async () => {
  const websites = createRecentWebsites()
  const binding = createBrowserSurfaceBinding({ id: 'surface', conversationId: 'mara' })
  const visit = (url: string, persistentProfile: boolean) =>
    binding.update(sampleSession('browser', { persistentProfile, tabs: [{ ...SAMPLE_TAB, url }] }))
  // The private visit comes first, and the list must still hold exactly one website afterwards.
  await visit('https://secret.bc/', false)
  await visit('https://a.bc/', true)
  expect(websites.list.value).toMatchObject([{ domain: 'a.bc', sessionKey: 'mara' }])
  websites.dispose()
})
