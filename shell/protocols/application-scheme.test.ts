import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { builtFileHeaders, createApplicationScheme } from './application-scheme.ts'

let folder = ''

beforeAll(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'application-scheme-'))
  await mkdir(path.join(folder, 'page', 'assets'), { recursive: true })
  await mkdir(path.join(folder, 'page-secrets'))
  await writeFile(path.join(folder, 'page', 'index.html'), 'the page')
  await writeFile(path.join(folder, 'page', 'assets', 'größe 1.js'), 'an asset')
  await writeFile(path.join(folder, 'page-secrets', 'key.txt'), 'a secret')
})

afterAll(() => rm(folder, { recursive: true }))

function scheme(headers?: (builtPath: string) => Record<string, string>) {
  return createApplicationScheme({
    buildRoot: path.join(folder, 'page'),
    loadFile: async (filePath) => new Response(await readFile(filePath)),
    headers,
  })
}

test.each([
  ['quillstead://app/', 200, 'the page'],
  ['tavel://app/', 200, 'the page'],
  ['quillstead://app/assets/gr%C3%B6%C3%9Fe%201.js?v=2', 200, 'an asset'],
  ['quillstead://app/conversation/42', 200, 'the page'],
  ['quillstead://app/assets', 200, 'the page'],
  ['quillstead://app/%00', 200, 'the page'],
  ['quillstead://app/..%2f..%2fetc%2fpasswd', 403, 'Forbidden'],
  ['quillstead://app/..%2fpage-secrets%2fkey.txt', 403, 'Forbidden'],
  ['quillstead://app/%', 404, 'Not found'],
  ['quillstead://app/%E0%A4%A', 404, 'Not found'],
])('%s', async (url, status, body) => {
  const response = await scheme().handleQuillsteadProtocolRequest({ url })
  expect(response.status).toBe(status)
  expect(await response.text()).toBe(body)
})

test('later windows get the page of the first one, whatever lies there by then', async () => {
  const { handleQuillsteadProtocolRequest } = scheme()
  const page = async () => (await handleQuillsteadProtocolRequest({ url: 'quillstead://app/' })).text()
  expect(await page()).toBe('the page')
  await writeFile(path.join(folder, 'page', 'index.html'), 'the page of another version')
  expect([await page(), await page()]).toEqual(['the page', 'the page'])
  await writeFile(path.join(folder, 'page', 'index.html'), 'the page')
})

test('headers go by the file that is served, not by the route', async () => {
  const headers = (builtPath: string) => ({ 'x-served': builtPath })
  const served = async (url: string) =>
    (await scheme(headers).handleQuillsteadProtocolRequest({ url })).headers.get('x-served')
  expect(await served('quillstead://app/settings')).toBe('/index.html')
  await writeFile(path.join(folder, 'page', 'assets', 'worker.js'), '')
  expect(await served('quillstead://app/assets/worker.js')).toBe('/assets/worker.js')
})

test('scripts of workers may reach nobody, and the page keeps the policy of its document', () => {
  const policy = (builtPath: string) => builtFileHeaders(builtPath)['Content-Security-Policy']
  expect(policy('/assets/formats.worker-B1x_-2.js')).toMatch(/^default-src 'none'/)
  expect(policy('/assets/worker-B1x_-2.js')).toBeUndefined()
  expect(policy('/index.html')).toBeUndefined()
})
