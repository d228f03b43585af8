import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { setTimeout } from 'node:timers/promises'
import { programOf } from '@quillstead/desktop-host-storage/killed-process.fixture'
import { expect, test } from 'vitest'
import { DEVICE_PROGRAM } from '../../platform/agent-device/src/device-program.fixture.ts'
import { openApplicationStores } from './application-stores.fixture.ts'
import { openConnections } from './connections.fixture.ts'
import type { Told } from './killed-application.fixture.ts'
import { temporaryFolder } from './legacy-vault.fixture.ts'

const KILLS = 6
const MAX_DELAY_MS = 60
const USER = new URL('killed-application.fixture.ts', import.meta.url)

test('killed at any moment, the application leaves a connection with its own key, or neither of them', async () => {
  const folder = await temporaryFolder()
  const { provider } = await openConnections()
  /** What may be there: the last state that was reached, and all that was wanted since. */
  let possible: (string | null)[] = [null]
  for (let kill = 0; kill < KILLS; kill += 1) {
    const user = spawn(process.execPath, [await programOf(USER), folder, provider.baseUrl], {
      stdio: ['ignore', 'pipe', 'inherit'],
      // Bundled, it wouldn't find that by its own place.
      env: { ...process.env, QUILLSTEAD_TEST_DEVICE: DEVICE_PROGRAM },
    })
    const ended = once(user, 'exit')
    const lines = createInterface(user.stdout)
    let told = 0
    lines.on('line', (line) => {
      const state = JSON.parse(line) as Told
      told += 1
      if ('reached' in state) possible = [state.reached]
      else possible.push(state.wanted)
    })
    const read = once(lines, 'close')
    while (told < 1 + 2 * kill && user.exitCode === null) await Promise.race([once(lines, 'line'), ended])
    await setTimeout(Math.random() * MAX_DELAY_MS)
    user.kill('SIGKILL')
    expect(await ended).toEqual([null, 'SIGKILL'])
    await read
  }

  const { service, operationStore, credentialStore, connectionStore, owner } = await openApplicationStores(folder)
  await service.recoverPendingOperations()
  expect(await operationStore.listRecoverable(owner)).toEqual([])
  const live = await connectionStore.get({ ...owner, connectionId: 'custom:one' })
  expect(possible).toContain(live?.name ?? null)
  const keys = (await credentialStore.list(owner)).filter(({ status }) => status !== 'revoked')
  expect(keys.map(({ credentialRef, status }) => [credentialRef, status])).toEqual(
    live ? [[live.credential_ref, 'active']] : [],
  )
  if (!live) return
  const key = { ...owner, credentialRef: live.credential_ref!, connectionId: 'custom:one' }
  expect(await credentialStore.resolve({ ...key, purpose: 'inference' })).toMatchObject({ value: `good-${live.name}` })
})
