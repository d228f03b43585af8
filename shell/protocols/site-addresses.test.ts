import { mkdir, mkdtemp, open, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createKnownSites } from './known-sites.ts'
import { createSiteAddresses } from './site-addresses.ts'

const FILES = [
  'contract.pdf',
  'photos/us.jpg',
  'party/index.html',
  'party/style.css',
  'party/100% süß.png',
  'party/.secret.css',
  'party/about/index.html',
  'party/about/list.json',
  'app/package.json',
  'app/dist/index.html',
  'app/dist/assets/app.js',
]

let root = ''

beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), 'sites-'))
  for (const name of FILES) {
    await mkdir(path.dirname(path.join(root, name)), { recursive: true })
    await writeFile(path.join(root, name), name)
  }
})
afterEach(() => rm(root, { recursive: true }))

/** As the engine asks, which resolves every path before it does. */
async function openSite(page: string, hosts: string[] = []) {
  const sites = createSiteAddresses({
    guessMime,
    openFile: async (filePath) => {
      const handle = await open(filePath)
      return { handle, [Symbol.asyncDispose]: () => handle.close() }
    },
    knownSites: createKnownSites(path.join(root, '.known-sites.json'), console),
  })
  const address = await sites.createSiteUrl(path.join(root, page), { id: 'house', root }, hosts)
  const ask = async (written: string, headers = new Headers()) => {
    const url = new URL(written, address.replace('quillstead-preview:', 'https:')).href.replace(
      'https:',
      'quillstead-preview:',
    )
    return (await sites.answerSite({ url, headers }))!
  }
  return { address, ask, text: async (written: string) => (await ask(written)).text() }
}

test('a page finds its files where it names them, and nothing else', async () => {
  const { address, ask, text } = await openSite('party/about/index.html')
  expect(new URL(address).pathname).toBe('/about/')
  const found = {
    '': 'party/about/index.html',
    '../': 'party/index.html',
    'list.json': 'party/about/list.json',
    '../style.css': 'party/style.css',
    '/100% süß.png': 'party/100% süß.png',
  }
  for (const [written, name] of Object.entries(found)) expect(await text(written)).toBe(name)
  // People's photos lie beside the site, and its addresses end at its own folder.
  expect(await text('../../photos/us.jpg')).toBe('photos/us.jpg')
  for (const hidden of [
    '../../contract.pdf',
    '/..%2fcontract.pdf',
    '/..%5c..%5ccontract.pdf',
    '/.secret.css',
    '/missing.css',
  ]) {
    expect([hidden, (await ask(hidden)).status]).toEqual([hidden, 404])
  }
  const { status, headers } = await ask('/about')
  expect([status, headers.get('location')]).toEqual([302, address])
})

test('a built application has its paths from the root, and routes that no file stands for', async () => {
  const { address, ask, text } = await openSite('app/dist/index.html')
  expect(new URL(address).pathname).toBe('/')
  expect((await ask('/assets/app.js')).headers.get('content-type')).toBe('application/javascript; charset=utf-8')
  expect(await text('/settings/profile')).toBe('app/dist/index.html')
  expect((await ask('/settings/profile.json')).status).toBe(404)
})

test('every answer has the rules of its site, and films come in pieces', async () => {
  const { ask } = await openSite('party/index.html')
  for (const written of ['', 'style.css', 'missing.js', '/about']) {
    const { headers } = await ask(written)
    expect(headers.get('content-security-policy')).toContain("default-src 'self'")
    expect(headers.get('cache-control')).toBe('no-store')
  }
  const piece = await ask('../photos/us.jpg', new Headers({ range: 'bytes=7-' }))
  expect([piece.status, await piece.text()]).toEqual([206, 'us.jpg'])
})

test('a site keeps its address, which is known only once it was opened', async () => {
  const first = await openSite('party/index.html')
  expect((await openSite('party/index.html')).address).toBe(first.address)
  const { ask } = await openSite('app/dist/index.html')
  expect((await ask(first.address.replace('quillstead-preview:', 'https:'))).status).toBe(404)
})

test('a folder that was shown as a site stays one when a first page comes to lie above it', async () => {
  const { address } = await openSite('party/index.html')
  await writeFile(path.join(root, 'index.html'), 'new')
  const again = await openSite('party/index.html')
  expect(again.address).toBe(address)
  expect(await again.text('/style.css')).toBe('party/style.css')
  const top = await openSite('index.html')
  expect(await top.text('/')).toBe('new')
})

test('a site loads from the hosts that the user allows, and nothing else gets into its rules', async () => {
  const { ask } = await openSite('party/index.html', ['pictures.example', "evil.example; script-src 'none'"])
  const policy = (await ask('')).headers.get('content-security-policy')
  expect(policy).toContain('https://pictures.example')
  expect(policy).not.toContain('evil')
})
