/*
 * Runs the vault client against real child processes: first the device program, then small scripts
 * that each break the exchange in one way. Commands go through `invoke`, which fixes the device id
 * and sets an idle time of 50 ms, short enough for a test to outlast. The client shares a helper
 * among calls with the same program path, runtime root and device id, so a fresh root for each
 * test keeps their helpers and vaults apart.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DEVICE_PROGRAM } from '@quillstead/agent-device/src/device-program.fixture'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { invokeNativeModelCredentialHelper } from './model-credentials.ts'
let runtimeRoot = ''

beforeEach(async () => {
  runtimeRoot = await mkdtemp(path.join(tmpdir(), 'credentials-'))
})

afterEach(() => rm(runtimeRoot, { recursive: true }))

const invoke = (action: string, fields: object = {}, binaryPath = DEVICE_PROGRAM, options = {}) =>
  invokeNativeModelCredentialHelper(
    binaryPath,
    { runtimeRoot, deviceId: 'device', command: { action, ...fields } },
    { idleMs: 50, ...options },
  )

test('the vault answers every action, also after it has idled away', async () => {
  expect(await invoke('prepare')).toEqual({})
  const staged = (await invoke('stage', { secret: 'ключ "\n', credentialRef: '', secretKind: 'api_key' })) as {
    credentialRef: string
    generation: number
  }
  const { credentialRef, generation } = staged
  // Six times the idle time, so the first helper has retired and what was staged must come from a
  // new process.
  await new Promise((resolve) => setTimeout(resolve, 300))
  // The first call puts its helper in the map before the second looks there, so both share one
  // process. `list` is written first and still shows the key as staged.
  const [list, active] = await Promise.all([invoke('list'), invoke('activate', { credentialRef, generation })])
  expect(list).toEqual([staged])
  expect(active).toMatchObject({ status: 'active' })
  const lease = await invoke('resolve', { credentialRef, connectionId: 'c', purpose: 'inference' })
  // The staged secret ended in a line break, which is gone; the quote and the Cyrillic letters
  // have come through the JSON lines unchanged.
  expect(lease).toMatchObject({ value: 'ключ "', expiresAtMs: expect.any(Number) })
  const { leaseId } = lease as { leaseId: string }
  expect(await invoke('reportResult', { leaseId, outcome: 'accepted', errorCode: null })).toEqual({ reported: true })
  expect(await invoke('importStatus', { credentialRef, sourceGeneration: 1 })).toBe(false)
  await expect(invoke('activate', { credentialRef, generation })).rejects.toMatchObject({
    code: 'MODEL_CREDENTIAL_REVISION_CONFLICT',
  })
  await expect(invoke('export')).rejects.toMatchObject({ code: 'MODEL_CREDENTIAL_ACTION_UNKNOWN' })
})

test('a vault that ends or hangs fails its commands, and the next one gets a new process', async () => {
  // Node itself does start here and ends for want of the program, so it is `close`, not `error`,
  // that fails the command.
  await expect(invoke('list', {}, '/nowhere')).rejects.toMatchObject({ code: 'MODEL_CREDENTIAL_VAULT_UNAVAILABLE' })
  const program = path.join(runtimeRoot, 'vault.mjs')
  await writeFile(program, 'setInterval(() => {}, 1000)')
  // The interval keeps this script alive even after its input closes, so the 300 ms deadline is
  // what fails the command.
  await expect(invoke('list', {}, program, { deadlineMs: 300 })).rejects.toMatchObject({
    code: 'MODEL_CREDENTIAL_VAULT_TIMEOUT',
  })
  await writeFile(program, "console.log('Welcome!'); setInterval(() => {}, 1000)")
  // `Welcome!` is not JSON: the client kills the process at once, and its `close` gives this code
  // instead of a timeout.
  await expect(invoke('list', {}, program)).rejects.toMatchObject({ code: 'MODEL_CREDENTIAL_VAULT_UNAVAILABLE' })
  await writeFile(program, `import ${JSON.stringify(DEVICE_PROGRAM)}`)
  expect(await invoke('list', {}, program)).toEqual([])
})
