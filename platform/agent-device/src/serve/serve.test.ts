import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { writeEndpoint } from '../../wire/endpoint.ts'
import { DEVICE_PROGRAM } from '../device-program.fixture.ts'
import { createDiskReserve } from '../storage/disk-reserve.ts'
import { serveDevice } from './serve.ts'

vi.mock('../../wire/endpoint.ts', { spy: true })

test('whoever ends a device that is ending already waits until everything is closed', async () => {
  const { runtimeRoot, serve } = await openRoot()
  const device = await serve()
  const state = path.join(runtimeRoot, 'state')
  expect(await readdir(state)).toContain('ledger.db-wal')
  const closed = device.close()
  await device.close()
  expect(await readdir(state)).not.toContain('ledger.db-wal')
  await closed
})

test('on a disk that is full a device starts in the room that was kept', async () => {
  const { runtimeRoot, serve } = await openRoot()
  const state = path.join(runtimeRoot, 'state')
  await mkdir(state)
  createDiskReserve(state).keep()
  const isFull = Object.assign(new Error('no space left'), { code: 'ENOSPC' })
  vi.mocked(writeEndpoint).mockRejectedValueOnce(isFull)
  await (await serve()).close()
  vi.mocked(writeEndpoint).mockRejectedValueOnce(isFull)
  await expect(serve()).rejects.toThrow('no space left')
})

async function openRoot() {
  const runtimeRoot = await mkdtemp(path.join(tmpdir(), 'serve-'))
  onTestFinished(() => rm(runtimeRoot, { recursive: true }))
  vi.stubEnv('TMPDIR', runtimeRoot)
  onTestFinished(() => void vi.unstubAllEnvs())
  const serve = () =>
    serveDevice({
      program: DEVICE_PROGRAM,
      runtimeRoot,
      deviceId: 'device',
      build: 'build',
      lingerMs: 0,
      onStage() {},
      end() {},
      fail() {},
    })
  return { runtimeRoot, serve }
}
