import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DEVICE_PROGRAM } from '../device-program.fixture.ts'
import { serveDevice } from './serve.ts'

test('whoever ends a device that is ending already waits until everything is closed', async () => {
  const runtimeRoot = await mkdtemp(path.join(tmpdir(), 'serve-'))
  onTestFinished(() => rm(runtimeRoot, { recursive: true }))
  vi.stubEnv('TMPDIR', runtimeRoot)
  const device = await serveDevice({
    program: DEVICE_PROGRAM,
    runtimeRoot,
    deviceId: 'device',
    build: 'build',
    lingerMs: 0,
    onStage() {},
    end() {},
  })
  const state = path.join(runtimeRoot, 'state')
  expect(await readdir(state)).toContain('ledger.db-wal')
  const closed = device.close()
  await device.close()
  expect(await readdir(state)).not.toContain('ledger.db-wal')
  await closed
})
