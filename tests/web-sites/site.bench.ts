import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import type { Measure } from '../../scripts/bench/harness.ts'
import { createKnownSites } from '../../shell/protocols/known-sites.ts'
import { createSiteAddresses } from '../../shell/protocols/site-addresses.ts'
import { openConfinedFile } from '../../shell/workspace-files/confined-file.ts'
import { startTestHost } from '../window-host/test-host.ts'

const OF_EACH_KIND = 60
const KINDS: Record<string, [text: string, element: (name: string) => string]> = {
  css: ['p { color: red }\n'.repeat(150), (name) => `<link rel="stylesheet" href="${name}">`],
  js: ['window.loaded = 1\n'.repeat(250), (name) => `<script src="${name}"></script>`],
  svg: ['<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>', (name) => `<img src="${name}">`],
}

/** A page with many files beside it, here and from a plain server. */
export default async function (measure: Measure) {
  const folder = await mkdtemp(path.join(tmpdir(), 'large-site-'))
  const site = path.join(folder, 'site')
  await mkdir(site)
  let html = '<!doctype html><body>'
  for (const [kind, [text, elementFor]] of Object.entries(KINDS)) {
    for (let index = 0; index < OF_EACH_KIND; index++) {
      await writeFile(path.join(site, `${index}.${kind}`), text)
      html += elementFor(`${index}.${kind}`)
    }
  }
  await writeFile(path.join(site, 'index.html'), html)

  const server = createServer(async ({ url = '' }, response) => {
    const name = path.join(site, url === '/' ? 'index.html' : url)
    const bytes = await readFile(name).catch(() => null)
    const headers = { 'content-type': guessMime(name), 'cache-control': 'no-store' }
    response.writeHead(bytes ? 200 : 404, headers).end(bytes)
  })
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  const address = `127.0.0.1:${(server.address() as AddressInfo).port}`

  const host = await startTestHost({ '/': '<body></body>' }, async ({ app }) => {
    app.setEngineSwitch('ip-address-space-overrides', `${address}=public`)
  })
  const { createSiteUrl, answerSite } = createSiteAddresses({
    guessMime,
    openFile: openConfinedFile,
    knownSites: createKnownSites(path.join(folder, 'known-sites.json'), console),
  })
  host.schemes.handle('quillstead-preview', async (request) => (await answerSite(request))!)
  const siteUrl = await createSiteUrl(path.join(site, 'index.html'), { id: 'house', root: folder })
  const { page } = await host.open('quillstead://app/')
  const open = (url: string) => () =>
    page.evaluate<number>(`new Promise((resolve) => {
      const start = performance.now()
      const frame = document.createElement('iframe')
      frame.src = ${JSON.stringify(url)}
      frame.onload = () => {
        resolve(performance.now() - start)
        frame.remove()
      }
      document.body.append(frame)
    })`)
  await measure({
    name: `From the click to a page with ${OF_EACH_KIND * Object.keys(KINDS).length} files`,
    rounds: 7,
    run: open(siteUrl),
    peer: { name: 'from a plain server on this computer', run: open(`http://${address}/`) },
    limit: { ratio: 1 },
  })
  await host.close()
  server.close()
  server.closeAllConnections()
  await rm(folder, { recursive: true, force: true })
}
