import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { prepareProfile } from './engine-profile.ts'

test('the engine may start without the preferences that cannot be written', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-profile-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const log = { error: vi.fn() }
  await writeFile(join(folder, 'Default'), 'no folder')
  await prepareProfile(folder, log)
  expect(log.error).toHaveBeenCalledOnce()

  await rm(join(folder, 'Default'))
  await prepareProfile(folder, log)
  expect(JSON.parse(await readFile(join(folder, 'Default/Preferences'), 'utf8'))).toHaveProperty('translate')
  expect(log.error).toHaveBeenCalledOnce()
})
