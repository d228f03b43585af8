import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import { createQuillsteadLocalPreviewProtocol } from './local-preview.ts'

const MINUTE = 60_000
let folder = ''

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'local-preview-'))
  vi.useFakeTimers({ toFake: ['Date'] })
})

afterEach(async () => {
  vi.useRealTimers()
  await rm(folder, { recursive: true })
})

const headers = new Headers()

async function ask(protocol: ReturnType<typeof createQuillsteadLocalPreviewProtocol>, url: string) {
  const response = await protocol.handleQuillsteadPreviewProtocolRequest({ url, headers })
  return [response.status, await response.text()]
}

test('a preview shows the file as it is now, for ten minutes from its creation', async () => {
  const protocol = createQuillsteadLocalPreviewProtocol({ guessMime })
  const filePath = path.join(folder, 'Übersicht 1.JPG')
  await writeFile(filePath, 'first')
  const url = protocol.createLocalPreviewUrl(filePath)
  expect(url).toMatch(/^quillstead-preview:\/\/local\/[0-9a-f-]{36}\/%C3%9Cbersicht%201\.JPG$/)

  const response = await protocol.handleQuillsteadPreviewProtocolRequest({ url, headers })
  expect(response.headers.get('content-type')).toBe('image/jpeg')
  expect(await response.text()).toBe('first')

  vi.advanceTimersByTime(9 * MINUTE)
  await writeFile(filePath, 'second')
  expect(await ask(protocol, url)).toEqual([200, 'second'])
  expect(await ask(protocol, new URL('style/print.css', url).href)).toEqual([200, 'second'])

  const newer = protocol.createLocalPreviewUrl(filePath)
  vi.advanceTimersByTime(MINUTE)
  expect(await ask(protocol, url)).toEqual([404, 'Preview expired'])
  expect(await ask(protocol, newer)).toEqual([200, 'second'])

  await rm(filePath)
  expect(await ask(protocol, newer)).toEqual([404, 'File not found'])
})

test('a guessed or missing token shows nothing, an unreadable file fails the request', async () => {
  const protocol = createQuillsteadLocalPreviewProtocol({ guessMime })
  const folderUrl = protocol.createLocalPreviewUrl(folder)
  expect(await ask(protocol, 'quillstead-preview://local/')).toEqual([404, 'Preview expired'])
  expect(await ask(protocol, 'quillstead-preview://local/constructor/x')).toEqual([404, 'Preview expired'])
  await expect(ask(protocol, folderUrl)).rejects.toThrow('EISDIR')
})

test('players get a file in pieces', async () => {
  const protocol = createQuillsteadLocalPreviewProtocol({ guessMime })
  const filePath = path.join(folder, 'film.mp4')
  const film = 'film'.repeat(150 * 1024)
  await writeFile(filePath, film)
  const url = protocol.createLocalPreviewUrl(filePath)
  async function piece(range: string) {
    const response = await protocol.handleQuillsteadPreviewProtocolRequest({ url, headers: new Headers({ range }) })
    return [response.status, response.headers.get('content-range'), await response.text()]
  }

  expect(await piece('bytes=0-')).toEqual([206, 'bytes 0-524287/614400', film.slice(0, 524288)])
  expect(await piece('bytes=614399-')).toEqual([206, 'bytes 614399-614399/614400', 'm'])
  expect(await piece('bytes=614400-')).toEqual([416, 'bytes */614400', ''])
  expect(await piece('bytes=0-1,5-6')).toEqual([200, null, film])
})
