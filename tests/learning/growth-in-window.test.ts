/*
 * Follows an agent without experiences from the place where a conversation begins to the page of
 * its growth. The data must lie in the temporary folder before the window opens on it.
 */
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { copyAnnsData } from '../page/anns-data.ts'
import { openWindow } from '../page/open-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'

beforeAll(prepareBuild)

it('an agent that has just begun says so where a conversation begins, and on the page of its growth', async () => {
  const folder = await temporaryFolder()
  await copyAnnsData(folder)
  const user = await openWindow(folder)
  await user.sees('AI Assistant will accumulate shared experience as you work together.')
  await user.press('View growth →')
  // The route may change after the press has returned, so the path is polled.
  await vi.waitFor(async () => expect(await user.page.evaluate('location.pathname')).toBe('/learning'))
  await user.sees('There are no new experiences waiting for your decision.')
  await user.quit()
})
