/*
 * Runs the connection store on real files in a temporary folder, with a new store for each test. A
 * store reads its file once and then answers from memory, so a second store on the same path plays
 * a restart and knows just what has reached the disk. Some tests put a document of an older, newer
 * or damaged form in place of the file and look at what the store makes of it.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, rmdir, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  createModelConnectionStore,
  type ModelConnectionStore,
  type UnsavedConnection,
} from './model-connection-store.ts'

const OWNER = { localOwnerId: 'device-one' }
const REF = 'quillstead-secure://model-credentials/cred_one'

let folder = ''
let file = ''
let store: ModelConnectionStore

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'connections-'))
  // The folder "data" doesn't exist yet, so the first write has to make it.
  file = path.join(folder, 'data/model-connections.json')
  store = createModelConnectionStore({ storePath: file })
})

afterEach(() => rm(folder, { recursive: true }))

function connection(id = 'custom:one', fields: object = {}): UnsavedConnection {
  return {
    connection_id: id,
    provider_id: 'custom',
    kind: 'custom_endpoint',
    name: 'Mine',
    enabled: true,
    discover_models: true,
    ...fields,
  }
}

/**
 * Without an expected revision the write isn't checked against what is stored.
 */
const save = (fields: object = {}, expectedRevision?: number | null) =>
  store.upsert({ ...OWNER, connection: connection('custom:one', fields), expectedRevision })

/**
 * The first upsert is there to create the folder. A fresh store is needed afterwards, since the
 * old one has its document in memory and would not look at the new file.
 */
async function writeStore(document: unknown): Promise<void> {
  await store.upsert({ ...OWNER, connection: connection() })
  await writeFile(file, typeof document === 'string' ? document : JSON.stringify(document))
  store = createModelConnectionStore({ storePath: file, logger: { warn: vi.fn() } })
}

test('a connection outlasts a restart, in a file for its user alone', async () => {
  expect(await store.list(OWNER)).toEqual([])
  const saved = await save({ credential_ref: REF, notes: 'kept' })
  expect(saved).toMatchObject({ revision: 1, credential_ref: REF, notes: 'kept' })
  expect(await createModelConnectionStore({ storePath: file }).list(OWNER)).toEqual([saved])
  expect(await store.list({ localOwnerId: 'device-two' })).toEqual([])
  // Windows has no such permission bits.
  if (process.platform !== 'win32') expect((await stat(file)).mode & 0o777).toBe(0o600)
})

test('revisions rise through removal and return, and a stale one is refused', async () => {
  const conflict = expect.objectContaining({ code: 'MODEL_CONNECTION_REVISION_CONFLICT' })
  // There is no connection yet, which counts as revision 0, so an expected 1 is stale.
  await expect(save({}, 1)).rejects.toEqual(conflict)
  const { created_at } = await save({}, 0)
  await save({}, 1)
  await expect(save({}, 1)).rejects.toEqual(conflict)
  // A number that can't be a revision is a mistake of the caller, not a conflict.
  await expect(save({}, 1.5)).rejects.toThrow('non-negative integer')
  // Null switches the check off. Two writes have succeeded so far, the refused ones have used up
  // no number, so this is the third.
  expect(await save({}, null)).toMatchObject({ revision: 3 })

  const one = { ...OWNER, connectionId: ' custom:one ' }
  await expect(store.remove({ ...one, expectedRevision: 2 })).rejects.toEqual(conflict)
  // The removal is a revision of its own, the fourth.
  expect(await store.remove({ ...one, expectedRevision: 3 })).toMatchObject({ revision: 4, enabled: false })
  expect([await store.get(one), await store.list(OWNER)]).toEqual([null, []])
  expect(await store.get({ ...one, allowTombstone: true })).toHaveProperty('deleted_at')
  await expect(store.remove(one)).rejects.toHaveProperty('code', 'MODEL_CONNECTION_NOT_FOUND')
  // 4 is the true revision of the tombstone, but callers are to see no connection there, so only 0
  // fits.
  await expect(save({}, 4)).rejects.toEqual(conflict)
  // Numbering goes on after the tombstone and the first time of creation is kept. The deleted_at
  // that the caller passes is dropped, or the connection would stay hidden.
  const returned = await save({ deleted_at: 'now' }, 0)
  expect(returned).toMatchObject({ revision: 5, created_at })
  expect(returned).not.toHaveProperty('deleted_at')
})

test('of two writers with the same expectation one wins', async () => {
  // The changes take turns in the order of the calls. The first makes revision 1, so the second,
  // which expected 0, is refused.
  const outcomes = await Promise.allSettled([save({ name: 'First' }, 0), save({ name: 'Second' }, 0)])
  expect(outcomes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected'])
  expect(await store.list(OWNER)).toMatchObject([{ name: 'First' }])
})

test.each([
  { api_key: 'x' },
  { headers: [{ 'x-API-key': 'x' }] },
  { manual_models: { gpt: { max_tokens: 5 } } },
  { manual_models: [{ apiKey: 'x' }] },
  { model_preferences: { gpt: { client_secret: 'x' } } },
])('a field called like a key is refused: %j', async (fields) => {
  // The search looks for parts of names, so max_tokens is caught by "token". The model id gpt
  // isn't judged, but the fields below it are.
  await expect(save(fields)).rejects.toHaveProperty('code', 'MODEL_CONNECTION_PLAINTEXT_SECRET')
})

test('models may be called anything, and references lead into the vault only', async () => {
  // Object.fromEntries makes __proto__ a member like the others. Written in an object literal, it
  // would set the prototype instead.
  const models = Object.fromEntries(['secret-token', '__proto__', 'constructor'].map((id) => [id, { id }]))
  // A blank reference passes, as it means that there is no key.
  const { manual_models } = await save({ manual_models: models, credential_ref: ' ' })
  expect(Object.keys(manual_models ?? {})).toEqual(['secret-token', '__proto__', 'constructor'])
  // The old prefix is translated when a file is read, but it isn't accepted from a caller.
  for (const ref of ['https://example.org/key', REF.replace('quillstead', 'tavel')]) {
    const forbidden = { code: 'MODEL_CONNECTION_CREDENTIAL_REF_FORBIDDEN' }
    await expect(save({ credential_ref: ref })).rejects.toMatchObject(forbidden)
  }
})

test.each(['__proto__', 'constructor'])('a connection or owner called %s is like any other', async (id) => {
  const owner = { localOwnerId: id }
  // A plain lookup would find the inherited member of that name, not null.
  expect(await store.get({ ...owner, connectionId: id })).toBeNull()
  await store.upsert({ ...owner, connection: connection(id), expectedRevision: 0 })
  // The second store shows that the name also survives the way through JSON.
  const again = createModelConnectionStore({ storePath: file })
  expect(await again.get({ ...owner, connectionId: id })).toMatchObject({ connection_id: id, revision: 1 })
})

test('a file of an earlier version is taken over', async () => {
  const record = { ...connection(), revision: 7, credential_ref: REF.replace('quillstead', 'tavel') }
  const owners = { 'device-one': { connections: { 'custom:one': record }, color: 'blue' } }
  await writeStore({ schema_version: 'tavel.model-connections.v1', owners, extra: true })
  expect(await store.list(OWNER)).toMatchObject([{ revision: 7, credential_ref: REF }])
  // Reading alone has rewritten the file, with the new schema and the new reference. Members that
  // the store doesn't know are still there.
  const written = await readFile(file, 'utf8')
  expect(written).not.toContain('tavel')
  expect(JSON.parse(written)).toMatchObject({ extra: true, owners: { 'device-one': { color: 'blue' } } })
})

// In turn: text cut off in the middle, an empty file, an object without a schema, a list, and the
// right schema without owners.
test.each(['{"schema_version": "quillst', '', '{}', '[]', '{"schema_version":"quillstead.model-connections.v1"}'])(
  'a damaged file is kept beside a new one: %j',
  async (damaged) => {
    await writeStore(damaged)
    expect(await store.list(OWNER)).toEqual([])
    await save()
    const kept = (await readdir(path.dirname(file))).find((name) => name.includes('damaged')) ?? ''
    // The damaged text is kept unchanged, so that something may still be recovered from it.
    expect(await readFile(path.join(path.dirname(file), kept), 'utf8')).toBe(damaged)
  },
)

test('the file of a later version stays as it is', async () => {
  const document = { schema_version: 'quillstead.model-connections.v2', owners: {} }
  await writeStore(document)
  const unknown = { code: 'MODEL_CONNECTION_STORE_CORRUPT' }
  // Neither reading nor writing may touch the file, because the later version would lose data that
  // this one doesn't understand.
  await expect(store.list(OWNER)).rejects.toMatchObject(unknown)
  await expect(save()).rejects.toMatchObject(unknown)
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual(document)
})

test('a write that fails leaves nothing in memory and stops no other', async () => {
  await save({ name: 'Old' })
  await rm(file)
  // Nothing takes the place of a folder.
  await mkdir(file)
  await expect(save({ name: 'Lost' })).rejects.toHaveProperty('code')
  // The document in memory is replaced after the write has succeeded, so the lost name never
  // shows.
  expect(await store.list(OWNER)).toMatchObject([{ name: 'Old', revision: 1 }])
  await rmdir(file)
  // The failed attempt has neither blocked the queue nor used up a number: 1 is followed by 2.
  expect(await save({ name: 'New' })).toMatchObject({ revision: 2 })
})

test('the vision model is kept until it is cleared', async () => {
  const visionAux = { connection_id: 'custom:one', model_id: 'eyes' }
  expect(await store.getVisionAux(OWNER)).toBeNull()
  // The connection doesn't exist yet. The store doesn't check that a chosen model can be found.
  expect(await store.setVisionAux({ ...OWNER, visionAux })).toEqual(visionAux)
  // Saving a connection must leave the preferences of the same owner in place.
  await save()
  expect(await store.getVisionAux(OWNER)).toEqual(visionAux)
  // A blank model id counts as missing, and half a choice is an error. Only null clears it.
  const nameless = { connection_id: 'custom:one', model_id: ' ' }
  await expect(store.setVisionAux({ ...OWNER, visionAux: nameless })).rejects.toThrow('requires connection and model')
  expect(await store.setVisionAux({ ...OWNER, visionAux: null })).toBeNull()
  expect(await store.getVisionAux(OWNER)).toBeNull()
})
