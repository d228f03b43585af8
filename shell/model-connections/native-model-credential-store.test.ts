import { createInterface } from 'node:readline'
import { PassThrough } from 'node:stream'
import type { ModelCredentialInvocation } from '@quillstead/native-device-client/model-credentials'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { serveVault } from '../../platform/agent-device/src/vault/vault-command.ts'
import { openLegacyVault, temporaryFolder } from './legacy-vault.fixture.ts'
import type { LegacyCredentialStore } from './model-credential-store.ts'
import type { ModelCredentialVault } from './model-credential-vault.ts'
import { createNativeModelCredentialStore } from './native-model-credential-store.ts'

const localOwnerId = 'device-one'
const PREFIX = 'quillstead-secure://model-credentials/'

/** What the device answers, by action. */
const device = vi.fn<(command: ModelCredentialInvocation['command']) => unknown>()
const asked = () => device.mock.calls.map(([command]) => command)
const actions = () => asked().map(({ action }) => action)

beforeEach(() => {
  vi.spyOn(console, 'info').mockReturnValue()
  device.mockReset().mockImplementation(({ action, credentialRef }) => {
    if (action === 'list') return []
    return action === 'importStatus' ? false : { credentialRef }
  })
})

function openStore(options: { legacyStore?: LegacyCredentialStore; now?: () => number } = {}): ModelCredentialVault {
  return createNativeModelCredentialStore({
    binaryPath: '/device',
    runtimeRoot: '/slot',
    deviceId: 'one',
    invoke: async (binaryPath, { command, ...slot }) => {
      expect([binaryPath, slot]).toEqual(['/device', { runtimeRoot: '/slot', deviceId: 'one' }])
      return device(command)
    },
    ...options,
  })
}

test('nothing is sent for another owner, nor for a place that keeps no bundle', async () => {
  const store = openStore()
  for (const stranger of ['device-two', 'device-one ', '']) {
    await expect(store.list({ localOwnerId: stranger })).rejects.toMatchObject({
      code: 'MODEL_CREDENTIAL_OWNER_MISMATCH',
    })
  }
  await expect(store.reserve({ localOwnerId: 'device-two', secretKind: 'api_key' })).rejects.toMatchObject({
    code: 'MODEL_CREDENTIAL_KIND_MISMATCH',
  })
  expect(device).not.toHaveBeenCalled()
})

test('the device gets everything but the owner, and a reference of its own for a new key', async () => {
  const store = openStore()
  const ref = `${PREFIX}a`
  await store.stage({ localOwnerId, secret: 'key' })
  await store.reserve({ localOwnerId, credentialRef: ref })
  await store.updateOAuth({ localOwnerId, credentialRef: ref, expectedGeneration: 1, bundle: { access_token: 't' } })
  await store.revoke({ localOwnerId, credentialRef: ref, replacedBy: `${PREFIX}b` })
  const madeRef = expect.stringMatching(/^quillstead-secure:\/\/model-credentials\/cred_[\w-]{24}$/)
  expect(asked()).toEqual([
    { action: 'prepare' },
    { action: 'stage', secret: 'key', secretKind: 'api_key', credentialRef: madeRef },
    { action: 'reserve', credentialRef: ref },
    { action: 'updateOAuth', credentialRef: ref, expectedGeneration: 1, bundle: '{"access_token":"t"}' },
    { action: 'revoke', credentialRef: ref, replacedBy: `${PREFIX}b` },
  ])
})

test('times become texts', async () => {
  const store = openStore()
  const told = { credentialRef: 'a', createdAtMs: 0, updatedAtMs: 7, revokedAtMs: null }
  device.mockReturnValue([told, { ...told, revokedAtMs: 8 }])
  expect(await store.list({ localOwnerId })).toEqual([
    { credentialRef: 'a', createdAt: '', updatedAt: '1970-01-01T00:00:00.007Z', revokedAt: null },
    { credentialRef: 'a', createdAt: '', updatedAt: expect.any(String), revokedAt: '1970-01-01T00:00:00.008Z' },
  ])
  const request = { localOwnerId, credentialRef: 'a', purpose: 'validation' } as const
  device.mockReturnValue({ value: 'key', expiresAtMs: 7 })
  expect(await store.resolve(request)).toEqual({ value: 'key', expiresAt: '1970-01-01T00:00:00.007Z' })
})

test.each([
  ['a text', 'sk-marked'],
  ['nothing', null],
  ['a key without its end', { value: 'sk-marked' }],
  ['a key with an impossible end', { value: 'sk-marked', expiresAtMs: 1e300 }],
])('%s is no answer, and is not quoted', async (_what, reply) => {
  const store = openStore()
  device.mockReturnValue(reply)
  await expect(store.resolve({ localOwnerId, credentialRef: 'a', purpose: 'validation' })).rejects.toThrow(
    /^Native model credential response is invalid$/,
  )
})

test('a failed preparation is made up for by the next call', async () => {
  const store = openStore()
  device.mockRejectedValueOnce(new Error('The vault is locked'))
  await expect(store.list({ localOwnerId })).rejects.toThrow('The vault is locked')
  await Promise.all([store.list({ localOwnerId }), store.list({ localOwnerId })])
  expect(actions()).toEqual(['prepare', 'prepare', 'list', 'list'])
})

describe('keys of earlier versions', () => {
  const READABLE = `${PREFIX}a`
  const UNREADABLE = `${PREFIX}b`
  let legacyStore: LegacyCredentialStore
  let store: ModelCredentialVault
  let now = 0

  beforeEach(async () => {
    now = 0
    legacyStore = await openLegacyVault()
    await legacyStore.stage({ localOwnerId, credentialRef: READABLE, secret: 'key' })
    await legacyStore.stage({ localOwnerId, credentialRef: UNREADABLE, secret: 'unreadable' })
    store = openStore({ legacyStore, now: () => now })
    await store.prepare()
    device.mockClear()
  })

  test('work on in the vault of the device', async () => {
    await legacyStore.stage({ localOwnerId, credentialRef: READABLE, secret: 'moved' })
    await legacyStore.activate({ localOwnerId, credentialRef: READABLE, generation: 1 })
    const requests = new PassThrough()
    const replies = new PassThrough()
    const served = serveVault(await temporaryFolder(), requests, replies)
    const lines = createInterface({ input: replies })[Symbol.asyncIterator]()
    device.mockImplementation(async (command) => {
      requests.write(`${JSON.stringify({ id: 1, command })}\n`)
      const { value: line } = await lines.next()
      return (JSON.parse(String(line)) as { value: unknown }).value
    })
    const moved = openStore({ legacyStore })
    const request = { localOwnerId, credentialRef: READABLE, purpose: 'inference' } as const
    expect(await moved.resolve(request)).toMatchObject({ value: 'moved', generation: 1 })
    requests.end()
    await served
  })

  test('that cannot be read are shown, and serve nothing', async () => {
    const blocked = { credentialRef: UNREADABLE, status: 'unreadable', configured: false }
    expect(await store.status({ localOwnerId, credentialRef: UNREADABLE })).toMatchObject(blocked)
    expect(device).not.toHaveBeenCalled()
    device.mockReturnValue([{ credentialRef: READABLE }])
    expect(await store.list({ localOwnerId })).toMatchObject([{ credentialRef: READABLE }, blocked])

    device.mockClear()
    for (const act of [
      store.resolve({ localOwnerId, credentialRef: UNREADABLE, purpose: 'inference' }),
      store.activate({ localOwnerId, credentialRef: UNREADABLE, generation: 1 }),
    ]) {
      await expect(act).rejects.toMatchObject({ code: 'MODEL_CREDENTIAL_LEGACY_DECRYPTION_FAILED' })
    }
    expect(device).not.toHaveBeenCalled()
  })

  test('are tried again after a minute', async () => {
    now = 59_999
    await store.status({ localOwnerId, credentialRef: READABLE })
    now = 60_000
    await store.status({ localOwnerId, credentialRef: READABLE })
    await store.status({ localOwnerId, credentialRef: READABLE })
    expect(actions()).toEqual(['status', 'importStatus', 'status', 'status'])
  })

  test('can be revoked unread, and leave then', async () => {
    await store.revoke({ localOwnerId, credentialRef: UNREADABLE })
    expect(asked()).toEqual([
      { action: 'importStatus', credentialRef: UNREADABLE, sourceGeneration: 2 },
      { action: 'importLegacy', metadata: expect.objectContaining({ status: 'revoked' }), secret: null },
      { action: 'revoke', credentialRef: UNREADABLE },
    ])
    expect(await legacyStore.list({ localOwnerId })).toEqual([])
    await store.status({ localOwnerId, credentialRef: UNREADABLE })
    expect(actions().at(-1)).toBe('status')
  })

  test('can be revoked while a retry has just found them unreadable', async () => {
    now = 60_000
    const passed = Promise.withResolvers<void>()
    const goOn = Promise.withResolvers<void>()
    const late = `${PREFIX}c`
    await legacyStore.stage({ localOwnerId, credentialRef: late, secret: 'late' })
    device.mockImplementation(async ({ action, credentialRef }) => {
      if (credentialRef !== late || action !== 'importStatus') return action === 'importStatus' ? false : {}
      passed.resolve()
      await goOn.promise
      throw new Error('The device has gone')
    })
    const retry = store.list({ localOwnerId })
    await passed.promise
    device.mockImplementation(({ action }) => (action === 'importStatus' ? false : {}))

    const revoked = store.revoke({ localOwnerId, credentialRef: UNREADABLE })
    await vi.waitFor(async () =>
      expect(await legacyStore.status({ localOwnerId, credentialRef: UNREADABLE })).toMatchObject({
        status: 'revoked',
      }),
    )
    goOn.resolve()
    await expect(retry).rejects.toThrow('The device has gone')
    await revoked
    expect(actions().at(-1)).toBe('revoke')
    expect(await legacyStore.list({ localOwnerId })).toEqual([])
  })
})
