/*
 * Takes a single application from its first sign-in over reloads, a dropped file and a deep link
 * to a sign-out in a second window. No cloud port is given, so the code that `signInByCode` enters
 * comes through the notice of the local services, not through a mail of `startCloud`.
 */
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { ACCOUNT, openWindow, signInByCode } from './open-window.ts'
import { drive } from './page-driver.ts'

beforeAll(prepareBuild)

it('begins with the sign-in, comes back where it was, and keeps its windows together', async () => {
  const first = await openWindow(await temporaryFolder())
  const errors: string[] = []
  first.page.on('console', (level, text) => level === 'error' && errors.push(text))
  const address = () => first.page.evaluate('location.pathname + location.search')
  await first.sees('Make yourself at home.')
  await signInByCode(first)
  expect(await address()).toBe('/workbench/new')

  await first.page.evaluate(`location.assign('/workbench/new?draft=one')`)
  // Until the address changes, the old document shows the same.
  await vi.waitFor(async () => expect(await address()).toBe('/workbench/new?draft=one'))
  await first.sees('New task')
  // Looks once more after the page has drawn itself: its start must not have dropped the draft.
  expect(await address()).toBe('/workbench/new?draft=one')
  expect(await first.page.evaluate(DROP_A_FILE)).toBe('refused')
  first.page.send('quillstead:event:external-deep-link', { url: 'quillstead://workbench/new?draft=two' })
  await vi.waitFor(async () => expect(await address()).toBe('/workbench/new?draft=two'))

  await first.call('desktop_open_new_window', {})
  const second = drive(await first.pageOf(2))
  await second.press(ACCOUNT)
  await second.press('Log out')
  await second.sees('Log out now?')
  await second.press('Log out')
  // Signing out happened in the second window alone, and the first has to follow by itself.
  for (const window of [first, second]) await window.sees('Make yourself at home.')
  expect(errors).toEqual([])
  await first.quit()
})

/**
 * `dispatchEvent` returns after the listeners have run, so `defaultPrevented` is settled by then.
 * The event must be cancelable, or a refusal would leave no trace.
 */
const DROP_A_FILE = `(() => {
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(new File(['<h1>Gone</h1>'], 'other.html'))
  const drop = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer })
  document.querySelector('main').dispatchEvent(drop)
  return drop.defaultPrevented ? 'refused' : 'taken'
})()`
