import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { pdf } from '../../attachments/documents.fixture.ts'
import type { ToolCall } from '../../tool-contract/tool.ts'
import { TEST_CALL, TEST_TEXTS } from '../tools.fixture.ts'
import { createWebFetchTool } from './web-fetch-tool.ts'

const workplace = { folder: null, ownFolder: '/', commandPath: '' }
const call: ToolCall = { ...TEST_CALL, isAllowed: true, mayBeLedTo: async () => true }

/** Fetches from a server of this machine, as if it stood on the internet. */
async function fetchFrom(listener: RequestListener, path = '/', asked = call, from?: number): Promise<unknown> {
  const server = createServer(listener)
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  try {
    const url = `http://localhost:${port}${path}`
    return await createWebFetchTool(TEST_TEXTS, () => true).run({ url, from }, workplace, asked)
  } finally {
    server.close()
    server.closeAllConnections()
  }
}

test.each([
  'http://127.0.0.1:1/',
  'http://2130706433/',
  'http://localhost:1/',
  'http://[::1]/',
  'http://[::ffff:10.0.0.1]/',
  'https://192.168.1.1/',
  'http://169.254.169.254/latest/meta-data',
  'http://100.64.0.1/',
  'http://0.0.0.0/',
  'http://[fd00::1]/',
  'http://[fe80::1]/',
])('%s belongs to this machine or a private network', async (url) => {
  await expect(createWebFetchTool(TEST_TEXTS).run({ url }, workplace, call)).rejects.toThrow('private networks')
})

test.each(['file:///etc/passwd', 'ftp://example.com/', 'nonsense'])('%s is no page', async (url) => {
  await expect(createWebFetchTool(TEST_TEXTS).run({ url }, workplace, call)).rejects.toThrow('Only http')
})

test('a redirect to a private address is not followed', async () => {
  const server = createServer((_, response) => response.writeHead(302, { location: 'http://10.0.0.1/' }).end())
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const tool = createWebFetchTool(TEST_TEXTS, (address) => address === '127.0.0.1')
  await expect(tool.run({ url }, workplace, call)).rejects.toThrow('private networks')
  server.close()
})

test('an address of the agent’s own making leads to no other site, unless that is allowed', async () => {
  const run = (mayBeLedTo: ToolCall['mayBeLedTo']) => {
    const answer: RequestListener = ({ url, headers }, response) =>
      void (url === '/' ? response.end('Secret') : response.writeHead(302, { location: placeFor(headers.host!) }).end())
    return fetchFrom(answer, '/lead?to=elsewhere', { ...call, mayBeLedTo })
  }
  const placeFor = (host: string): string => `http://${host.replace('localhost', '127.0.0.1')}/`
  await expect(run(async () => false)).rejects.toThrow(/another site: http:\/\/127\.0\.0\.1/)
  expect(await run(async (address) => address.startsWith('http://127.0.0.1'))).toMatchObject({ content: 'Secret' })
})

test('a page becomes text, in whatever charset and packing it comes', async () => {
  const page = Buffer.concat([
    Buffer.from('<title>A &amp; B</title><style>x{}</style><h1>Caf'),
    Buffer.from([0xe9]),
    Buffer.from(
      '</h1><p>See <a href="https://example.com/">this</a> <a href="more?a=1">and more</a></p><script>no()</script>',
    ),
  ])
  const result = await fetchFrom((request, response) => {
    if (request.url === '/old') return response.writeHead(301, { location: '/new' }).end()
    response.writeHead(200, { 'content-type': 'text/html; charset=iso-8859-1', 'content-encoding': 'gzip' })
    return response.end(gzipSync(page))
  }, '/old')
  expect(result).toEqual({
    url: expect.stringMatching(/\/new$/),
    status: 200,
    title: 'A & B',
    content: expect.stringMatching(
      /^Café\n\nSee this \[https:\/\/example\.com\/\] and more \[http:\/\/localhost:\d+\/more\?a=1\]$/,
    ),
    is_truncated: false,
  })
})

test('an endless page is cut, and what is no text is refused', async () => {
  const endless: RequestListener = (_, response) => {
    response.writeHead(200, { 'content-type': 'text/plain' })
    const more = (): void => void response.write('x'.repeat(65_536), () => response.destroyed || setImmediate(more))
    more()
  }
  expect(await fetchFrom(endless)).toMatchObject({ is_truncated: true })
  const picture: RequestListener = (_, response) => response.writeHead(200, { 'content-type': 'image/png' }).end()
  await expect(fetchFrom(picture)).rejects.toThrow('image/png')
})

test.each([
  ['mostly scripts', `<script>${'x'.repeat(1_000_000)}</script><p>Text`],
  ['nested too deeply', `${'<b>'.repeat(100_000)}Text`],
  ['never closed', `<p>Text<svg>${'<title'.repeat(100_000)}`],
])('a page that is %s is read in no time', async (_, page) => {
  const startedAt = performance.now()
  const html: RequestListener = (_request, response) =>
    void response.writeHead(200, { 'content-type': 'text/html' }).end(page)
  expect(await fetchFrom(html)).toMatchObject({ content: expect.stringMatching(/^\s*Text\s*$/) })
  expect(performance.now() - startedAt).toBeLessThan(2000)
})

test('a long page is read on where the last part ended', async () => {
  const long: RequestListener = (_, response) => response.end(`${'x'.repeat(40_000)}The end`)
  expect(await fetchFrom(long)).toMatchObject({ is_truncated: true, next: 40_000 })
  expect(await fetchFrom(long, '/', call, 40_000)).toMatchObject({ content: 'The end', is_truncated: false })
})

test('a very long page is read to its end, and so is a table in it', async () => {
  const rows = Array.from({ length: 12_000 }, (_, row) => `<tr><td>Row ${row}</td><td>${row * 7}</td></tr>`)
  const photo = `<img src="data:image/png;base64,${'QUJD'.repeat(100_000)}">`
  const page = `${photo}<p>Some text</p>${'<!-- no text -->'.repeat(1000)}<table>${rows.join('')}</table><p>The end</p>`
  const html: RequestListener = (_, response) => void response.writeHead(200, { 'content-type': 'text/html' }).end(page)
  let text = ''
  for (let from: number | undefined = 0; from !== undefined;) {
    const part = (await fetchFrom(html, '/', call, from)) as { content: string; next?: number }
    text += part.content
    from = part.next
  }
  expect(text.match(/^Row \d+ +\d+$/gm)).toHaveLength(rows.length)
  expect(text).toMatch(/^Some text\s+Row 0 [^]*The end$/)
})

test('a PDF is read as text, whatever its server calls it', async () => {
  const server = (type: string): RequestListener => {
    return (_, response) => void response.writeHead(200, { 'content-type': type }).end(pdf('The notice period'))
  }
  const content = expect.stringContaining('The notice period')
  expect(await fetchFrom(server('application/pdf'))).toMatchObject({ content })
  expect(await fetchFrom(server('application/octet-stream'), '/terms.pdf?v=2')).toMatchObject({ content })
})
