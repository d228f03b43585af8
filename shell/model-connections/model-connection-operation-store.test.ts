/*
 * Runs the operation ledger against a real state database in a temporary folder, made anew for
 * each test. Ledgers opened within one test share the same state.db, so a second one plays a
 * restarted program that knows just what was stored. Encryption is replaced by a reversal of
 * bytes, and tests override parts of it to play a keyring that is lost, locked or switched off.
 * The last test covers canonicalJson, on whose text the fingerprints rest.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { closeAllStateDbs, createQuillsteadStateDbAccess } from '../state/quillstead-state-db.ts'
import { canonicalJson } from './canonical-json.ts'
import { createModelConnectionOperationStore } from './model-connection-operation-store.ts'
import { resolveSecureStorageCryptography } from './secure-storage-cryptography.ts'

/**
 * Reversing undoes itself, yet the stored form differs from the plain one, so a key that skipped
 * decryption would show. Buffer.from copies the bytes, so the reversal in place doesn't touch the
 * caller's array.
 */
const reversed = {
  encryptString: (text: string) => Buffer.from(text).reverse(),
  decryptString: (bytes: Uint8Array) => Buffer.from(bytes).reverse().toString(),
}

const operation = { localOwnerId: 'device-one', operationId: 'one' }
const save = {
  ...operation,
  operationType: 'connection_upsert',
  connectionId: 'custom:one',
  request: { connection: { name: 'Mine', base_url: 'https://example.org' } },
  secret: 'key-1',
}

let folder = ''

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'operations-'))
  vi.spyOn(console, 'info').mockReturnValue()
})

afterEach(async () => {
  // The databases are closed before their folder goes, because Windows refuses to delete a file
  // that is still open.
  await closeAllStateDbs()
  vi.restoreAllMocks()
  await rm(folder, { recursive: true })
})

function openLedger(options = {}) {
  const stateDbPath = () => path.join(folder, 'state.db')
  // The options come last, so a test can replace the clock or a part of the cryptography.
  return createModelConnectionOperationStore({ ...reversed, stateDbPath, logger: { warn: vi.fn() }, ...options })
}

async function readRows(table: string) {
  const access = createQuillsteadStateDbAccess({ stateDbPath: () => path.join(folder, 'state.db') })
  return (await access.openStateDb()).all(`SELECT * FROM ${table}`)
}

test('a repeated request finds its operation, also after a restart', async () => {
  const first = await openLedger().begin(save)
  expect(first).toMatchObject({ resumed: false, operation: { state: 'started', request: save.request } })
  // Closing forces the second ledger to read the fingerprint key and the operation from the disk.
  await closeAllStateDbs()
  // The same request with its members in another order and one that is undefined. Both differences
  // vanish in the canonical text, so the fingerprint is the same.
  const request = { connection: { base_url: 'https://example.org', name: 'Mine', notes: undefined } }
  expect(await openLedger().begin({ ...save, request })).toEqual({ ...first, resumed: true })
  expect(JSON.stringify(await readRows('model_connection_operations'))).not.toContain('key-1')
})

test.each([
  { secret: 'key-2' },
  { request: { connection: null } },
  { connectionId: 'custom:two' },
  { localOwnerId: 'device-two' },
  { operationType: 'connection_disconnect' },
])('an operation id serves one request only, not another with %j', async (difference) => {
  // The owner isn't part of the fingerprint. The case with device-two is refused by the separate
  // comparison of owners alone.
  const ledger = openLedger()
  await ledger.begin(save)
  await expect(ledger.begin({ ...save, ...difference })).rejects.toHaveProperty('code', 'MODEL_OPERATION_ID_REUSED')
})

test('a step changes what it names', async () => {
  const ledger = openLedger()
  const compensation = { previousConnection: null }
  await ledger.begin({ ...save, expectedConnectionRevision: 0, compensation })
  const failed = { state: 'failed_retryable', lastErrorCode: 'LOST', result: { connection: { revision: 1 } } } as const
  await ledger.transition({ ...operation, ...failed, credentialRef: 'ref', credentialGeneration: 2 })
  // The empty error code is stored as null, while the reference, the generation and the result
  // stay, since this step doesn't name them.
  const completed = await ledger.transition({ ...operation, state: 'completed', lastErrorCode: '' })
  expect(completed).toMatchObject({
    credentialRef: 'ref',
    credentialGeneration: 2,
    expectedConnectionRevision: 0,
    compensation,
    result: failed.result,
    lastErrorCode: null,
    completedAt: completed.updatedAt,
  })
  // A step out of a final state takes the time of completion back.
  const reopened = { result: null, completedAt: null }
  expect(await ledger.transition({ ...operation, state: 'compensating', result: null })).toMatchObject(reopened)
  const foreign = { ...operation, localOwnerId: 'device-two' }
  await expect(ledger.transition({ ...foreign, state: 'completed' })).rejects.toThrow('was not found')
  expect([await ledger.get(foreign), (await ledger.get(operation))?.state]).toEqual([null, 'compensating'])
})

test('unfinished operations are listed, the oldest first', async () => {
  let time = 0
  // The clock moves one second with each call. The first call stamps the stored key, so a to d
  // begin at seconds 2, 3, 4 and 5.
  const ledger = openLedger({ now: () => new Date((time += 1000)) })
  for (const operationId of ['a', 'b', 'c', 'd']) await ledger.begin({ ...save, operationId })
  await ledger.begin({ ...save, operationId: 'foreign', localOwnerId: 'device-two' })
  // This makes a the last updated of the two that remain, yet it is listed before d, because the
  // time of creation decides.
  await ledger.transition({ ...operation, operationId: 'a', state: 'failed_retryable' })
  await ledger.transition({ ...operation, operationId: 'b', state: 'completed' })
  await ledger.transition({ ...operation, operationId: 'c', state: 'failed_terminal' })
  const recoverable = await ledger.listRecoverable(operation)
  expect(recoverable.map(({ operationId }) => operationId)).toEqual(['a', 'd'])
})

test('references of earlier versions are read in their new form', async () => {
  const old = 'tavel-secure://model-credentials/cred_one'
  const ledger = openLedger()
  // Just members named credential_ref are translated, at any depth, and null becomes empty text.
  // The last member has another name and keeps its old value.
  const request = { connection: { credential_ref: old }, previous: { credential_ref: null }, credentialRef: old }
  await ledger.begin({ ...save, request })
  const current = 'quillstead-secure://model-credentials/cred_one'
  expect(await ledger.transition({ ...operation, state: 'credential_staged', credentialRef: old })).toMatchObject({
    credentialRef: current,
    request: { connection: { credential_ref: current }, previous: { credential_ref: '' }, credentialRef: old },
  })
})

test('a lost key of the system ends nothing but the memory of earlier requests', async () => {
  await openLedger().begin(save)
  const kept = await readRows('model_connection_operation_meta')
  const lost = openLedger({ decryptString: () => expect.fail('lost') })
  // The ledger falls back to a random key, so even the true repeat gets another fingerprint and is
  // taken for a different request.
  await expect(lost.begin(save)).rejects.toHaveProperty('code', 'MODEL_OPERATION_ID_REUSED')
  const next = { ...save, operationId: 'two' }
  // Within one ledger the random key stays the same, so a repeat is recognised again.
  expect([await lost.begin(next), await lost.begin(next)]).toMatchObject([{ resumed: false }, { resumed: true }])
  expect(await readRows('model_connection_operation_meta')).toEqual(kept)
})

test('measuring runs and locked keyrings begin nothing, and an unlocked one goes on', async () => {
  const diagnostic = await resolveSecureStorageCryptography({
    systemStorageEnabled: false,
    loadSecureStorage: () => expect.fail('is not loaded'),
  })
  await expect(openLedger(diagnostic).begin(save)).rejects.toThrow('系统安全存储不可用')
  // The first answer is false, the later ones are true: a keyring that the user unlocks between
  // two attempts.
  const encryptionAvailable = vi.fn().mockReturnValue(true).mockReturnValueOnce(false)
  const ledger = openLedger({ encryptionAvailable })
  await expect(ledger.begin(save)).rejects.toThrow('系统安全存储不可用')
  expect(await readRows('model_connection_operations')).toEqual([])
  // This works only because the ledger has forgotten the failed attempt to load the key.
  expect(await ledger.begin(save)).toMatchObject({ resumed: false })
  // Now a key is stored, so the refusal comes from decrypting. It must reach the caller and not be
  // replaced by a random key.
  const { code } = (await openLedger(diagnostic)
    .begin(save)
    .catch((error: { code?: string }) => error)) as { code?: string }
  expect(code).toBe('QUILLSTEAD_SECURE_STORAGE_DISABLED_IN_DIAGNOSTIC')
})

test('equal values have one text', () => {
  // Names are sorted as text, so "10" stands before "9". An undefined member is dropped, but an
  // undefined entry of a list becomes null and keeps its place.
  expect(canonicalJson({ b: [undefined, { d: 1, c: null }], a: undefined, A: 'x', 10: 1, 9: 2 })).toBe(
    '{"10":1,"9":2,"A":"x","b":[null,{"c":null,"d":1}]}',
  )
  // Equal to the collator, but not the same.
  const [composed, separate] = ['\u00e9', 'e\u0301']
  // A sort that took the two names for a tie would leave them in the order of insertion, and the
  // two objects would get different texts.
  expect(canonicalJson({ [composed]: 1, [separate]: 2 })).toBe(canonicalJson({ [separate]: 2, [composed]: 1 }))
})
