/*
 * Tests how pages of the application reach the cloud service, which here listens on a local port.
 * One window is shared by both tests, and each puts its own server on that port: the first the
 * real service, started twice, the second a bare one that shows what gets through. Requests are
 * made inside the page, so the engine's own rules for origins and networks apply to them.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { CLOUD_ORIGIN } from '../../platform/cloud/origin.ts'
import { createCloud } from '../../platform/cloud/server.ts'
import { createLocalServices } from '../../platform/local-services.ts'
import { PAGE_ORIGIN } from '../../platform/window-host/page-origin.ts'
import type { HostPage } from '../../shell/host/desktop-host.ts'
import { afterUse, forAllTests } from '../shell/end-of-use.ts'
import { quietPort } from '../shell/quiet-port.ts'
import { startTestHost } from '../window-host/test-host.ts'

/** A window of the application whose pages know the service on this port as the cloud. Tests may add pages. */
const application = forAllTests(async () => {
  const port = quietPort()
  // Handed out with the host, so that a test can add a page after the window has opened.
  const pages: Record<string, string> = { '/': '<!doctype html><title>Home</title><body>' }
  const host = await startTestHost(pages, async ({ app }) => {
    const services = createLocalServices({
      version: '1.2.3',
      apiOrigin: CLOUD_ORIGIN,
      cloudPort: port,
      developmentServerUrl: null,
      notice: () => undefined,
    })
    const { resolverRules, publicEndpoints } = await services.start('')
    for (const rule of resolverRules) app.setEngineSwitch('host-resolver-rules', rule)
    // Has the engine count the endpoint as a public address, though it lies on this machine.
    for (const endpoint of publicEndpoints) app.setEngineSwitch('ip-address-space-overrides', `${endpoint}=public`)
  })
  afterUse(host.close)
  const { page } = await host.open('quillstead://app/')
  return { port, pages, host, page }
})

it('signs a user in whose page stays open while the service is away', async () => {
  // Both starts use this folder, so what the first service stored is there for the second.
  const dir = await mkdtemp(path.join(tmpdir(), 'quillstead-cloud-'))
  onTestFinished(() => rm(dir, { recursive: true, force: true }))
  let code = ''
  const { port, host, page } = application()
  const start = async () => {
    const cloud = await createCloud({
      dir,
      port,
      pageOrigins: [PAGE_ORIGIN],
      version: '1.2.3',
      deliver: (mail) => {
        code = mail.code
        host.dialogs.notice(null, { title: mail.subject, text: mail.code, isCode: true })
      },
      log: console,
    })
    // The first service is also closed in the middle of the test, so `close` has to bear a second
    // call.
    onTestFinished(cloud.close)
    return cloud
  }
  const cloud = await start()

  const email = 'ada@example.com'
  expect(await ask(page, 'POST email/send-code', { email, scene: 'register' })).toMatchObject({ success: true })
  // The code stands before the user, where the page finds nothing but an empty element.
  await vi.waitFor(async () => {
    // The notice is the one open popover in the page.
    expect(await page.evaluate(`document.querySelectorAll(':popover-open').length`)).toBe(1)
  })
  // Neither the markup nor a selection may give the page's scripts the code.
  expect(await page.evaluate('document.documentElement.outerHTML + getSelection().toString()')).not.toContain(code)

  // `code` is copied here, so the mail must have been delivered before.
  const form = { email, code, password: 'abc123', password_confirm: 'abc123' }
  const registered = (await ask(page, 'POST email/register', form)) as { data: { token: { access_token: string } } }
  const { access_token } = registered.data.token
  await cloud.close()
  // With the service closed, `ask` gives the engine's error as text.
  expect(await ask(page, 'GET me', undefined, access_token)).toBe('TypeError: Failed to fetch')
  await start()
  // The token came from the first service, and the second must still know its user.
  expect(await ask(page, 'GET me', undefined, access_token)).toMatchObject({ data: { user: { email } } })
})

it('is all that pages reach on this machine, and foreign frames can read nothing at all', async () => {
  const { port, pages, page } = application()
  // Does nothing until the first piece has been sent; from then on it ends that answer.
  let finish = () => {}
  await listen(port, (request, response) => {
    // Names the application's origin alone, so a frame from elsewhere may not read the answer.
    response.setHeader('access-control-allow-origin', PAGE_ORIGIN)
    if (request.url === '/picture') {
      response.setHeader('content-type', 'image/svg+xml')
      response.end('<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>')
    } else if (request.url === '/first-piece-read') {
      response.end()
      finish()
    } else {
      // The rest is held back until the page reports the first piece. If pieces were gathered
      // before the page saw them, that report would never come and the answer would never end.
      finish = () => void response.end('two')
      response.write('one')
    }
  })
  const asked: unknown[] = []
  // Allows every origin, so when a page fails here, the sharing headers are not the cause. Port 0
  // lets the system choose a free one.
  const other = await listen(0, ({ headers }, response) => {
    asked.push(headers)
    response.setHeader('access-control-allow-origin', '*').end('secret')
  })
  // Source text, because it runs both in the window's page and in the frame. For each origin it
  // gives two results, one for a fetch and one for a picture, and a failure is given as the
  // error's name.
  const attempts = `
    const attempt = (action) => action().catch((error) => error.name)
    const reachBoth = () => Promise.all(['${CLOUD_ORIGIN}', 'http://127.0.0.1:${other}'].map(reach))
    const reach = (origin) => Promise.all([
      attempt(async () => {
        const pieces = []
        for await (const piece of (await fetch(origin)).body) {
          if (pieces.push(new TextDecoder().decode(piece)) === 1) void fetch(origin + '/first-piece-read')
        }
        return pieces.join(' ')
      }),
      attempt(async () => {
        const picture = new Image()
        picture.src = origin + '/picture'
        await picture.decode()
        return picture.width
      }),
    ])`
  pages['/frame.html'] = `<script>${attempts}
    reachBoth().then((seen) => parent.postMessage(seen, '*'))
  </script>`

  // The cloud comes first: both pieces, and a picture 7 wide. The other server gives only errors.
  expect(await page.evaluate(`(() => { ${attempts}\n return reachBoth() })()`)).toEqual([
    ['one two', 7],
    ['TypeError', 'EncodingError'],
  ])
  // The frame has an origin other than the application's, and can tell what it saw only by a
  // message.
  const [ofCloud, ofOther] = await page.evaluate<unknown[][]>(`new Promise((resolve) => {
    addEventListener('message', ({ data }) => resolve(data), { once: true })
    const frame = document.createElement('iframe')
    frame.src = 'quillstead-preview://local/frame.html'
    document.body.append(frame)
  })`)
  // Only the fetch is checked for the cloud; the picture's result is left open.
  expect(ofCloud![0]).toBe('TypeError')
  expect(ofOther).toEqual(['TypeError', 'EncodingError'])
  // The other server's requests didn't merely fail to be read: none of them arrived.
  expect(asked).toEqual([])
})

async function listen(port: number, answer: RequestListener): Promise<number> {
  const server = createServer(answer)
  // `close` only stops new connections; those still open have to be ended as well, or the server
  // would linger.
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  await new Promise<void>((resolve) => void server.listen(port, '127.0.0.1', resolve))
  return (server.address() as AddressInfo).port
}

/** As the page's own client asks; answers the error's text when there is no answer. */
function ask(page: HostPage, route: string, body?: object, token?: string): Promise<unknown> {
  // `POST email/register` becomes the method `POST` and the name `email/register`.
  const [method, name] = route.split(' ')
  // Without a body the field is undefined, which `JSON.stringify` leaves out, as a GET request
  // needs.
  const init = {
    method,
    headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    body: body && JSON.stringify(body),
  }
  const url = `${CLOUD_ORIGIN}/api/v1/auth/${name}`
  return page.evaluate(`fetch('${url}', ${JSON.stringify(init)}).then((answer) => answer.json()).catch(String)`)
}
