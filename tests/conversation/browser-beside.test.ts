/*
 * Opens a small local site in the browser panel beside a conversation, types into it, follows a
 * link to a new tab, and restarts the application. The site reports by requests what it has stored
 * and what is typed, so the test reads the server's list instead of looking into the page. One
 * server lives through both starts: storage belongs to an origin, and a new port would make it
 * another one.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { clickAt, keyboardOf } from '../page/keyboard.ts'
import { openWindow } from '../page/open-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { hears, openChat, say, type Window } from './chat-window.ts'

beforeAll(prepareBuild)

/**
 * The field fills the upper 50 pixels and the link all the rest, so a click 25 below the edge
 * meets the field and one at 100 the link.
 */
const SITES: Record<string, string> = {
  // It tells the server what it has kept, and what is typed.
  '/orders': `<title>Orders</title>
    <script>fetch('/kept?' + (localStorage.name ?? 'nothing'))</script>
    <body style="background: blue">
    <input style="position: fixed; inset: 0 0 auto; height: 50px; box-sizing: border-box; width: 100%"
      oninput="localStorage.name = value; fetch('/typed?' + encodeURIComponent(value))">
    <a href="/invoice" target="_blank" style="position: fixed; inset: 50px 0 0">Invoice</a>`,
  '/invoice': '<title>Invoice</title>',
}

test('the user browses beside a conversation, and what a site has stored outlives a restart', async () => {
  const asked: string[] = []
  const server = createServer(({ url = '' }, response) => {
    // Browsers send such letters as percent codes. Decoded here, the expected requests can be
    // written as plain text.
    asked.push(decodeURIComponent(url))
    // The reporting requests have no entry, and get an empty answer.
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(SITES[url])
  })
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.close()
    // Connections that are kept alive would otherwise hold the server open after close.
    server.closeAllConnections()
  })
  const address = `127.0.0.1:${(server.address() as AddressInfo).port}/orders`
  const isAsked = (url: string) => vi.waitFor(() => expect(asked).toContain(url))

  const folder = await temporaryFolder()
  const { user } = await openChat(folder)
  await say(user, 'Good morning')
  await hears(user, 'Done.')

  await user.press('Browser operation')
  await visit(user, address)
  await showsTabs(user, 'Orders')
  await isAsked('/kept?nothing')
  // The site must have been painted before it is clicked, and its requests alone don't prove that.
  await vi.waitFor(async () => expect(await isSiteBlue(user)).toBe(true))
  await clickInSite(user, 25)
  await keyboardOf(user.page).type('Ünï 你好')
  // Each letter causes a request of its own, and the whole text is in the last.
  await isAsked('/typed?Ünï 你好')

  await clickInSite(user, 100)
  await showsTabs(user, 'Orders', 'Invoice')
  await user.press('Close tab')
  await showsTabs(user, 'Orders')
  // The first application has to end before another opens the same folder.
  await user.quit()

  const later = await openWindow(folder)
  await openConversation(later)
  await later.press('Browser operation')
  await visit(later, address)
  // The first visit reported "nothing", so this request can come only from storage that has
  // lasted.
  await isAsked('/kept?Ünï 你好')
  await later.quit()
})

/** The only one there is. */
function openConversation({ page }: Window): Promise<void> {
  return vi.waitFor(async () => {
    const isOpened = await page.evaluate(`(() => {
      const row = document.querySelector('.conversation-row')?.closest('a, button')
      row?.click()
      return Boolean(row)
    })()`)
    expect(isOpened).toBe(true)
  })
}

async function visit(user: Window, address: string): Promise<void> {
  await user.fill('Enter URL', address)
  await user.press('Open')
}

function showsTabs({ page }: Window, ...titles: string[]): Promise<void> {
  return vi.waitFor(async () => {
    const shown = `[...document.querySelectorAll('.browser-tabs [role=tab]')].map(({ innerText }) => innerText.trim())`
    expect(await page.evaluate(shown)).toEqual(titles)
  })
}

/** In the middle, that far below the site's upper edge. */
async function clickInSite(user: Window, below: number): Promise<void> {
  const { x, y, width } = await placeOfSite(user)
  await clickAt(user.page, x + width / 2, y + below)
}

/** Whether the window shows that colour in the site's middle. */
async function isSiteBlue(user: Window): Promise<boolean> {
  const { x, y, width, height } = await placeOfSite(user)
  const png = Buffer.from(await user.page.capturePng()).toString('base64')
  // The picture is drawn at the window's inner size, so the coordinates also fit on a screen with
  // several device pixels to each CSS pixel. The bounds leave room for small shifts in colour.
  return user.page.evaluate(`(async () => {
    const bytes = Uint8Array.from(atob('${png}'), (letter) => letter.charCodeAt(0))
    const context = new OffscreenCanvas(innerWidth, innerHeight).getContext('2d')
    context.drawImage(await createImageBitmap(new Blob([bytes])), 0, 0, innerWidth, innerHeight)
    const [red, green, blue] = context.getImageData(${x + width / 2}, ${y + height / 2}, 1, 1).data
    return red < 50 && green < 50 && blue > 200
  })()`)
}

function placeOfSite({ page }: Window): Promise<DOMRect> {
  // A plain object is returned, since the rectangle keeps its numbers in getters that copying may
  // lose. Without a panel this rejects, and the wait for the colour tries again.
  return page.evaluate(`document.querySelector('.browser-panel__surface').getBoundingClientRect().toJSON()`)
}
