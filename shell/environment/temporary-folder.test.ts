/*
 * Runs the folder check against real directories and passes its own `env` object, so the process's
 * variables stay unchanged.
 */
import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ensureTemporaryFolder } from './temporary-folder.ts'

test('another folder takes the place of one that is missing, or too deep for a socket', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'temporary-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const own = path.join(folder, 'own')
  const untouched = {}
  ensureTemporaryFolder(untouched, own, folder)
  expect(untouched).toEqual({})

  // These 80 characters alone exceed the 60 bytes allowed outside Windows, so the folder is
  // refused although it exists.
  const deep = path.join(folder, 'deep'.repeat(20))
  await mkdir(deep)
  for (const useless of [path.join(folder, 'missing'), deep]) {
    const env: NodeJS.ProcessEnv = {}
    ensureTemporaryFolder(env, own, useless)
    expect(env.TMPDIR).not.toBe(useless)
    // Shows that the replacement exists; an unset TMPDIR would fail here.
    expect(await readdir(env.TMPDIR ?? '')).toBeInstanceOf(Array)
  }
})
