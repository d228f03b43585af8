/*
 * Runs `createNativeDialogs` against fake dialog programs: small Node scripts in a temporary
 * folder that is the whole `PATH`. Each script records its arguments in "asked.json" before it
 * acts, so a test can check both the question and the handling of the answer. The platform is
 * fixed to Linux, whatever system runs the tests.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createMemoryHost } from '@quillstead/memory-host/memory-host'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { createChildProcesses } from './child-processes.ts'
import { createNativeDialogs, type NativeDialogsDependencies } from './native-dialogs.ts'

let folder = ''
/**
 * Closed after each test and used again by the next, so the tests rely on `run` still working
 * after `close`.
 */
const processes = createChildProcesses()
const log = vi.fn<(message: string) => void>()
const askInWindow = vi.fn<NativeDialogsDependencies['askInWindow']>(async () => ['/chosen/in window'])

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'dialogs-'))
  log.mockClear()
  askInWindow.mockClear()
})

afterEach(async () => {
  processes.close()
  await rm(folder, { recursive: true })
})

function createDialogs(hasDisplay = true) {
  // Real dialog programs of the machine stay out of reach: what a test doesn't install is missing.
  const env = { PATH: folder }
  const owner = { name: () => 'Quillstead', activeWindow: async () => 7 }
  return createNativeDialogs({ run: processes.run, hasDisplay, askInWindow, ...owner, log, platform: 'linux', env })
}

/** Puts a program of this name on the path; its arguments end in "asked.json". */
async function installProgram(name: string, script: string): Promise<void> {
  const file = JSON.stringify(join(folder, 'asked.json'))
  const record = `require('fs').writeFileSync(${file}, JSON.stringify(process.argv.slice(2)))`
  // The first line names Node by its full path, because a lookup in this `PATH` would not find it.
  await writeFile(join(folder, name), `#!${process.execPath}\n${record}\n${script}\n`)
  await chmod(join(folder, name), 0o755)
}

describe.skipIf(process.platform === 'win32')('with a dialog program', () => {
  test('several folders are answered whole, however they are called', async () => {
    // `String.raw` leaves the escapes to the script, which prints a real line break and separator.
    // The line end added by `console.log` and the slash after "/e" must both be gone from the
    // answer.
    await installProgram('zenity', String.raw`console.log('/a b|c\n/d' + '\x1e' + '/e/')`)
    expect(await createDialogs().chooseFolders(null, { many: true })).toEqual(['/a b|c\n/d', '/e'])
    expect(askInWindow).not.toHaveBeenCalled()
  })

  test('a proposed name is neither an option nor a command', async () => {
    await installProgram('kdialog', "console.log('/saved.zip')")
    // The name looks like an option and holds a shell substitution; it has to arrive as one
    // absolute path with `$(id)` unexpanded.
    const options = { defaultPath: '--help $(id)', filters: [{ name: 'Logs', extensions: ['zip'] }] }
    expect(await createDialogs().chooseSavePath(null, options)).toBe('/saved.zip')
    const asked: unknown = JSON.parse(await readFile(join(folder, 'asked.json'), 'utf8'))
    const place = ['--title', 'Quillstead', '--attach', '7']
    expect(asked).toEqual([
      ...place,
      '--getsavefilename',
      expect.stringMatching(/^\/.*--help \$\(id\)$/),
      'Logs (*.zip)',
    ])
  })

  test('cancelling answers nothing, and a closed owner takes its dialog along', async () => {
    // zenity exits with 1 when the user cancels, which must not count as a missing program.
    await installProgram('zenity', 'process.exit(1)')
    expect(await createDialogs().chooseFolders(null, {})).toEqual([])
    expect(await createDialogs().chooseSavePath(null, {})).toBeNull()

    // This program never answers, so only the closing of its owner can settle the question.
    await installProgram('zenity', 'setInterval(() => {}, 1000)')
    const owner = createMemoryHost().windows.create({
      width: 1,
      height: 1,
      title: '',
      backgroundColor: '',
      pageScript: '',
      spellcheck: false,
      backgroundThrottling: false,
    })
    const answer = createDialogs().chooseSavePath(owner, {})
    setTimeout(() => owner.close(), 100)
    expect(await answer).toBeNull()
    expect(askInWindow).not.toHaveBeenCalled()
  })
})

test('without a program the host asks in a window of its own, without a display nobody is asked', async () => {
  expect(await createDialogs().chooseSavePath(null, { defaultPath: 'a.zip' })).toBe('/chosen/in window')
  // The filters left out by the caller arrive as an empty list.
  expect(askInWindow).toHaveBeenCalledExactlyOnceWith(null, { kind: 'save', defaultPath: 'a.zip', filters: [] })
  expect(log).not.toHaveBeenCalled()

  // Without a display the answer is the same as for a cancelled dialog, and only the log tells the
  // difference.
  expect(await createDialogs(false).chooseFolders(null, {})).toEqual([])
  expect(log).toHaveBeenCalledWith(expect.stringContaining('no display'))
})
