/*
 * Follows a shared file from the agent that writes it to a second browser that opens its link. The
 * application, the cloud and the reader run together; the reader serves from the cloud's store, at
 * the address that the cloud was told to put into links. Two files are shared, a page and a plan,
 * and the sharing of the plan is then ended.
 */
import path from 'node:path'
import { createTestModelProvider } from '@quillstead/test-model-provider/server'
import { call } from '@quillstead/test-model-provider/turns'
import { expect, it, vi } from 'vitest'
import { openReader } from '../../platform/cloud/reader/open-reader.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { click, hears, say } from '../conversation/chat-window.ts'
import { sharePageEngine } from '../kit-gallery/page-engine.ts'
import { copyAnnsData } from '../page/anns-data.ts'
import { openWindow, startCloud } from '../page/open-window.ts'
import { afterUse } from '../shell/end-of-use.ts'
import { quietPort } from '../shell/quiet-port.ts'
import { temporaryFolder } from '../shell/running-application.ts'

/**
 * Chosen before anything starts, since the links contain it and the reader must listen on it.
 */
const PORT = quietPort()
/** Every engine knows that this leads to its own machine. */
const SHARES = `http://files.localhost:${PORT}`
/**
 * The picture and the diagram are the two SVG images counted at the end.
 */
const PLAN =
  '# Offene Ateliers\n\n| Tag | Stunden |\n|---|---|\n| Samstag | 11 bis 18 |\n\n![Weg](weg.svg)\n\n```mermaid\ngraph TD; A-->B\n```\n'
/**
 * The width of 30 is what shows later that the picture has really loaded.
 */
const WAY = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"><path d="M0 0h30v20z"/></svg>'
/**
 * Each file beside the page leaves a trace: look.css colours the heading, hours.js lengthens the
 * title, weg.svg has its width.
 */
const PAGE = `<!doctype html><title>Ateliers</title><link rel="stylesheet" href="look.css"><h1>Ateliers</h1>
<img src="weg.svg"><script src="hours.js"></script><a href="Ateliers.md">Plan</a>`

it('a file that somebody shares opens by its link in a browser that knows nothing of them, until they end it', async () => {
  await prepareBuild()
  const folder = await temporaryFolder()
  const model = await createTestModelProvider({ format: 'openai', wantsKey: false })
  afterUse(() => model.close())
  await copyAnnsData(folder, model)
  const cloud = await startCloud(path.join(folder, 'data/cloud'), 0, SHARES)
  await cloud.ready
  const reader = await openReader({ store: cloud.store, port: PORT, log: console })
  afterUse(reader.close)
  const user = await openWindow(folder, cloud.port)

  const files = {
    'weg.svg': WAY,
    'look.css': 'h1 { color: rgb(1, 2, 3) }',
    'hours.js': 'document.title += " 11 bis 18"',
  }
  const written = { ...files, 'Ateliers.html': PAGE, 'Ateliers.md': PLAN }
  // Each file is a separate step of the model, and the closing word tells the test that the
  // writing is over.
  model.play(...Object.entries(written).map(([path, content]) => [call('write_file', { path, content })]), ['Written.'])
  await say(user, 'Write the plan')
  await hears(user, 'Written.')
  // The same switch turns sharing on and off, so what a click does depends on the state before it.
  const toggle = () => user.page.evaluate(`document.querySelector('.share-dialog [role=switch]').click()`)
  const share = async (name: string, beside: string[]) => {
    await click(user, name)
    await user.press('Share')
    await user.sees('Web sharing is off')
    for (const file of beside) await user.sees(file)
    // The switch is clicked only when the dialog is no longer busy.
    await vi.waitFor(async () => {
      expect(await user.page.evaluate(`document.querySelector('.share-dialog').ariaBusy`)).toBeNull()
    })
    await toggle()
    // The link appears some time after the click. Until its last part has 22 characters the check
    // fails and is tried again.
    return vi.waitFor(async () => {
      const address = await user.page.evaluate<string>(`document.querySelector('.share-dialog__link input').value`)
      expect(address.replace(`${SHARES}/`, '')).toMatch(/^[\w-]{22}$/)
      return address
    })
  }
  const pageLink = await share('Ateliers.html', Object.keys(files))
  // The plan comes last, so its dialog is the one still open when the switch is used again below.
  const link = await share('Ateliers.md', ['weg.svg'])

  const { takePage } = await sharePageEngine()
  const stranger = await takePage({})
  afterUse(() => stranger.close())
  const widthOfPicture = () =>
    stranger
      .locator('img')
      .first()
      .evaluate((picture) => (picture as HTMLImageElement).naturalWidth)
  await stranger.goto(pageLink)
  expect(await stranger.title()).toBe('Ateliers 11 bis 18')
  expect(await stranger.locator('h1').evaluate((title) => getComputedStyle(title).color)).toBe('rgb(1, 2, 3)')
  expect(await widthOfPicture()).toBe(30)
  await stranger.goto(link)
  expect(await stranger.title()).toBe('Ateliers.md')
  expect(await stranger.locator('h1').innerText()).toBe('Offene Ateliers')
  expect(await stranger.locator('td').allInnerTexts()).toEqual(['Samstag', '11 bis 18'])
  expect(await widthOfPicture()).toBe(30)
  expect(await stranger.locator('img[src^="data:image/svg"]').count()).toBe(2)

  await toggle()
  // Waiting for this puts the reload after the end of the sharing.
  await user.sees('Web sharing is off')
  await stranger.reload()
  expect(await stranger.title()).toBe('This link has ended')
})
