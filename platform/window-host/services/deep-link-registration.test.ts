import { execFileSync, spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createDeepLinkRegistration } from './deep-link-registration.ts'
import { createRunNow } from './run-now.ts'

let folder = ''
const log = vi.fn<(message: string) => void>()

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'deep-links-'))
  log.mockClear()
})

afterEach(() => rmSync(folder, { recursive: true }))

test.skipIf(!hasLinuxDesktopTools())('a Linux desktop opens links with exactly the registered command', async () => {
  const env = { ...process.env, XDG_DATA_HOME: folder, XDG_CONFIG_HOME: folder, XDG_CURRENT_DESKTOP: '' }
  // The system's tools are many small programs, which take long on a busy machine.
  const run = createRunNow({ timeoutMs: 60_000, env })
  const links = createDeepLinkRegistration({ name: () => 'Quill\nstead', env, log, run })
  const opened = join(folder, 'opened.json')
  const odd = ['two words', 'say "$HOME" `id` \\ 100%', '']
  const script = `require('fs').writeFileSync(${JSON.stringify(opened)}, JSON.stringify(process.argv.slice(1)))`
  const args = ['-e', script, ...odd]

  expect(links.isDeepLinkHandler('test-scheme', process.execPath, args)).toBe(false)
  expect(links.setDeepLinkHandler('test-scheme', process.execPath, args)).toBe(true)
  expect(links.isDeepLinkHandler('test-scheme', process.execPath, args)).toBe(true)
  expect(links.isDeepLinkHandler('test-scheme', '/opt/moved/run', args)).toBe(false)
  expect(log).not.toHaveBeenCalled()

  const desktopFile = join(folder, 'applications', 'test-scheme-link-handler.desktop')
  execFileSync('gio', ['launch', desktopFile, 'test-scheme:a'], { env })
  await vi.waitFor(() => expect(JSON.parse(readFileSync(opened, 'utf8'))).toEqual([...odd, 'test-scheme:a']))
})

test('what the platform cannot do or refuses is answered with false', () => {
  const refuse = () => {
    throw new Error('no such program')
  }
  const options = { name: () => 'Quillstead', env: { XDG_DATA_HOME: folder }, log, run: refuse }
  const linux = createDeepLinkRegistration({ ...options, platform: 'linux' })
  expect([linux.isDeepLinkHandler('a'), linux.setDeepLinkHandler('a')]).toEqual([false, false])
  expect(log).toHaveBeenCalledWith(expect.stringContaining('no such program'))
  const mac = createDeepLinkRegistration({ ...options, platform: 'darwin' })
  expect([mac.isDeepLinkHandler('a'), mac.setDeepLinkHandler('a')]).toEqual([false, false])
})

function hasLinuxDesktopTools(): boolean {
  return process.platform === 'linux' && ['xdg-mime', 'gio'].every((tool) => !spawnSync(tool, ['--version']).error)
}
