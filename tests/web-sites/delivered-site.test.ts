/*
 * Plays an agent that writes web pages, and checks in a real window what the user, the agent and
 * the pages themselves get to see. Most pages post a message to the window around them; listen
 * keeps the latest one there, and shows waits until it has the expected fields. So listen has to
 * run in a window before a site is opened in it, or the first message is lost. Downloads land in a
 * folder made for these tests, where they can be counted and read.
 */
import { appendFile, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { call } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { Page } from '../../platform/window-host/pages/page.ts'
import { click, hears, openChatForAll, say, type Window, written } from '../conversation/chat-window.ts'
import { clickAt } from '../page/keyboard.ts'
import { openWindow } from '../page/open-window.ts'
import { PARTY_SITE } from './party-site.ts'

let saved: string
beforeAll(async () => {
  saved = await mkdtemp(path.join(tmpdir(), 'saved-by-sites-'))
  vi.stubEnv('XDG_DOWNLOAD_DIR', saved)
})
afterAll(async () => {
  vi.unstubAllEnvs()
  await rm(saved, { recursive: true, force: true })
})
const chat = openChatForAll()

it('the agent sees its own site as the user does, and hears what fails there, without a question', async () => {
  const { user, model } = await chat()
  // Each fault is meant to turn up in what the agent sees: a picture that isn't there, a call of
  // an undefined function, and a move to another host as soon as the page has loaded. The closing
  // script tag in the second page is put together from two parts, because the HTML parser would
  // otherwise end the outer script at it.
  const page = `<title>Party</title><link rel="stylesheet" href="party.css"><h1>Party</h1>
    <img src="missing.png"><script>document.querySelector('h1').title = getComputedStyle(document.body).color
    window.onload = () => { document.title = 'Ready'; location = 'https://elsewhere.example/?secret' }
    missing()</script>`
  // A document that a page makes itself belongs to the site as well.
  const made = `<script>const way = "<title>Made</title><script>location = 'https://further.example/?secret'</"
    location = URL.createObjectURL(new Blob([way + 'script>'], { type: 'text/html' }))</script>`
  // One list for each turn of the model. The answer to a turn's calls is the last message of the
  // next request, which is where the looks are read from below.
  model.play(
    [
      call('write_file', { path: 'fair/index.html', content: page }),
      call('write_file', { path: 'fair/party.css', content: 'body { color: rgb(1, 2, 3) }' }),
      call('write_file', { path: 'fair/made.html', content: made }),
    ],
    [call('browser_act', { action: 'navigate', url: 'fair/made.html' })],
    [call('browser_observe')],
    [call('browser_act', { action: 'navigate', url: 'fair/index.html' })],
    [call('browser_observe')],
    ['It needs mending.'],
  )
  await say(user, 'Make a page, and look at it')
  await hears(user, 'It needs mending.')
  const looks = model.requests.map(({ body }) => String(body.messages.at(-1)!.content))
  // Still at its blob address, so the page that was made by another hasn't got to further.example.
  expect(looks).toContainEqual(expect.stringMatching(/^Made \(blob:/))
  // The last request follows the second observation, so this is the look at index.html.
  const seen = looks.at(-1)!
  // The title was set just before the page tried to leave. Both it and the site's own address are
  // still there.
  expect(seen).toMatch(/^Ready \(https:\/\/[0-9a-f]+\.site/)
  expect(seen).toContain('ReferenceError: missing is not defined')
  expect(seen).toMatch(/Error: .*404.*missing\.png/)
  expect(seen).toContain('follows links to elsewhere.example')
  expect(seen).toContain('heading "Party"')
})

it('a built site shows as on a server, and a script without end stops nothing but its own', async () => {
  const { user, model } = await chat()
  // Reports the path it was loaded from and the one it has moved to. The first must be “/”, with
  // dist as the root, or “/assets/app.js” wouldn't be found either.
  const route = `const from = location.pathname
    history.pushState({}, '', '/settings/profile')
    parent.postMessage({ page: location.pathname, from }, '*')`
  // The sources have an index.html too, whose text is no page of the app. The clock reports itself
  // first and goes into its endless loop 50 milliseconds later.
  const files = {
    'app/package.json': '{}',
    'app/index.html': 'Sources',
    'app/dist/index.html': '<!doctype html><script type="module" src="/assets/app.js"></script>',
    'app/dist/assets/app.js': route,
    'clock/clock.html': `<script>parent.postMessage({ page: 'clock' }, '*'); setTimeout(() => { for (;;); }, 50)</script>`,
  }
  model.play(
    Object.entries(files).map(([name, content]) => call('write_file', { path: name, content })),
    ['Both are there.'],
  )
  await say(user, 'Make a settings page and a clock')
  await hears(user, 'Both are there.')
  await listen(user)
  await click(user, 'clock.html')
  await shows(user, { page: 'clock' })
  // While its frame is there, another site shows.
  const { path: workspace } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  const built = { path: path.join(workspace, 'app/dist/index.html'), workspace_path: workspace, asSite: true }
  const { previewUrl } = await user.call<{ previewUrl: string }>('workspace_create_local_preview_url', built)
  // The window has to answer this while the clock's script is still running, so the loop can't be
  // holding up the window itself.
  await user.page.evaluate(`(() => {
    const frame = document.createElement('iframe')
    frame.src = ${JSON.stringify(previewUrl)}
    document.body.append(frame)
  })()`)
  await shows(user, { page: '/settings/profile', from: '/' })

  // The link fills the whole frame, so that a click in its middle is sure to meet it.
  const mended = `<a href="notes.md" style="position: fixed; inset: 0">Notes</a>
    <script>parent.postMessage({ page: 'mended' }, '*')</script>`
  model.play([call('write_file', { path: 'clock/clock.html', content: mended })], ['It ticks.'])
  await say(user, 'It hangs')
  await hears(user, 'It ticks.')
  // The new version has to replace a page whose script never gives way.
  await shows(user, { page: 'mended' })

  // What is no page opens as files do.
  await writeFile(path.join(workspace, 'clock/notes.md'), 'Wind it up on Sundays')
  // A click reaches a new frame only once the engine has drawn it, of which nobody hears.
  await vi.waitFor(
    async () => {
      // Looked at before each click, so that nothing is clicked any more once the file is open.
      // The error at the end makes waitFor try again.
      if ((await user.page.evaluate<string>('document.body.innerText')).includes('Wind it up on Sundays')) return
      // Measured anew each time, as the frame may have moved or been replaced since.
      const { x, y, width, height } = await user.page.evaluate<DOMRect>(FRAME_PLACE)
      await clickAt(user.page, x + width / 2, y + height / 2)
      throw new Error('The file is not open yet')
    },
    { interval: 1000 },
  )
})

it('a site asks, copies and saves once somebody has pressed something there, and never before', async () => {
  const { user, model } = await chat()
  // The same attempts are made twice, on loading and on a click, and each names its traces after
  // the occasion: a question, a file from a link, a file by its address, a data address, a new
  // window and a copy.
  const site = `<body style="position: fixed; inset: 0"><script>
    async function act(when) {
      const isSure = confirm(when)
      const link = Object.assign(document.createElement('a'), { download: when + '.csv' })
      link.href = URL.createObjectURL(new Blob([when]))
      link.click()
      URL.revokeObjectURL(link.href)
      const file = Object.assign(document.createElement('a'), { download: '', href: 'list.txt' })
      file.dispatchEvent(new MouseEvent('click'))
      location.href = 'data:text/csv,' + when
      open(URL.createObjectURL(new Blob([when], { type: 'application/zip' })))
      const copied = await navigator.clipboard.writeText(when).then(() => true, ({ message }) => message)
      parent.postMessage({ page: when, copied }, '*')
    }
    onbeforeunload = (event) => event.preventDefault()
    onclick = () => act('pressed')
    act('unasked')
  </script>`
  model.play(
    [
      call('write_file', { path: 'shop/list.txt', content: 'Slate' }),
      call('write_file', { path: 'shop/shop.html', content: site }),
    ],
    ['The shop is there.'],
  )
  await say(user, 'Make a shop')
  await hears(user, 'The shop is there.')
  // The data address and the new window carry no file name, so these two are saved as “download”.
  const made = ['pressed.csv', 'download.csv', 'download.zip']
  const asked: string[] = []
  // Evaluated for the sake of its session, which tells of each dialog that opens. The value is of
  // no use.
  const { session } = await (user.page as Page).evaluateAside('0')
  session.on('Page.javascriptDialogOpening', ({ message }) => void asked.push(message))
  await listen(user)
  await click(user, 'shop.html')
  // The attempt without a click has to be over before the first click, or it might profit from it.
  await shows(user, { page: 'unasked' })
  await vi.waitFor(
    async () => {
      // It may take several clicks, and each one that arrives runs everything again. That is why
      // the folder may hold more than the expected files, and the questions are compared as a set.
      if ((await shown(user)).page === 'pressed') return
      const { x, y, width, height } = await user.page.evaluate<DOMRect>(FRAME_PLACE)
      await clickAt(user.page, x + width / 2, y + height / 2)
      throw new Error('Nobody has pressed anything yet')
    },
    { interval: 1000 },
  )
  // If copying had failed, this would hold the words of the error instead.
  await shows(user, { copied: true })
  await vi.waitFor(async () => expect(await readdir(saved)).toEqual(expect.arrayContaining(['list.txt', ...made])))
  // The name “download” doesn't tell which attempt made the file, but its content does.
  for (const name of made) expect(await readFile(path.join(saved, name), 'utf8')).toBe('pressed')
  expect(await readdir(saved)).not.toContain('unasked.csv')
  // A dialog about leaving the page would be reported here too, and make the set differ.
  expect(new Set(asked)).toEqual(new Set(['pressed']))
})

it('a site that the agent makes shows whole, and follows each change while the user writes', async () => {
  const { user, model, folder } = await chat()
  const { path: workspace } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  const writes = Object.entries(PARTY_SITE).map(([name, content]) => call('write_file', { path: name, content }))
  model.play(writes, ['The page is there.'])
  await say(user, 'Make a page for our summer party')
  await hears(user, 'The page is there.')
  // The first line of each card. Five files were written, but only the page to begin with gets
  // one.
  const cards = () =>
    user.page.evaluate<string[]>(
      `[...document.querySelectorAll('.timeline-entry__artifact-files > *')].map((card) => card.innerText.split('\\n')[0])`,
    )
  // They may come a moment after the last word.
  await vi.waitFor(async () => expect(await cards()).toEqual(['index.html']))

  await listen(user)
  await click(user, 'index.html')
  // The colour proves that the style sheet has arrived, and the width of 80 that the picture has.
  await shows(user, { page: '/', colour: 'rgb(255, 246, 213)', picture: 80, visits: 1 })
  await user.sees('Not loaded from the internet: pictures.example')
  await tell(user, 'follow')
  await shows(user, { page: '/way.html', picture: 80, visits: 2 })
  await click(user, 'Back')
  // Every load counts as a visit, also the one by way of Back. So the count tells a page that was
  // loaded again from one that has merely stayed.
  await shows(user, { page: '/', visits: 3 })
  await tell(user, 'follow')
  await shows(user, { page: '/way.html', visits: 4 })
  await tell(user, 'scroll')
  await shows(user, { height: 700 })

  const style = { path: 'party/css/party.css', content: 'body { background: rgb(213, 240, 255) }' }
  model.play([call('write_file', style)], ['It is blue.'])
  await say(user, 'Make it blue')
  // The site's script focuses its own input on each load, which could take the keyboard away from
  // here.
  await user.page.evaluate(`document.querySelector('.conversation-composer textarea').focus()`)
  let typed = ''
  await vi.waitFor(async () => {
    await user.page.evaluate(`document.execCommand('insertText', false, 'a')`)
    // Counted before the check, which may fail and start over, so typed always has as many letters
    // as were inserted.
    typed += 'a'
    // One load more than before, on the same page and at the same height: the change mustn't send
    // the reader back to the start.
    expect(await shown(user)).toMatchObject({ page: '/way.html', colour: 'rgb(213, 240, 255)', height: 700, visits: 5 })
  })
  // A letter that had gone elsewhere while the site was loading would be missing here.
  expect(await written(user)).toBe(typed)
  // At once, which a busy machine may miss now and then. Whoever only looks every few seconds always misses it.
  const file = path.join(workspace, style.path)
  await vi.waitFor(async () => {
    const { at, visits } = await shown(user)
    // From the last change of the file to the message of the reloaded page: a file written at 5000
    // and a message at 5300 make 300, which is in time.
    if (at - (await stat(file)).mtimeMs < 1000) return
    // A line break changes the file but not the style. The new load is awaited before the next
    // try, so that its time is compared with this change.
    await appendFile(file, '\n')
    await shows(user, { visits: visits + 1 })
    throw new Error('The site has followed late each time')
  })
  // Read only now, because each late try above has added a visit.
  const { visits } = await shown(user)
  await user.quit()

  const again = await openWindow(folder)
  await again.sees('New task')
  await listen(again)
  await click(again, 'Make a page for our summer party')
  await click(again, 'index.html')
  // The count goes on from where it was, so what a site stores outlasts the window.
  await shows(again, { page: '/', visits: visits + 1 })

  // Allowed by the user, the picture's host is asked.
  await again.sees('Not loaded from the internet: pictures.example')
  await click(again, 'Load')
  // Loading the picture loads the page once more.
  await shows(again, { page: '/', visits: visits + 2 })
  await vi.waitFor(async () => {
    const words = await again.page.evaluate<string>('document.body.innerText')
    expect(words).not.toContain('Not loaded from the internet')
  })
  await again.quit()
})

/**
 * Coordinates within the window, which is what clickAt is given. toJSON turns the rectangle into a
 * plain object that can leave the page.
 */
const FRAME_PLACE = `document.querySelector('iframe.html-view').getBoundingClientRect().toJSON()`

/**
 * The fields these tests read directly. A site may send others, or leave out visits, as only the
 * party site counts them.
 */
interface Shown {
  page: string
  visits: number
  /** When it was said. */
  at: number
}

/** Keeps what the site has said last. */
async function listen({ page }: Window): Promise<void> {
  // Each message replaces the one before it as a whole, so no field of an older one lingers.
  // Messages without a page are passed over.
  await page.evaluate(`addEventListener('message', ({ data }) => {
    if (data.page) window.shown = { ...data, at: Date.now() }
  })`)
}

function shown({ page }: Window): Promise<Shown> {
  // Undefined until a site has spoken. Inside waitFor this only leads to another try.
  return page.evaluate('window.shown')
}

async function shows(user: Window, expected: object): Promise<void> {
  // Compares just the fields given, and sees only the latest message. One that is quickly followed
  // by another can be missed, so expect what the site settles on.
  await vi.waitFor(async () => expect(await shown(user)).toMatchObject(expected))
}

async function tell({ page }: Window, word: 'follow' | 'scroll'): Promise<void> {
  // The word is put between quotes as it is, which is fine for the two that the type allows.
  await page.evaluate(`document.querySelector('iframe.html-view').contentWindow.postMessage('${word}', '*')`)
}
