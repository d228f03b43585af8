/*
 * Tests the reading and merging of PATH values on plain strings, then with a real bash whose home
 * folder is made anew for each test. There `apply` passes a fixed time, a cache file in that home
 * and a recording spawn function, and the `source` of the result tells whether the shell, the
 * cache or neither gave the answer. The last two tests call `resolveLoginShellPath` directly, to
 * see how it treats processes that a shell started.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtemp, readdir, readFile, rm, symlink, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import {
  applyLoginShellEnvironment,
  type LoginShellEnvironmentOptions,
  mergePathValue,
  parseLoginShellPath,
  resolveLoginShellPath,
} from './login-shell-environment.ts'

// In the first case the lines outside the markers don't count, the last PATH between them wins,
// and blanks and the carriage return are cut off. An empty value, markers in the wrong order and
// missing markers all give null.
it.each([
  {
    output: [
      'Welcome!\nPATH=/banner',
      '__QUILLSTEAD_LOGIN_ENV_BEGIN__\nA=1\nPATH=/one\r\nPATH= /two \r\n__QUILLSTEAD_LOGIN_ENV_END__',
      'PATH=/late',
    ].join('\n'),
    loginPath: '/two',
  },
  { output: '__QUILLSTEAD_LOGIN_ENV_BEGIN__\nPATH=\n__QUILLSTEAD_LOGIN_ENV_END__', loginPath: null },
  { output: '__QUILLSTEAD_LOGIN_ENV_END__\nPATH=/one\n__QUILLSTEAD_LOGIN_ENV_BEGIN__', loginPath: null },
  { output: 'PATH=/one', loginPath: null },
])('reads $loginPath between the markers', ({ output, loginPath }) => {
  expect(parseLoginShellPath(output)).toBe(loginPath)
})

it('puts the entries of the login shell first, each once', () => {
  // The blanks around /bin, the empty entry and the second /tools go. Of the inherited entries
  // only /usr/bin is new.
  expect(mergePathValue('/tools: /bin ::/tools', '/usr/bin:/bin:', ':')).toBe('/tools:/bin:/usr/bin')
})

describe.skipIf(process.platform === 'win32')('with a login shell', () => {
  let home: string
  let cachePath: string
  const started: ChildProcess[] = []
  const logger = { info: vi.fn(), warn: vi.fn() }
  // Passed as the present time, so that the age of a cached answer doesn't depend on the clock.
  const morning = Date.parse('2026-01-05T09:00:00Z')
  const minute = 60_000

  beforeEach(async () => {
    home = await mkdtemp(path.join(tmpdir(), 'login-shell-'))
    cachePath = path.join(home, 'startup', 'login-shell-path.json')
    // A login bash reads this file. Its greeting is output that must not be taken for the answer.
    await writeFile(path.join(home, '.bash_profile'), 'echo Welcome\nexport PATH=/from/profile:$PATH\n')
  })
  afterEach(async () => {
    started.length = 0
    vi.clearAllMocks()
    await rm(home, { recursive: true, force: true })
  })

  // Starts the real program, but records it, so that a test can show that none was started.
  const spawnProcess = (file: string, args: string[], options: object) => {
    const child = spawn(file, args, options)
    started.push(child)
    return child
  }

  async function apply(options: LoginShellEnvironmentOptions = {}) {
    // Made anew for each call, so the PATH adopted by one call can't leak into the next.
    const env: NodeJS.ProcessEnv = { HOME: home, PATH: '/usr/bin:/bin', SHELL: '/bin/bash' }
    const result = await applyLoginShellEnvironment({
      env,
      logger,
      cachePath,
      spawnProcess,
      nowMs: morning,
      force: true,
      ...options,
    })
    // The given environment itself is changed, and the result must name the same PATH, also when
    // nothing was adopted.
    expect(env.PATH).toBe(result.path)
    return result
  }

  it('adopts its PATH and remembers the answer for a day', async () => {
    const first = await apply()
    expect(first).toMatchObject({ applied: true, source: 'login-shell' })
    expect(first.path).toMatch(/^\/from\/profile:/)
    // Nothing but the cache file may be left in its folder.
    expect(await readdir(path.dirname(cachePath))).toEqual(['login-shell-path.json'])

    expect((await apply({ nowMs: morning + 24 * 60 * minute - minute })).source).toBe('login-shell-cache')
    // An answer from the future doesn't count either. The next call is more than a day after both
    // earlier answers, so it asks again whichever of them was kept.
    expect((await apply({ nowMs: morning - minute })).source).toBe('login-shell')
    expect((await apply({ nowMs: morning + 24 * 60 * minute + minute })).source).toBe('login-shell')
  })

  it.each([
    { change: 'an edited start-up file', apply: () => utimes(path.join(home, '.bash_profile'), 1, 1) },
    { change: 'a new start-up file', apply: () => writeFile(path.join(home, '.bashrc'), '') },
    { change: 'a broken cache', apply: () => writeFile(cachePath, '{"schema":') },
  ])('asks again after $change', async ({ apply: change }) => {
    await apply()
    await change()
    expect((await apply()).source).toBe('login-shell')
  })

  it('asks without the cache when a start-up file cannot be examined', async () => {
    // A link to itself can't be followed, which is a different failure from a missing file. The
    // shell is still asked, but nothing is cached.
    await symlink('.bashrc', path.join(home, '.bashrc'))
    expect((await apply()).source).toBe('login-shell')
    await expect(readFile(cachePath)).rejects.toThrow('ENOENT')
    expect(logger.warn).toHaveBeenCalledOnce()
  })

  it('keeps the PATH when the shell cannot be asked', async () => {
    const result = await apply({ shell: path.join(home, 'no-such-shell') })
    expect(result).toEqual({ applied: false, source: 'login-shell-failed', path: '/usr/bin:/bin' })
  })

  it('starts no shell on Windows, nor when the PATH is trusted', async () => {
    expect((await apply({ platform: 'win32' })).source).toBe('skipped-win32')
    expect((await apply({ trustInheritedPath: true })).source).toBe('inherited')
    // Covers both calls above.
    expect(started).toEqual([])
  })

  it('does not wait for programs that a start-up file leaves running', async () => {
    const pidFile = path.join(home, 'pid')
    // The sleep inherits the shell's output and holds it open for 30 seconds, so waiting for the
    // end of the output would outlast the 4 seconds allowed.
    await writeFile(path.join(home, '.bash_profile'), `sleep 30 &\necho $! > ${pidFile}\nexport PATH=/from/profile\n`)
    const env = { HOME: home, PATH: '/usr/bin:/bin' }
    try {
      expect(await resolveLoginShellPath({ shell: '/bin/bash', env, timeoutMs: 4000 })).toBe('/from/profile')
    } finally {
      // The sleep outlives its shell, so the test has to end it.
      process.kill(Number(await readFile(pidFile, 'utf8')), 'SIGKILL')
    }
  })

  it('ends a shell that takes too long, with whatever it waits for', async () => {
    await writeFile(path.join(home, '.bash_profile'), 'sleep 30\n')
    const env = { HOME: home, PATH: '/usr/bin:/bin' }
    const errorOutput = Promise.withResolvers<void>()
    const watchErrors = (file: string, args: string[], options: object) => {
      // The sleep inherits this error pipe from bash. The pipe therefore ends only when both are
      // gone, which shows that more than the shell was ended. Without `resume` the unread stream
      // would not report its end.
      const child = spawn(file, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'] })
      child.stderr.resume().on('end', errorOutput.resolve)
      return child
    }
    const question = { shell: '/bin/bash', env, spawnProcess: watchErrors, timeoutMs: 300 }
    expect(await resolveLoginShellPath(question)).toBeNull()
    // Ends when nobody is left who could write to it.
    await errorOutput.promise
  })
})
