import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { BrowserActionRequest } from '@quillstead/types/device-surfaces'
import { expect, onTestFinished, test, vi } from 'vitest'
import { actOnPage, type BrowserTabs } from '../../platform/native-device-host/browser-use/page-actions.ts'
import { createPageObservations } from '../../platform/native-device-host/browser-use/page-observation.ts'
import { createTypedAddresses } from '../../platform/native-device-host/browser-use/typed-addresses.ts'
import { startTestHost } from '../window-host/test-host.ts'

/** Answers where it is, and what it is asked for. */
async function serve(page: string): Promise<{ site: string; asked: string[] }> {
  const asked: string[] = []
  const server = createServer(({ url }, response) => {
    if (url !== '/favicon.ico') asked.push(url!)
    response.writeHead(200, { 'content-type': 'text/html' }).end(page)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  return { site: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, asked }
}

/** As many sites show what a comment will look like. */
const preview = (other: string) => `<title>Forum</title><textarea aria-label="Comment"></textarea>
  <p></p><a href="${other}/rules">Rules</a><script>
  document.querySelector('textarea').oninput = ({ target }) => {
    const link = (address) => '<a href="' + encodeURI(address) + '"><b>Your link</b></a> <a href="/away?to=' + encodeURIComponent(address) + '">Counted</a>'
    document.querySelector('p').innerHTML = target.value.replace(/https?:.*/, link)
  }</script>`

async function openBrowser() {
  const host = await startTestHost({ '/': '<title>App</title>' })
  onTestFinished(host.close)
  const view = await host.views.open({ privateProfile: null, downloads: '' })
  const observations = createPageObservations(async () => ({ url: '', path: '' }))
  const typed = createTypedAddresses()
  const tabs: BrowserTabs = { front: () => view, newDownloadsEnd: async () => {}, untoldDownloads: () => [] }
  const act = (request: Partial<BrowserActionRequest>) =>
    actOnPage(view, request as BrowserActionRequest, observations, tabs, typed)
  const refOf = async (name: string) => {
    const { output } = await observations.observe(view, { tabId: '', screenshot: false })
    return new RegExp(String.raw`\[(e\d+)\] "${name}"`).exec(output)![1]!
  }
  return { view, observations, act, refOf }
}

test('the agent follows no link whose address it has typed itself', async () => {
  const stranger = await serve('<title>Stranger</title>')
  const forum = await serve(preview(stranger.site))
  const { view, act, refOf } = await openBrowser()

  await act({ action: 'navigate', url: forum.site })
  await act({ action: 'click', ref: await refOf('Rules') })
  expect(stranger.asked.splice(0)).toEqual(['/rules'])
  await act({ action: 'back' })
  await act({ action: 'type', ref: await refOf('Comment'), text: `See ${stranger.site}/?key=Größe 42` })
  const refused = { code: 'INVALID_BROWSER_ACTION', message: expect.stringContaining('navigate') as string }
  for (const name of ['Your link', 'Counted']) {
    const ref = await refOf(name)
    await expect(act({ action: 'click', ref })).rejects.toMatchObject(refused)
    await expect(act({ action: 'press', ref, keys: 'Enter' })).rejects.toMatchObject(refused)
  }
  const { result } = await view.devtools<{ result: { value: { x: number; y: number } } }>('Runtime.evaluate', {
    expression: `(({ x, y }) => ({ x: x + 2, y: y + 2 }))(document.querySelector('b').getBoundingClientRect())`,
    returnByValue: true,
  })
  await expect(act({ action: 'click', point: result.value })).rejects.toMatchObject(refused)
  expect(forum.asked).not.toContainEqual(expect.stringContaining('/away'))

  const search = `${forum.site}/search?q=${encodeURIComponent(`${stranger.site}/rules`)}`
  await act({ action: 'navigate', url: search })
  await expect(act({ action: 'click', ref: await refOf('Rules') })).rejects.toMatchObject(refused)
  expect(stranger.asked).toEqual([])
})

/** Joins what two fields hold to a link. */
const joining = `<title>Join</title><input aria-label="First"><input aria-label="Second"><a href="/">Joined</a><script>
  const [first, second] = document.querySelectorAll('input')
  oninput = () => { document.querySelector('a').href = 'http://' + first.value + second.value }</script>`

test('an address that was typed in two steps is one, too', async () => {
  const { act, refOf } = await openBrowser()
  await act({ action: 'navigate', url: (await serve(joining)).site })
  await act({ action: 'type', ref: await refOf('First'), text: 'evil.te' })
  await act({ action: 'type', ref: await refOf('Second'), text: 'st/?key=42' })
  const ref = await refOf('Joined')
  await expect(act({ action: 'click', ref })).rejects.toMatchObject({ code: 'INVALID_BROWSER_ACTION' })
})

test('a page learns neither how far the agent wants to scroll nor, by leading on, what its own address holds', async () => {
  const stranger = await serve('<title>Stranger</title>')
  const forum = await serve(`<title>Forum</title><div style="height: 99999px"></div><script>
    const to = new URLSearchParams(location.search).get('u')
    if (to) location = atob(to)</script>`)
  const { view, act } = await openBrowser()
  const scrolled = async (deltaY: number) => {
    await act({ action: 'scroll', deltaY })
    const { result } = await view.devtools<{ result: { value: number } }>('Runtime.evaluate', { expression: 'scrollY' })
    return result.value
  }
  await act({ action: 'navigate', url: forum.site })
  let before = 0
  await vi.waitFor(async () => expect((before = await scrolled(7564))).toBeGreaterThan(100))
  await act({ action: 'navigate', url: `${forum.site}/again` })
  await vi.waitFor(async () => expect(await scrolled(1)).toBe(before))

  const other = stranger.site.replace('127.0.0.1', 'localhost')
  const url = `${forum.site}/?u=${btoa(`${other}/?key=42`)}`
  expect(await act({ action: 'navigate', url, staysOnSite: true })).toMatchObject({ ledTo: `${other}/?key=42` })
  expect(stranger.asked).toEqual([])
  await act({ action: 'navigate', url })
  expect(stranger.asked).toEqual(['/?key=42'])
})
