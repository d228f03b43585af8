/*
 * Checks the vault that keeps keys in the state database, from the rules it shares with other
 * vaults to the move of its keys into the device. The shared rules run through an adapter that
 * adds one fixed owner to each request. The other tests use the store directly and cover
 * ownership, generations, lease times, databases written under the older reference prefix, and a
 * move that meets unreadable, failing or changing keys. Clocks are fixed where a time is compared,
 * and the device is played by two mocks.
 */
import path from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { type RuledVault, testVaultRules } from '../../platform/agent-device/src/vault/vault-rules.fixture.ts'
import { closeAllStateDbs } from '../state/quillstead-state-db.ts'
import { openStateSqliteConnection } from '../state/sqlite-connection.ts'
import { openLegacyVault, PLAIN_CRYPTOGRAPHY, temporaryFolder } from './legacy-vault.fixture.ts'
import { createModelCredentialStore, type LegacyCredentialStore } from './model-credential-store.ts'
import type { ModelCredentialVault } from './model-credential-vault.ts'

const localOwnerId = 'device-one'
/**
 * References under the older prefix are expected to reappear under the current one with the same
 * ending, so the tests build both from these two.
 */
const CURRENT = 'quillstead-secure://model-credentials/'
const LEGACY = 'tavel-secure://model-credentials/'

beforeEach(() => {
  vi.spyOn(console, 'info').mockReturnValue()
})

// The rules get a function that opens a vault, not a vault.
testVaultRules(async () => ownedVault(await openLegacyVault()))

/** The vault as its one owner sees it. */
function ownedVault(vault: ModelCredentialVault): RuledVault {
  // The cast to never fits any parameter type, so the compiler doesn't check these requests. A
  // wrong field shows only when the test runs.
  const owned = <Request extends object>(request: Request) => ({ localOwnerId, ...request }) as never
  return {
    stage: (request) => vault.stage(owned(request)),
    reserve: (request) => vault.reserve(owned(request)),
    activate: (credentialRef, generation) => vault.activate(owned({ credentialRef, generation })),
    markInvalid: (credentialRef, generation) => vault.markInvalid(owned({ credentialRef, generation })),
    status: (credentialRef) => vault.status(owned({ credentialRef })),
    list: () => vault.list({ localOwnerId }),
    revoke: (credentialRef) => vault.revoke(owned({ credentialRef })),
    updateOAuth: (request) => vault.updateOAuth(owned(request)),
    resolve: (request) => vault.resolve(owned(request)),
    reportResult: (request) => vault.reportResult(owned(request)),
  }
}

test('a reference belongs to one owner for good', async () => {
  const vault = await openLegacyVault()
  const { credentialRef } = await vault.stage({ localOwnerId, secret: 'key' })
  const other = { localOwnerId: 'device-two', credentialRef }
  // The second owner gives a reference that exists. The insert turns into an update whose owner
  // condition fails, so no row comes back and the store refuses.
  await expect(vault.stage({ ...other, secret: 'theirs' })).rejects.toMatchObject({
    code: 'MODEL_CREDENTIAL_OWNER_MISMATCH',
  })
  // Revoking and listing don't refuse. To the wrong owner the key just looks absent.
  expect(await vault.revoke(other)).toMatchObject({ status: 'missing' })
  expect(await vault.list(other)).toEqual([])
  // Still staged at generation 1, so neither the refused stage nor the foreign revoke has touched
  // the row; either would have raised the generation.
  expect(await vault.status({ localOwnerId, credentialRef })).toMatchObject({ status: 'staged', generation: 1 })
})

test('calls at the same time never share a generation', async () => {
  const vault = await openLegacyVault()
  const credentialRef = `${CURRENT}one`
  // All three write to one reference without waiting for each other. Whichever comes first inserts
  // generation 1, and the others raise it to 2 and 3. The set leaves the order open but would
  // shrink if two calls got the same number.
  const staged = await Promise.all(
    ['a', 'b', 'c'].map((secret) => vault.stage({ localOwnerId, credentialRef, secret })),
  )
  expect(new Set(staged.map(({ generation }) => generation))).toEqual(new Set([1, 2, 3]))
})

test('a lease lasts between 5 seconds and 5 minutes', async () => {
  const vault = await openLegacyVault({ now: () => 0 })
  const { credentialRef } = await vault.stage({ localOwnerId, secret: 'key' })
  const request = { localOwnerId, credentialRef, purpose: 'validation' } as const
  const expiries = [1000, undefined, 600_000].map((leaseTtlMs) => vault.resolve({ ...request, leaseTtlMs }))
  // With the clock at 0 the expiry is the lease time itself: 1000 is raised to 5000, a missing
  // value becomes 60,000, and 600,000 is cut to 300,000.
  expect((await Promise.all(expiries)).map(({ expiresAt }) => Date.parse(expiresAt))).toEqual([5000, 60_000, 300_000])
})

describe('a database of earlier versions', () => {
  async function openDatabase(...refs: string[]) {
    const file = path.join(await temporaryFolder(), 'state.db')
    const database = await openStateSqliteConnection(file, { busyTimeoutMs: 100 })
    // The tables are written out by hand because the store would create them in its present shape.
    // The credentials table has no secret_kind column, which the store's own insert names.
    await database.exec(`
      CREATE TABLE model_credentials (credential_ref TEXT PRIMARY KEY, local_owner_id TEXT NOT NULL,
        encrypted_value TEXT, status TEXT NOT NULL, generation INTEGER NOT NULL, created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL, revoked_at TEXT);
      CREATE TABLE model_credential_leases (lease_id TEXT PRIMARY KEY, credential_ref TEXT NOT NULL,
        local_owner_id TEXT NOT NULL, connection_id TEXT NOT NULL, purpose TEXT NOT NULL, generation INTEGER NOT NULL,
        issued_at TEXT NOT NULL, expires_at TEXT NOT NULL, reported_at TEXT, outcome TEXT, error_code TEXT,
        FOREIGN KEY (credential_ref) REFERENCES model_credentials (credential_ref) ON DELETE CASCADE);
    `)
    const encrypted = Buffer.from('key').toString('base64')
    for (const ref of refs) {
      // Each key starts active at generation 3, and its lease carries the same generation. The
      // report and the stage in the tests below depend on that number.
      const values = [ref, localOwnerId, encrypted, 'active', 3, '2024-01-01', '2024-01-01', null]
      await database.run('INSERT INTO model_credentials VALUES (?, ?, ?, ?, ?, ?, ?, ?)', values)
      await database.run(
        `INSERT INTO model_credential_leases VALUES (?, ?, ?, 'c', 'inference', 3, 'then', 'later', NULL, NULL, NULL)`,
        [`lease of ${ref}`, ref, localOwnerId],
      )
    }
    // Closed before the store is created, so the store opens the file by itself and finds the old
    // tables there.
    await database.close()
    return { file, vault: createModelCredentialStore({ stateDbPath: () => file, ...PLAIN_CRYPTOGRAPHY }) }
  }

  test('has its references renamed, with the leases on them', async () => {
    const { vault } = await openDatabase(`${LEGACY}one`, `${CURRENT}two`)
    const credentialRef = `${CURRENT}one`
    // The row was written as the older name and is asked for by the current one. The kind it
    // answers was never stored in the old table.
    expect(await vault.resolve({ localOwnerId, credentialRef, purpose: 'inference' })).toMatchObject({
      value: 'key',
      secretKind: 'api_key',
    })
    // The lease keeps its own id, old prefix included; only the reference in it has to follow.
    // Were that left behind, the report would find no key to mark invalid.
    await vault.reportResult({ localOwnerId, leaseId: `lease of ${LEGACY}one`, outcome: 'auth_rejected' })
    expect(await vault.status({ localOwnerId, credentialRef })).toMatchObject({ status: 'invalid' })
    const { generation } = await vault.stage({ localOwnerId, credentialRef: `${CURRENT}two`, secret: 'next' })
    // The reference that had the current prefix from the start keeps its count: 3 plus one for the
    // new value.
    expect(generation).toBe(4)
  })

  test('stays as it is when a reference exists under both names', async () => {
    // Only 'one' exists under both names. 'a' has no rival, and is there to show that it isn't
    // renamed on its own when the whole step is refused.
    const { file, vault } = await openDatabase(`${LEGACY}a`, `${LEGACY}one`, `${CURRENT}one`)
    await expect(vault.prepare()).rejects.toMatchObject({ code: 'MODEL_CREDENTIAL_NAMESPACE_CONFLICT' })
    // The store's connections are closed first, and the rows are then read over a new one, past
    // the store, which would refuse to open.
    await closeAllStateDbs()
    const database = await openStateSqliteConnection(file, { busyTimeoutMs: 100 })
    const rows = await database.all('SELECT credential_ref FROM model_credentials ORDER BY credential_ref')
    await database.close()
    expect(rows.map((row) => row.credential_ref)).toEqual([`${CURRENT}one`, `${LEGACY}a`, `${LEGACY}one`])
  })
})

describe('moving into the device', () => {
  let vault: LegacyCredentialStore
  const importCredential = vi.fn(async (_credential: { metadata: object; secret: string | null }) => {})
  const checkImport = vi.fn(async (_credential: { credentialRef: string }) => false)
  const move = () => vault.migrateToNative({ localOwnerId, importCredential, checkImport })
  // Lists by latest change. With the clock fixed at 7 all keys tie, so a test that expects several
  // sorts them first.
  const remaining = async () => (await vault.list({ localOwnerId })).map(({ credentialRef }) => credentialRef)

  beforeEach(async () => {
    importCredential.mockReset()
    checkImport.mockReset().mockResolvedValue(false)
    vault = await openLegacyVault({ now: () => 7 })
  })

  test('keeps only what cannot be read, and tells nothing of it', async () => {
    await vault.stage({ localOwnerId, credentialRef: `${CURRENT}a`, secret: 'first' })
    await vault.activate({ localOwnerId, credentialRef: `${CURRENT}a`, generation: 1 })
    // Leaves a lease on the key, so the move has to delete a row that another table refers to.
    await vault.resolve({ localOwnerId, credentialRef: `${CURRENT}a`, purpose: 'inference' })
    await vault.stage({ localOwnerId, credentialRef: `${CURRENT}b`, secret: 'unreadable' })
    await vault.stage({ localOwnerId, credentialRef: `${CURRENT}c`, secret: 'unreadable' })
    // Revoking clears the stored value. Nothing is left to decrypt, so this key moves with a null
    // secret while 'b', staged with the same text, is held back.
    await vault.revoke({ localOwnerId, credentialRef: `${CURRENT}c` })

    const { blocked } = await move()
    expect(blocked).toEqual([
      {
        credentialRef: `${CURRENT}b`,
        configured: false,
        status: 'unreadable',
        generation: 1,
        secretKind: 'api_key',
        createdAt: '1970-01-01T00:00:00.007Z',
        updatedAt: '1970-01-01T00:00:00.007Z',
        revokedAt: null,
        diagnosticCode: 'MODEL_CREDENTIAL_LEGACY_DECRYPTION_FAILED',
      },
    ])
    // The device gets times as milliseconds, where the blocked answer has ISO text. No call is
    // made for 'b'.
    expect(importCredential.mock.calls).toEqual([
      [
        {
          metadata: {
            credentialRef: `${CURRENT}a`,
            configured: true,
            status: 'active',
            generation: 1,
            secretKind: 'api_key',
            createdAtMs: 7,
            updatedAtMs: 7,
            revokedAtMs: null,
          },
          secret: 'first',
        },
      ],
      [{ metadata: expect.objectContaining({ status: 'revoked', revokedAtMs: 7 }), secret: null }],
    ])
    expect(await remaining()).toEqual([`${CURRENT}b`])
  })

  test('stops at the first failure, and repeats no import that the device has', async () => {
    for (const name of ['a', 'b']) {
      await vault.stage({ localOwnerId, credentialRef: CURRENT + name, secret: name })
    }
    importCredential.mockRejectedValueOnce(new Error('The device has gone'))
    await expect(move()).rejects.toThrow('The device has gone')
    // The failure came at 'a', the first in order of reference. It stays because deletion follows
    // a successful import, and 'b' was never reached.
    expect((await remaining()).toSorted()).toEqual([`${CURRENT}a`, `${CURRENT}b`])

    // Plays a device that did store 'a' although the import failed here. The next run deletes 'a'
    // without sending it again, so the two calls are the failed one for 'a' and the one for 'b'.
    checkImport.mockImplementation(async ({ credentialRef }) => credentialRef === `${CURRENT}a`)
    await move()
    expect(importCredential).toHaveBeenCalledTimes(2)
    expect(importCredential).toHaveBeenLastCalledWith(expect.objectContaining({ secret: 'b' }))
    expect(await remaining()).toEqual([])
  })

  test('keeps nobody from the database, and leaves a key that changes meanwhile', async () => {
    const credentialRef = `${CURRENT}a`
    await vault.stage({ localOwnerId, credentialRef, secret: 'old' })
    // The revoke runs while the move is waiting for the import. It could not finish if the move
    // held the database, and it raises the generation from 1 to 2.
    importCredential.mockImplementationOnce(async () => {
      await vault.revoke({ localOwnerId, credentialRef })
    })
    await move()
    // The move deletes generation 1 only, so the revoked row at generation 2 is still there.
    expect(await vault.status({ localOwnerId, credentialRef })).toMatchObject({ status: 'revoked', generation: 2 })
  })
})
