/*
 * Opens an HTML page of a shared project in two windows and checks that it loads with its style
 * and picture, changes when the agent writes, and leads on through its links. The page reports its
 * path, colour and picture width by `postMessage`; `watchSites` keeps the latest report in
 * `window.seen`, and `sees` waits until it is the expected one. Listening therefore has to begin
 * before a site is opened, and clearing `window.seen` tells a new report from an old one.
 */
import { call } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { click, say, type Window } from '../conversation/chat-window.ts'
import { clickAt } from '../page/keyboard.ts'
import { signOut } from '../page/open-window.ts'
import { openSharedWindows, shows } from './shared-windows.ts'

beforeAll(prepareBuild)

/** It tells whoever shows it how it looks. */
const PAGE = `<!doctype html><link rel="stylesheet" href="style.css"><img src="sun.svg">
<script>onload = () => parent.postMessage({
  at: location.pathname, colour: getComputedStyle(document.body).backgroundColor, sun: document.images[0].naturalWidth
}, '*')</script>
<style>a { position: fixed; inset: 0 50% 0 0 } a + a { inset: 0 0 0 50% }</style>
<a href="rooms.txt">Rooms</a><a href="gone.html">Gone</a>`
/**
 * The page reports this width of 90 as `sun` once the picture has loaded; a picture that can't be
 * loaded would give 0.
 */
const SUN = '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="90"><circle cx="45" cy="45" r="40"/></svg>'
/**
 * Browsers give computed colours in just this form, with a space after each comma, so the constant
 * serves as CSS and as the text to compare with.
 */
const YELLOW = 'rgb(255, 246, 213)'
const BLUE = 'rgb(213, 240, 255)'

test('members see the same page with all that belongs to it, and see it change while the agent works on it', async () => {
  const { ann, bea, model } = await openSharedWindows({
    'rooms.txt': 'Kitchen',
    'index.html': PAGE,
    'style.css': `body { background: ${YELLOW} }`,
    'sun.svg': SUN,
  })
  await watchSites(bea)
  await click(bea, 'Project files')
  await click(bea, 'index.html')
  await sees(bea, '/', YELLOW)

  // The second page has the same source and style sheet as the first, so it must report blue too,
  // and only its path differs.
  const changes = { 'style.css': `body { background: ${BLUE} }`, 'way.html': PAGE }
  model.play(
    [
      call('read_file', { path: 'style.css' }),
      ...Object.entries(changes).map(([path, content]) => call('write_file', { path, content })),
    ],
    ['It is blue.'],
  )
  await say(ann, 'Make it blue, and another page')
  await shows(ann, 'It is blue.')
  // Nobody presses anything in Bea's window: the page she has open must load anew by itself to
  // report blue.
  await sees(bea, '/', BLUE)

  // What the agent has written belongs to the conversation, too.
  await watchSites(ann)
  await click(ann, 'way.html')
  await sees(ann, '/way.html', BLUE)

  // What is no page opens as files do, and nobody is left where there is nothing.
  await follow(bea, 'end', 'There is no gone.html in this folder')
  // The last report was already '/' in blue, so without this the check after the way back would
  // pass at once.
  await bea.page.evaluate('window.seen = undefined')
  await bea.press('Back to index.html')
  await sees(bea, '/', BLUE)
  await follow(bea, 'start', 'Kitchen')

  // Whoever closes it is back on the page, which hasn't been loaded anew.
  await bea.page.evaluate('window.seen = null')
  await bea.press('Close')
  await vi.waitFor(async () => {
    expect(await bea.page.evaluate(`document.querySelector('iframe.html-view').checkVisibility()`)).toBe(true)
  })
  await follow(bea, 'start', 'Kitchen')
  // A page that had loaded anew would have put its report in the place of the `null` set before.
  expect(await bea.page.evaluate('window.seen')).toBeNull()

  // Who signs out wants the connection to end.
  await bea.page.evaluate(`(() => {
    window.complaints = []
    new MutationObserver(() => {
      const complaint = /Reconnecting|Sign in first/.exec(document.body.innerText)
      if (complaint) window.complaints.push(complaint[0])
    }).observe(document.body, { subtree: true, childList: true })
  })()`)
  await signOut(bea, "Open bea's user profile")
  // The observer looks at each batch of changes, so it also catches a notice that is gone again by
  // the time of this check.
  expect(await bea.page.evaluate('window.complaints')).toEqual([])

  await bea.quit()
  await ann.quit()
})

/**
 * Messages without a colour are passed over, so they can't replace the latest report.
 */
const watchSites = ({ page }: Window) =>
  page.evaluate(`addEventListener('message', ({ data }) => data.colour && (window.seen = data)), undefined`)

/** Presses the link in that half of the site until its effect is there: a new frame may lose a click. */
const follow = (user: Window, half: 'start' | 'end', effect: string) =>
  vi.waitFor(
    async () => {
      // Looking comes before clicking, so a click that has worked isn't repeated. Otherwise the
      // error at the end makes `waitFor` try again after a second.
      if ((await user.page.evaluate<string>('document.body.innerText')).includes(effect)) return
      const place = `document.querySelector('iframe.html-view').getBoundingClientRect().toJSON()`
      const { x, y, width, height } = await user.page.evaluate<DOMRect>(place)
      // The two links fill the left and the right half of the frame. With x at 100 and a width of
      // 800, the clicks land at 300 and 700, in the middle of each half.
      await clickAt(user.page, x + width * (half === 'start' ? 0.25 : 0.75), y + height / 2)
      throw new Error(`Not there yet: ${effect}`)
    },
    { interval: 1000 },
  )

const sees = ({ page }: Window, at: string, colour: string) =>
  vi.waitFor(async () => expect(await page.evaluate('window.seen')).toEqual({ at, colour, sun: 90 }))
