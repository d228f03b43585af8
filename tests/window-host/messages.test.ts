import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DesktopHost, HostWindow } from '../../shell/host/desktop-host.ts'
import { createWindowHost } from '../../platform/window-host/window-host.ts'

let host: DesktopHost
let window: HostWindow
let folder: string

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'window-host-'))
  host = createWindowHost({
    isPackaged: false, version: '1.0.0', appRoot: folder, resourcesRoot: folder, launchScript: null,
    headless: true, applicationUrls: ['quillstead://app/'],
  })
  host.app.setUserDataPath(folder)
  await host.app.whenReady()
  host.schemes.handle('quillstead', async () => new Response('<title>Hello</title>', { headers: { 'content-type': 'text/html' } }))
  window = host.windows.create({
    width: 800, height: 600, title: 'Test', backgroundColor: '#fff', spellcheck: false, backgroundThrottling: false,
    pageScript: 'messages.expose("bridge", { ask: messages.invoke })',
  })
  await window.load('quillstead://app/')
})

afterAll(async () => {
  await rm(folder, { recursive: true, force: true })
})

test('a page gets its answer', async () => {
  host.messages.handle('echo', (_event, value) => value)
  expect(await window.page.evaluate('bridge.ask("echo", { a: 1 }).then(JSON.stringify)')).toBe('{"a":1}')
})
