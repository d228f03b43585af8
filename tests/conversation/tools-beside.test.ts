/*
 * Tests the browser and the terminal beside a conversation, with a local shop that records each
 * request it gets. The three tests share one window and folder and must run in order: the first
 * leaves a name in the site's storage, the second a running terminal, and the third quits the
 * application and looks for both. `orderFrom` plays the agent, first ordering and later watching
 * the page. The site reports what happens in it by requests, so the tests wait on the shop's list
 * instead of looking into the page.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { call, hold, pause, type ReceivedRequest, type Turn } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { keyboardOf } from '../page/keyboard.ts'
import { openWindow } from '../page/open-window.ts'
import { afterUse, forAllTests } from '../shell/end-of-use.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { beginTask, click, faultsOf, hears, openChat, reload, say, type Window } from './chat-window.ts'
import { clickInSite, LINE, placeOfSite, showsTabs, visit } from './site-beside.ts'

const chat = forAllTests(async () => {
  await prepareBuild()
  const folder = await temporaryFolder()
  vi.stubEnv('XDG_DOWNLOAD_DIR', path.join(folder, 'downloads'))
  vi.stubEnv('QUILLSTEAD_AGENT_DEVICE_LINGER_MS', '100')
  // The shop has to be up first, because the model's script is made from its address.
  const shop = await startShop()
  return { folder, shop, ...(await openChat(folder, { turns: orderFrom(shop.address) })) }
})

/**
 * The order is the layout: an index here is both where a part is drawn and where `clickInSite`
 * clicks.
 */
const LINES = ['name', 'size', 'send', 'ask', 'invoice', 'note'] as const
/** Where the site's parts stand: one below the other, as wide as the site. */
const line = (name: (typeof LINES)[number]) =>
  `style="position: fixed; inset: ${LINES.indexOf(name) * LINE}px 0 auto; height: ${LINE}px; width: 100%"`

const SITES: Record<string, string> = {
  // It tells the server what it has kept, and all that is done there.
  '/orders': `<title>Orders</title><body style="background: blue">
    <script>fetch('/kept?' + (localStorage.name ?? 'nothing'))</script>
    <form action="/ordered">
      <input name="name" aria-label="Name" ${line('name')}
        oninput="localStorage.name = value; fetch('/typed?' + encodeURIComponent(value))">
      <select name="size" aria-label="Size" ${line('size')} onchange="fetch('/picked?' + value)">
        <option>Small<option>Large</select>
      <button ${line('send')}>Order</button>
    </form>
    <button ${line('ask')} onclick="disabled = true; fetch('/answered?' + confirm('Cancel it?'))">Cancel</button>
    <a href="/invoice" target="_blank" ${line('invoice')}>Invoice</a>
    <a href="/note" download="note.txt" ${line('note')}>Note</a>`,
  '/ordered': '<title>Thanks</title>',
  '/invoice': '<title>Invoice</title>',
  '/note': 'Two lamps',
}

async function startShop() {
  const asked: string[] = []
  // Holds back the answer to an order until the test calls `pack`. In between the agent's click is
  // still under way, which is the moment in which the test looks at the browser's controls. Once
  // resolved it stays so, and later orders don't wait.
  const { promise: packed, resolve: pack } = Promise.withResolvers<void>()
  const server = createServer(async ({ url = '' }, response) => {
    const page = url.replace(/\?.*/, '')
    // Decoded, so that the tests can compare with the text as it was typed, as in `/typed?Ünï 你好`.
    asked.push(decodeURIComponent(url))
    if (page === '/ordered') await packed
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(SITES[page])
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  afterUse(() => {
    server.close()
    server.closeAllConnections()
  })
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/orders`,
    /** Lets orders be answered. */
    pack,
    asked,
    // `asked` is an array, so the whole path and query must match one entry. It is never emptied:
    // a request from earlier on satisfies the wait too.
    hears: (url: string) => vi.waitFor(() => expect(asked).toContain(url)),
  }
}

/**
 * A model that orders something there, by what it has read on the page. Asked to watch it, it does so while it can, and is
 * held after its first look.
 */
function orderFrom(address: string) {
  let page = ''
  let hasWatched = false
  // The reference comes from the page as last read: `[e3] "Size"` gives `e3`. It is looked up when
  // the step runs, not when the list is made.
  const on = (name: string, action: string, more: object = {}) =>
    call('browser_act', { action, ref: new RegExp(`\\[(e\\d+)\\] "${name}"`).exec(page)?.[1], ...more })
  const steps = [
    () => call('browser_act', { action: 'navigate', url: address }),
    () => call('browser_observe'),
    () => on('Name', 'type', { text: 'Ann' }),
    () => on('Size', 'select', { text: 'Large' }),
    () => on('Order', 'click'),
  ]
  return ({ body: { messages } }: ReceivedRequest): Turn => {
    const told = String(messages.at(-1)!.content)
    // The whole conversation is searched, because while watching the last message is a tool result
    // and no longer the user's request.
    if (JSON.stringify(messages).includes('Watch the page')) {
      // The tool stays among those that the conversation began with.
      if (told.includes('There is no tool')) return ['The browser is gone.']
      // The first result that shows the page makes the model hold until the test releases it.
      // Before and after that it looks again at intervals of 200 ms. The flag keeps a later look
      // from holding a second time, which nobody would release.
      const isFirstLook = !hasWatched && told.includes('"Cancel"')
      hasWatched ||= isFirstLook
      return [isFirstLook ? hold() : pause(200), call('browser_observe')]
    }
    // Results that don't show the Order button leave the page as it was, so the references outlast
    // the steps in between.
    if (told.includes('"Order"')) page = told
    // A system message must not use up a step. After the last step the answer quotes the tool's
    // result, which is where `Now at Thanks` comes from.
    const step = messages.at(-1)!.role === 'system' ? undefined : steps.shift()
    return [step?.() ?? `Done. ${told}`]
  }
}

test('the agent orders something in the browser beside the conversation, and the user goes on there', async () => {
  const { folder, shop, user } = chat()
  await say(user, 'Order a lamp')
  await user.press(`Allow all of ${new URL(shop.address).host}`)

  // The order has reached the shop but isn't answered yet, so the agent is still busy and the
  // address field has to be disabled. It is free again only after `pack`.
  await shop.hears('/ordered?name=Ann&size=Large')
  await user.sees('Agent is using the browser')
  const canBrowse = () => user.page.evaluate(`!document.querySelector('.browser-panel input').disabled`)
  await vi.waitFor(async () => expect(await canBrowse()).toBe(false))
  shop.pack()
  await hears(user, 'Now at Thanks')
  await vi.waitFor(async () => expect(await canBrowse()).toBe(true))

  await visit(user, shop.address)
  await showsTabs(user, 'Orders')
  // The agent typed this name, so the user's visit shares the agent's storage.
  await shop.hears('/kept?Ann')
  // A title and a request show only that the page was loaded; the colour shows that it is drawn in
  // the window.
  await vi.waitFor(async () => expect(await isSiteBlue(user)).toBe(true))
  const keyboard = keyboardOf(user.page)
  await clickInSite(user, LINES.indexOf('name'))
  await keyboard.type('Ünï 你好')
  await shop.hears('/typed?Ünï 你好')
  await clickInSite(user, LINES.indexOf('size'))
  await keyboard.press('ArrowDown')
  await keyboard.press('Enter')
  await shop.hears('/picked?Large')
  await clickInSite(user, LINES.indexOf('ask'))
  // The question has the keyboard as soon as it is drawn.
  await vi.waitFor(async () => {
    // Pressed again on each try, since an Enter that comes before the question has no effect on
    // it. The Cancel button disables itself before asking, so a surplus Enter can't ask a second
    // time.
    await keyboard.press('Enter')
    expect(shop.asked).toContain('/answered?true')
  })
  // Measured before the download so that it can be compared once the news of it is shown. If the
  // site moved down, a click aimed at one line would land on another.
  const { y: top } = await placeOfSite(user)
  await clickInSite(user, LINES.indexOf('note'))
  await vi.waitFor(async () =>
    expect(await readFile(path.join(folder, 'downloads/note.txt'), 'utf8')).toBe(SITES['/note']),
  )
  await user.sees('note.txt')
  expect((await placeOfSite(user)).y, 'Nobody loses a click to the news of it').toBe(top)
  await clickInSite(user, LINES.indexOf('invoice'))
  await showsTabs(user, 'Orders', 'Invoice')
  await user.press('Close tab')
  await showsTabs(user, 'Orders')
})

test('a terminal beside the conversation is in its folder, and runs on while the page loads anew', async () => {
  const { user, model } = chat()
  const workspace = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  await writeFile(path.join(workspace.path, 'Roof plan.txt'), 'Slate')
  await beginTask(user)
  model.play(['Done.'])
  await say(user, 'Good morning')
  await hears(user, 'Done.')

  await user.press('Open terminal')
  await types(user, 'ls\r')
  await prints(user, 'Roof plan.txt')
  expect(await faultsOf(user)).toEqual([])
  // The device ends with its last terminal, so this one ends by itself.
  // Asks the emulator where the cursor is, which answers as if somebody typed.
  await types(user, String.raw`printf '\033[6n'; read -sd R; echo "asked $((40 + 2))"; exec timeout 60 cat` + '\r')
  await prints(user, 'asked 42')

  await reload(user)
  await prints(user, 'asked 42')
  await types(user, 'still here\r')
  await prints(user, 'still here\nstill here')
})

test('while the application is away terminals run on, and the browser keeps what sites know', async () => {
  const { folder, shop, user, model } = chat()
  await user.quit()
  const later = await openWindow(folder)
  await click(later, 'Good morning')
  await later.press('Open terminal')
  await prints(later, 'still here\nstill here')
  await types(later, 'and here\r')
  await prints(later, 'and here\nand here')
  // A cursor reply in the text would mean that the replayed output had been answered as if it were
  // new.
  expect(await screen(later)).not.toMatch(/\d+R/)
  await later.press('Terminate terminal session')
  await vi.waitFor(async () => expect(await screen(later)).toBe(''))

  await click(later, 'Order a lamp')
  await later.press('Browser operation')
  await visit(later, shop.address)
  // The last name that the user typed in the first test, read from storage after the application
  // was closed and opened again.
  await shop.hears('/kept?Ünï 你好')
  await say(later, 'Watch the page')
  // Once the look's result is in a request, the model is on hold. Disabling the browser now falls
  // between two calls, and the call after the release finds no tool.
  await vi.waitFor(() => expect(model.requests.at(-1)!.body.messages.at(-1)!.content).toContain('"Cancel"'))
  await later.press('Disable on this device')
  model.release()
  await hears(later, 'The browser is gone.')
  await later.quit()
})

/** Types where the terminal that is shown listens. */
async function types({ page }: Window, text: string): Promise<void> {
  await vi.waitFor(async () => {
    // A missing field gives undefined, not true, so the text is sent once, on the first try that
    // finds the terminal.
    const isThere = await page.evaluate(`(() => {
      const input = document.querySelector('textarea[aria-label="Terminal"]')
      return input?.dispatchEvent(new InputEvent('input', { data: ${JSON.stringify(text)}, inputType: 'insertText' }))
    })()`)
    expect(isThere).toBe(true)
  })
}

async function prints(user: Window, text: string): Promise<void> {
  await vi.waitFor(async () => expect(await screen(user)).toContain(text))
}

function screen({ page }: Window): Promise<string> {
  // The rows are what the emulator has drawn at the moment, so text that has scrolled out of view
  // isn't found. The doubled backslash leaves `\n` for the page's own script to read.
  return page.evaluate(`[...document.querySelectorAll('.xterm-rows > div')].map((row) => row.textContent).join('\\n')`)
}

/** Whether the window shows that colour in the site's middle. */
async function isSiteBlue(user: Window): Promise<boolean> {
  const { x, y, width, height } = await placeOfSite(user)
  const png = Buffer.from(await user.page.capturePng()).toString('base64')
  // The picture travels as base64 inside the script. It is drawn at the window's size in CSS
  // pixels, so the site's coordinates fit even if the capture has more pixels than that. One pixel
  // in the middle decides, with some tolerance for each colour.
  return user.page.evaluate(`(async () => {
    const bytes = Uint8Array.from(atob('${png}'), (letter) => letter.charCodeAt(0))
    const context = new OffscreenCanvas(innerWidth, innerHeight).getContext('2d')
    context.drawImage(await createImageBitmap(new Blob([bytes])), 0, 0, innerWidth, innerHeight)
    const [red, green, blue] = context.getImageData(${x + width / 2}, ${y + height / 2}, 1, 1).data
    return red < 50 && green < 50 && blue > 200
  })()`)
}
