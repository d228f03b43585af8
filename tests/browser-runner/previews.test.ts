import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { startTestHost } from '../window-host/test-host.ts'
import runner from './frame/runner.ts?script'
import serviceWorker from './frame/service-worker.ts?script'
import page from './page.ts?script'

test('the page engine shows a site on an origin of its own until it is released, or its page has gone', async () => {
  const port = await serveRunner()
  const originTemplate = `http://{sessionId}.preview.localhost:${port}/`
  const { close, open } = await startTestHost({ '/': `<body><script>${page}</script></body>` }, async ({ app }) => {
    // Pages reach no other port of this machine.
    app.setEngineSwitch('ip-address-space-overrides', `127.0.0.1:${port}=public`)
  })
  onTestFinished(close)
  const window = await open('quillstead://app/')
  const run = (script: string) => window.page.evaluate(`(async () => { ${script} })()`)
  const openSite = () => run(`site = await exported.openSite('${originTemplate}'); return site.url`)
  const show = (url: unknown) => run(`return exported.showSite(${JSON.stringify(url)})`)

  const first = await openSite()
  expect(await show(first)).toBe('Inline, and read when it is wanted')
  await run('await site.release()')
  expect(await show(first)).toBe('Gone')

  const orphan = await openSite()
  await window.load('quillstead://app/')
  expect(await show(await openSite())).toBe('Inline, and read when it is wanted')
  expect(await show(orphan)).toBe('Gone')
})

async function serveRunner(): Promise<number> {
  const files: Record<string, [mediaType: string, text: string]> = {
    '/': ['text/html', '<script src="/runner.js"></script>'],
    '/runner.js': ['text/javascript', runner],
    '/service-worker.js': ['text/javascript', serviceWorker],
  }
  const server = createServer(({ url = '' }, response) => {
    const [mediaType, text] = files[url] ?? ['text/plain', 'Not found']
    response.writeHead(url in files ? 200 : 404, { 'content-type': mediaType }).end(text)
  })
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  return (server.address() as AddressInfo).port
}
