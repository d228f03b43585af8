import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ensureTemporaryFolder } from './temporary-folder.ts'

test('another folder takes the place of one that is missing', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'temporary-folder-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const env: NodeJS.ProcessEnv = {}
  ensureTemporaryFolder(env, path.join(folder, 'own'), folder)
  expect(env).toEqual({})

  ensureTemporaryFolder(env, path.join(folder, 'own'), path.join(folder, 'missing'))
  expect(await readdir(env.TMPDIR ?? '')).toBeInstanceOf(Array)
})
