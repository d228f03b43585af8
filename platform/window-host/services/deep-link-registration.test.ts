/*
 * Registers a made-up scheme with the real Linux desktop tools and opens links through them, then
 * checks refusals with a runner that throws. Each test has a temporary folder, which takes the
 * place of the user's data and configuration folders. The shared `log` is cleared before each
 * test, so that its calls can be counted as that test's own.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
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
  // Both folders must be redirected, or the test would change the link handlers of whoever runs
  // it.
  const env = { ...process.env, XDG_DATA_HOME: folder, XDG_CONFIG_HOME: folder, XDG_CURRENT_DESKTOP: '' }
  // The system's tools are many small programs, which take long on a busy machine.
  const run = createRunNow({ timeoutMs: 60_000, env })
  // A line break in the name could split an entry of the desktop file, which is read line by line.
  const links = createDeepLinkRegistration({ name: () => 'Quill\nstead', env, log, run })
  const opened = join(folder, 'opened.json')
  // Spaces, quotes, `$`, backticks, backslashes and `%` all have a meaning in the command line of
  // a desktop file, and an empty argument is easily lost.
  const odd = ['two words', 'say "$HOME" `id` \\ 100%', '']
  // With `-e`, the arguments of the program start at index 1 of `process.argv`, so the file
  // receives the odd ones followed by the link.
  const script = `require('fs').writeFileSync(${JSON.stringify(opened)}, JSON.stringify(process.argv.slice(1)))`
  const args = ['-e', script, ...odd]

  expect(links.isDeepLinkHandler('test-scheme', process.execPath, args)).toBe(false)
  expect(links.setDeepLinkHandler('test-scheme', process.execPath, args)).toBe(true)
  expect(links.isDeepLinkHandler('test-scheme', process.execPath, args)).toBe(true)
  // The scheme is still registered, but for another program: the whole command has to match.
  expect(links.isDeepLinkHandler('test-scheme', '/opt/moved/run', args)).toBe(false)
  expect(log).not.toHaveBeenCalled()

  const desktopFile = join(folder, 'applications', 'test-scheme-link-handler.desktop')
  execFileSync('gio', ['launch', desktopFile, 'test-scheme:a'], { env })
  // The launch may return before the program has written its file, so a missing or half-written
  // file is tried again.
  await vi.waitFor(() => expect(JSON.parse(readFileSync(opened, 'utf8'))).toEqual([...odd, 'test-scheme:a']))
})

test.skipIf(!hasLinuxDesktopTools())('links open without a known desktop, and those of a deleted program go', () => {
  const env = { ...process.env, XDG_DATA_HOME: folder, XDG_CONFIG_HOME: folder, XDG_CURRENT_DESKTOP: '', DISPLAY: ':9' }
  const run = createRunNow({ timeoutMs: 60_000, env })
  const links = createDeepLinkRegistration({ name: () => 'Quillstead', env, log, run })
  const [plain, spaced, opened] = ['program', 'my program', 'opened'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ]
  const desktopFile = join(folder, 'applications', 'test-scheme-link-handler.desktop')
  // The registered argument `open` arrives as `$1` and the link as `$2`.
  writeFileSync(plain, `#!/bin/sh\necho "$2" > ${opened}\n`, { mode: 0o755 })
  // This program isn't launched, so an empty file will do: the registration counts as lost once
  // the file is gone.
  writeFileSync(spaced, '')

  expect(links.setDeepLinkHandler('test-scheme', plain, ['open'])).toBe(true)
  run('xdg-open', ['test-scheme:a'])
  expect(readFileSync(opened, 'utf8')).toBe('test-scheme:a\n')
  expect(links.removeLostDeepLinkHandler('test-scheme')).toBe(false)

  expect(links.setDeepLinkHandler('test-scheme', spaced)).toBe(true)
  expect(links.removeLostDeepLinkHandler('test-scheme')).toBe(false)
  rmSync(spaced)
  expect(links.removeLostDeepLinkHandler('test-scheme')).toBe(true)
  expect(existsSync(desktopFile)).toBe(false)
  // A second removal finds nothing left and answers false, so true means that something was really
  // removed.
  expect(links.removeLostDeepLinkHandler('test-scheme')).toBe(false)
  expect(log).not.toHaveBeenCalled()
})

test('what the platform cannot do or refuses is answered with false', () => {
  // Stands for a tool that is missing: the error must end up in the log and not reach the caller.
  const refuse = () => {
    throw new Error('no such program')
  }
  const options = { name: () => 'Quillstead', env: { XDG_DATA_HOME: folder }, log, run: refuse }
  // The platform is passed in, so both cases run on any system.
  const linux = createDeepLinkRegistration({ ...options, platform: 'linux' })
  expect([linux.isDeepLinkHandler('a'), linux.setDeepLinkHandler('a')]).toEqual([false, false])
  expect(log).toHaveBeenCalledWith(expect.stringContaining('no such program'))
  const mac = createDeepLinkRegistration({ ...options, platform: 'darwin' })
  expect([mac.isDeepLinkHandler('a'), mac.setDeepLinkHandler('a')]).toEqual([false, false])
})

function hasLinuxDesktopTools(): boolean {
  // `spawnSync` doesn't throw when a program is missing but sets `error`; the exit code doesn't
  // matter here.
  return process.platform === 'linux' && ['xdg-mime', 'gio'].every((tool) => !spawnSync(tool, ['--version']).error)
}
