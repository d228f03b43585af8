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

async function ask(protocol: ReturnType<typeof createQuillsteadLocalPreviewProtocol>, url: string) {
  const response = await protocol.handleQuillsteadPreviewProtocolRequest({ url })
  return [response.status, await response.text()]
}

test('a preview shows the file as it is now, for ten minutes from its creation', async () => {
  const protocol = createQuillsteadLocalPreviewProtocol({ guessMime })
  const filePath = path.join(folder, 'Übersicht 1.JPG')
  await writeFile(filePath, 'first')
  const url = protocol.createLocalPreviewUrl(filePath)
  expect(url).toMatch(/^quillstead-preview:\/\/local\/[0-9a-f-]{36}\/%C3%9Cbersicht%201\.JPG$/)

  const response = await protocol.handleQuillsteadPreviewProtocolRequest({ url })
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
