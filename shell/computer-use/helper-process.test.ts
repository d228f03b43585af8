/*
 * Starts a real child process that ignores SIGTERM, aborts the request, and checks that the caller
 * gets the reason of the abort and that the process is gone afterwards.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { runComputerUseHelper } from './helper-process.ts'

test('a helper that no longer hears anything is ended all the same', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'helper-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const program = path.join(folder, 'helper.js')
  await writeFile(
    program,
    `#!/usr/bin/env node
    process.on('SIGTERM', () => {})
    require('node:fs').writeFileSync(__dirname + '/pid', String(process.pid))
    setInterval(() => {}, 1000)`,
  )
  const isAsked = new AbortController()
  const asked = runComputerUseHelper(program, 'list_displays', {}, { signal: isAsked.signal })
  // The program writes its pid only after it has set its SIGTERM handler, so a pid read here
  // proves that the polite request will go unheard. The file can exist before its text is in it,
  // hence the check for an empty one.
  const pid = await vi.waitFor(async () => {
    const text = await readFile(path.join(folder, 'pid'), 'utf8')
    expect(text).not.toBe('')
    return Number(text)
  })
  isAsked.abort(new Error('Stopped'))
  await expect(asked).rejects.toThrow('Stopped')
  // Signal 0 delivers nothing and only asks whether the pid exists; ESRCH means that it doesn't.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'))
})
