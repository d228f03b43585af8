/*
 * Tests the Linux branch of the actions with small Node scripts in place of the desktop's
 * programs. PATH names only a fresh temporary folder, so a program exists just when a test has
 * installed it there. Each script writes its arguments and its input as JSON beside itself, and
 * `recorded` reads that back.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { createSystemActions } from './system-actions.ts'

let folder = ''
const log = vi.fn<(message: string) => void>()
const writeClipboardInWindow = vi.fn<(text: string) => Promise<void>>(async () => {})

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'system-actions-'))
})

afterEach(async () => {
  vi.clearAllMocks()
  await rm(folder, { recursive: true })
})

/**
 * Without WAYLAND_DISPLAY the clipboard program is xclip, not wl-copy.
 */
const createActions = () =>
  createSystemActions({ writeClipboardInWindow, log, platform: 'linux', env: { PATH: folder, DISPLAY: ':0' } })

/** A stand-in for a program of the desktop; it records its arguments and its input, that of "slow" after a while. */
async function installProgram(name: string, exitCode = 0): Promise<void> {
  const record = JSON.stringify(join(folder, `${name}.json`))
  // The input is read to its end first; "slow" then blocks for 500 ms before the record is
  // written.
  const script = `
    const fs = require('fs')
    const input = fs.readFileSync(0, 'utf8')
    if (input === 'slow') Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500)
    fs.writeFileSync(${record}, JSON.stringify([...process.argv.slice(2), input]))
    process.exit(${exitCode})`
  // The first line names Node by its full path, because PATH doesn't lead to it.
  await writeFile(join(folder, name), `#!${process.execPath}\n${script}\n`, { mode: 0o755 })
}

async function recorded(name: string): Promise<unknown> {
  return JSON.parse(await readFile(join(folder, `${name}.json`), 'utf8'))
}

describe.skipIf(process.platform === 'win32')('on a Linux desktop', () => {
  test('links go to the opener in their canonical form, files never do', async () => {
    await installProgram('xdg-open')
    // Parsing lowers the case of scheme and host and encodes the space. `$(id)` stays plain text,
    // since no shell takes part.
    await createActions().openExternal('HTTPS://Example.com/a b?$(id)')
    expect(await recorded('xdg-open')).toEqual(['https://example.com/a%20b?$(id)', ''])
    await expect(createActions().openExternal('file:///etc/passwd')).rejects.toThrow('no external link')
    // The opener would take this for an option; it is no URL, so it never gets there.
    await expect(createActions().openExternal('--help')).rejects.toThrow('Invalid URL')
  })

  test('opening a path answers what went wrong', async () => {
    await installProgram('xdg-open')
    expect(await createActions().openPath(folder)).toBe('')
    expect(await createActions().openPath(join(folder, 'missing'))).toContain('no such file')
    // Exit code 3 is translated by the table of xdg-open's complaints.
    await installProgram('xdg-open', 3)
    expect(await createActions().openPath(folder)).toBe('No application was found that can open it')
    // Now the start itself fails, and the message of that error is the answer.
    await rm(join(folder, 'xdg-open'))
    expect(await createActions().openPath(folder)).toContain('ENOENT')
  })

  test('a file is selected in the file manager, or else its folder is opened', async () => {
    await installProgram('dbus-send')
    createActions().showInFolder(join(folder, 'a,b.txt'))
    // The comma has to be encoded, or dbus-send would split the path into two items.
    const url = `file://${folder}/a%2Cb.txt`
    // `showInFolder` returns nothing to wait for, so the record is polled.
    await vi.waitFor(async () => expect(await recorded('dbus-send')).toContain(`array:string:${url}`))

    await installProgram('dbus-send', 1)
    await installProgram('xdg-open')
    createActions().showInFolder(join(folder, 'a,b.txt'))
    await vi.waitFor(async () => expect(await recorded('xdg-open')).toEqual([folder, '']))
  })

  test('text is copied by a program, or else in a window', async () => {
    await createActions().writeClipboardText('一')
    expect(writeClipboardInWindow).toHaveBeenCalledExactlyOnceWith('一')
    // When the window fails as well, the caller gets the window's error.
    writeClipboardInWindow.mockRejectedValueOnce(new Error('no window'))
    await expect(createActions().writeClipboardText('一')).rejects.toThrow('no window')

    await installProgram('xclip')
    await createActions().writeClipboardText('二')
    expect(await recorded('xclip')).toEqual(['-selection', 'clipboard', '二'])
    // Both calls date from before xclip was installed; this copy added none.
    expect(writeClipboardInWindow).toHaveBeenCalledTimes(2)

    // The turns belong to one object, so both copies have to go through the same one.
    const actions = createActions()
    // Started side by side, "slow" would write its record last and win.
    await Promise.all(['slow', 'the latest'].map(actions.writeClipboardText))
    expect(await recorded('xclip')).toEqual(['-selection', 'clipboard', 'the latest'])
  })
})
