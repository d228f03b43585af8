import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { hostname, tmpdir } from 'node:os'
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

test('damaged preferences are made anew, and what the engine has added stays', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-profile-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const file = join(folder, 'Default/Preferences')
  const read = async () => JSON.parse(await readFile(file, 'utf8')) as Record<string, unknown>
  const log = { error: vi.fn() }
  await prepareProfile(folder, log)
  const wanted = await read()

  await writeFile(file, '{"translate":')
  await prepareProfile(folder, log)
  expect(await read()).toEqual(wanted)

  await writeFile(file, JSON.stringify({ browser: { window: 1 }, translate: { enabled: true, asked: 2 } }))
  await prepareProfile(folder, log)
  expect(await read()).toEqual({ ...wanted, browser: { window: 1 }, translate: { enabled: false, asked: 2 } })
})

test.each([
  ['a hanging engine is killed', true],
  ['somebody else who has its number lives on', false],
])('%s', async (_, isEngine) => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-profile-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const args = isEngine ? ['--', `--user-data-dir=${folder}`] : []
  const owner = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)', ...args])
  onTestFinished(() => void owner.kill('SIGKILL'))
  const ended = once(owner, 'exit')
  await symlink(`${hostname()}-${owner.pid}`, join(folder, 'SingletonLock'))
  await prepareProfile(folder, { error: vi.fn() }, 50)
  if (isEngine) expect(await ended).toEqual([null, 'SIGKILL'])
  else expect(owner.exitCode ?? owner.signalCode).toBeNull()
})
