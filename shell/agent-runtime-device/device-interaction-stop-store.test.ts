import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { closeAllStateDbs } from '../state/quillstead-state-db.ts'
import { createDeviceInteractionStopStore } from './device-interaction-stop-store.ts'

test('a run that was stopped stays so over a restart', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'stops-'))
  onTestFinished(async () => {
    await closeAllStateDbs()
    await rm(folder, { recursive: true })
  })
  const start = () => createDeviceInteractionStopStore({ stateDbPath: () => path.join(folder, 'state.sqlite') })
  const stops = start()
  const written = stops.add('run')
  expect(await stops.has('run')).toBe(true)
  await written
  await stops.add('run')
  await closeAllStateDbs()
  expect(await start().has('run')).toBe(true)
  expect(await start().has('other')).toBe(false)
})
