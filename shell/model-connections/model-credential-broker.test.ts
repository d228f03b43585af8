/*
 * Exercises the credential broker from the device's side: a test configures an owner, reads the
 * bootstrap file that this writes, and sends framed JSON requests to the socket named there.
 * Before each test a fresh vault gets one active key at generation 1, and the broker reads that
 * same vault, so spies placed on it take effect in a running broker. Time is the shared variable
 * that the broker's clock reads, which lets a test step over an expiry without waiting. Answers
 * are compared as plain results or error codes. The last test puts the grant guard in front of the
 * broker, with a real connection store.
 */
import { once } from 'node:events'
import { access, mkdir, readdir, readFile, rm, stat } from 'node:fs/promises'
import net from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { openLegacyVault, temporaryFolder } from './legacy-vault.fixture.ts'
import { createModelConnectionStore } from './model-connection-store.ts'
import { createModelCredentialBroker, type ModelCredentialBrokerOptions } from './model-credential-broker.ts'
import { createModelCredentialGrantGuard } from './model-credential-grant-guard.ts'
import type { ModelCredentialVault } from './model-credential-vault.ts'

const localOwnerId = 'device-one'
const REF = 'quillstead-secure://model-credentials/a'
const HOUR_MS = 3_600_000
const logger = { debug: vi.fn(), info: vi.fn() }

let vault: ModelCredentialVault
let runtimeRoot = ''
/**
 * The broker reads this through a closure, so adding to it in a test moves the clock of a broker
 * that is already open.
 */
let now = 0

beforeEach(async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  now = Date.now()
  vault = await openLegacyVault()
  // Staging alone does not make the key the active one. The activation names generation 1, which
  // later expectations and revision checks count from.
  await vault.stage({ localOwnerId, credentialRef: REF, secret: 'sk-marked' })
  await vault.activate({ localOwnerId, credentialRef: REF, generation: 1 })
  runtimeRoot = await temporaryFolder()
})

function openBroker(options: Partial<ModelCredentialBrokerOptions> = {}) {
  const broker = createModelCredentialBroker({
    credentialStore: vault,
    runtimeRoot,
    logger,
    now: () => now,
    ...options,
  })
  // Registered for the test that opens the broker, so its socket and bootstrap file go even when
  // an expectation fails halfway. Stopping a second time is harmless, since by then there is
  // neither an owner nor an endpoint.
  onTestFinished(() => broker.stop())
  return broker
}

interface Reply {
  ok: boolean
  result?: unknown
  error?: { code: string; message: string }
}

interface Bootstrap {
  socket_path: string
  capability: string
  owner_id: string
  runtime_id: string
  expires_at: string
}

/** The device, which knows what the file tells. */
async function deviceFor(bootstrapPath: string) {
  const file = JSON.parse(await readFile(bootstrapPath, 'utf8')) as Bootstrap
  // Ids count up within one device only. A second device made from the same file starts at 1
  // again, and the broker would reject that as a replay if the first had already asked something.
  let lastId = 0
  return {
    file,
    connect: () => net.connect(file.socket_path),
    async ask(method: string, params: object = {}, changes: object = {}): Promise<unknown> {
      const { capability, owner_id, runtime_id } = file
      const request = { schema_version: 1, capability, owner_id, runtime_id, request_id: `${++lastId}`, method, params }
      // The changes are spread last, so they can replace any field of the envelope, including the
      // capability or the request id, while the rest stays valid.
      const reply = await exchange(file.socket_path, frameOf(JSON.stringify({ ...request, ...changes })))
      return reply.ok ? reply.result : reply.error?.code
    },
  }
}

/**
 * A frame is a 4-byte big-endian length followed by the body. The length counts bytes, not
 * characters, and can be set apart from the body to announce a wrong size.
 */
function frameOf(body: string, length = Buffer.byteLength(body)): Buffer {
  const header = Buffer.alloc(4)
  header.writeUInt32BE(length)
  return Buffer.concat([header, Buffer.from(body)])
}

async function exchange(socketPath: string, ...pieces: Buffer[]): Promise<Reply> {
  // Without the delay that gathers small writes, and with a wait for each write below, the pieces
  // tend to reach the broker separately.
  const socket = net.connect({ path: socketPath, noDelay: true })
  for (const piece of pieces) await new Promise((sent) => socket.write(piece, sent))
  // Reads until the stream ends, so this returns only because the broker closes the connection
  // after its reply. One connection therefore carries one request.
  const reply = await buffer(socket)
  // The reply is framed like the request: its header has to match what follows it, so a reply of
  // 104 bytes announces 100.
  expect(reply.readUInt32BE()).toBe(reply.length - 4)
  return JSON.parse(reply.toString('utf8', 4)) as Reply
}

const exists = (file: string) =>
  access(file).then(
    () => true,
    () => false,
  )

test('the device gets the keys that it was granted, for what they were granted', async () => {
  const broker = openBroker()
  const device = await deviceFor((await broker.configureOwner(localOwnerId)).bootstrapPath)
  const status = { configured: true, status: 'active', generation: 1, secret_kind: 'api_key' }
  // The parameters of a call come after the reference, so a test adds only what it is about, such
  // as a purpose or an expected generation.
  const resolve = (params: object) => device.ask('credential.resolve', { credential_ref: REF, ...params })

  // What the vault holds may be asked about, and no more.
  expect(await device.ask('credential.status', { credential_ref: REF })).toMatchObject(status)
  expect(await device.ask('credential.status', { credential_ref: `${REF}b` })).toBe('CREDENTIAL_BROKER_UNAUTHORIZED')
  // JSON leaves out a field that is undefined, so the second round sends a request with no purpose
  // at all. Both fail because a key known only from the vault's list has an empty set of purposes.
  for (const purpose of ['inference', undefined]) {
    expect(await resolve({ purpose })).toBe('CREDENTIAL_BROKER_PURPOSE_FORBIDDEN')
  }

  // From here the grant has one connection and one purpose. The refusals that follow each break a
  // single condition: the purpose, the connection, then the generation, where 2 is expected but
  // the vault holds 1.
  await broker.authorizeCredential({ localOwnerId, credentialRef: REF, connectionId: 'one', purposes: ['inference'] })
  expect(await resolve({ purpose: 'validation' })).toBe('CREDENTIAL_BROKER_PURPOSE_FORBIDDEN')
  expect(await resolve({ purpose: 'inference', connection_id: 'two' })).toBe('CREDENTIAL_BROKER_UNAUTHORIZED')
  expect(await resolve({ purpose: 'inference', expected_generation: 2 })).toBe('MODEL_CREDENTIAL_REVISION_CONFLICT')
  const resolved = await resolve({ purpose: 'inference', connection_id: 'one' })
  expect(resolved).toMatchObject({ value: 'sk-marked', secret_kind: 'api_key', generation: 1 })
  // The lease ties the device's later report to this particular resolve. Reporting that the
  // provider rejected the key makes the next resolve fail, although the grant itself is unchanged.
  const { lease_id } = resolved as { lease_id: string }
  const report = { lease_id, outcome: 'auth_rejected' }
  expect(await device.ask('credential.report_result', report)).toEqual({ reported: true })
  expect(await resolve({ purpose: 'inference' })).toBe('MODEL_CREDENTIAL_REQUIRED')

  expect(await broker.deauthorizeCredential({ localOwnerId, credentialRef: REF })).toEqual({ deauthorized: true })
  // With its entry gone the key is unknown to the broker, which gives a different code from a key
  // that is known but lacks the purpose.
  expect(await resolve({ purpose: 'inference' })).toBe('CREDENTIAL_BROKER_UNAUTHORIZED')
  await expect(broker.deauthorizeCredential({ localOwnerId: 'device-two', credentialRef: REF })).rejects.toThrow(
    'owner is not active',
  )
})

test('a bundle of tokens is renewed only by those who may', async () => {
  // Reserving yields a reference before there is a bundle to store. The grant below names
  // generation 1 for it, and the first update expects that same number.
  const { credentialRef } = await vault.reserve({ localOwnerId })
  const broker = openBroker()
  const device = await deviceFor((await broker.configureOwner(localOwnerId)).bootstrapPath)
  const purposes = ['inference', 'oauth_refresh', 'anything']
  await broker.authorizeCredential({ localOwnerId, credentialRef, connectionId: 'one', generation: 1, purposes })
  const update = (purpose: string) =>
    device.ask('credential.update_oauth', {
      credential_ref: credentialRef,
      purpose,
      expected_generation: 1,
      bundle: { access_token: 't' },
    })
  expect(await update('inference')).toBe('CREDENTIAL_BROKER_PURPOSE_FORBIDDEN')
  // Listing a purpose in the grant is not enough: only the refresh purpose opens the update, even
  // though this one was granted too.
  expect(await update('anything')).toBe('CREDENTIAL_BROKER_PURPOSE_FORBIDDEN')
  expect(await update('oauth_refresh')).toMatchObject({ status: 'staged', generation: 2 })
  // The grant has moved on with the bundle.
  const use = { credential_ref: credentialRef, purpose: 'oauth_refresh' }
  expect(await device.ask('credential.resolve', use)).toMatchObject({ value: '{"access_token":"t"}', generation: 2 })
  // The same call worked a moment ago. It still expects generation 1 while the bundle is now at 2,
  // so a second renewal from the old state cannot overwrite the first.
  expect(await update('oauth_refresh')).toBe('MODEL_CREDENTIAL_REVISION_CONFLICT')
})

test('every request needs the whole capability, in time, and an id of its own', async () => {
  // A lifetime of 0 is raised to the minimum of 5 minutes, so the capability is still valid for
  // the requests before the clock is moved.
  const { bootstrapPath } = await openBroker({ capabilityTtlMs: 0 }).configureOwner(localOwnerId)
  const { ask, file } = await deviceFor(bootstrapPath)
  const status = (changes: object) => ask('credential.status', { credential_ref: REF }, changes)
  // Each entry spoils one field and leaves the others right, which shows that every one of them is
  // checked. The last sends the version as a string, and the comparison does not convert it.
  for (const change of [
    { capability: `${file.capability}A` },
    { capability: null },
    { owner_id: 'device-two' },
    { runtime_id: '' },
    { schema_version: '1' },
  ]) {
    expect(await status(change), JSON.stringify(change)).toBe('CREDENTIAL_BROKER_UNAUTHORIZED')
  }
  // The method does not exist, yet the id is spent, because the broker records it before it looks
  // the method up. The loop below then finds it used, and finds a blank id no better than none.
  expect(await ask('credential.export', {}, { request_id: 'once' })).toBe('CREDENTIAL_BROKER_METHOD_NOT_FOUND')
  for (const request_id of ['once', ' ']) {
    expect(await status({ request_id })).toBe('CREDENTIAL_BROKER_REPLAY_REJECTED')
  }
  // One millisecond before the expiry the capability still works; at the expiry itself it no
  // longer does.
  now = Date.parse(file.expires_at) - 1
  expect(await status({})).toMatchObject({ status: 'active' })
  now += 1
  expect(await status({})).toBe('CREDENTIAL_BROKER_UNAUTHORIZED')
})

test('requests come in any number of pieces, up to 64 KiB', async () => {
  const { bootstrapPath } = await openBroker().configureOwner(localOwnerId)
  const { socket_path: socketPath } = (await deviceFor(bootstrapPath)).file
  // The empty wrapper takes 14 bytes, so 65,522 letters bring the body to exactly 65,536, the
  // largest that is accepted.
  const largest = frameOf(JSON.stringify({ padding: 'x'.repeat(65536 - '{"padding":""}'.length) }))
  // The first cut falls inside the 4-byte header and the second after five bytes of the body.
  // Being refused as unauthorized proves that the frame was put together and parsed, since that
  // check comes after both.
  expect(await exchange(socketPath, largest.subarray(0, 2), largest.subarray(2, 9), largest.subarray(9))).toMatchObject(
    { error: { code: 'CREDENTIAL_BROKER_UNAUTHORIZED' } },
  )
  // The announced length decides: 65,537 is one byte too many, and 0 gets the same code. The body
  // is longer than either.
  for (const length of [0, 65537]) {
    expect(await exchange(socketPath, frameOf('x'.repeat(70_000), length))).toMatchObject({
      error: { code: 'CREDENTIAL_BROKER_REQUEST_TOO_LARGE' },
    })
  }
  expect(await exchange(socketPath, frameOf('no JSON'))).toMatchObject({ error: { code: 'CREDENTIAL_BROKER_ERROR' } })
  // The limit holds for replies as well. The device gets a small error in place of the oversized
  // result, not a reply that is cut off.
  vi.spyOn(vault, 'status').mockResolvedValue({ status: 'x'.repeat(70_000) } as never)
  expect(await (await deviceFor(bootstrapPath)).ask('credential.status', { credential_ref: REF })).toBe(
    'CREDENTIAL_BROKER_RESPONSE_TOO_LARGE',
  )
})

describe('the owner', () => {
  test('keeps the file while it serves, and leaves none behind', async () => {
    const broker = openBroker()
    // Both calls start before either has finished. They take turns, so the second finds the grant
    // of the first still usable and returns it.
    const [first, again] = await Promise.all([broker.configureOwner(localOwnerId), broker.configureOwner(localOwnerId)])
    expect(again).toEqual(first)
    expect((await stat(first.bootstrapPath)).mode & 0o777).toBe(0o600)

    // Without its file the grant is of no use to a device that starts now, so configuring again
    // issues a new one under a new runtime id.
    await rm(first.bootstrapPath)
    const renewed = await broker.configureOwner(localOwnerId)
    expect(renewed.runtimeId).not.toBe(first.runtimeId)
    // This leaves exactly 60,000 ms of the default 12 hours. The broker reuses a grant only with
    // more than that left, so it issues another and removes the file of the one before.
    now += 12 * HOUR_MS - 60_000
    const late = await broker.configureOwner(localOwnerId)
    expect(await exists(renewed.bootstrapPath)).toBe(false)
    const other = await broker.configureOwner('device-two')
    expect(await readdir(path.dirname(late.bootstrapPath))).toEqual([`${other.runtimeId}.json`])

    expect(await broker.clearOwner()).toEqual({ cleared: true, localOwnerId: 'device-two' })
    expect(await broker.clearOwner()).toEqual({ cleared: false, localOwnerId: '' })
    // The broker reads the list before it writes the bootstrap file, so the failure leaves the
    // folder empty.
    vi.spyOn(vault, 'list').mockRejectedValueOnce(new Error('The vault is locked'))
    await expect(broker.configureOwner(localOwnerId)).rejects.toThrow('The vault is locked')
    expect(await readdir(path.dirname(late.bootstrapPath))).toEqual([])
  })

  // The three cases are a wish below the minimum, one above the maximum, and none at all, which
  // takes the default.
  test.each([
    [60_000, 5 * 60_000],
    [48 * HOUR_MS, 24 * HOUR_MS],
    [undefined, 12 * HOUR_MS],
  ])('may ask for %j ms, which makes %j', async (capabilityTtlMs, lifetime) => {
    const { bootstrapPath } = await openBroker({ capabilityTtlMs }).configureOwner(localOwnerId)
    expect(Date.parse((await deviceFor(bootstrapPath)).file.expires_at)).toBe(now + lifetime)
  })

  test('gets no key any more after signing out', async () => {
    const broker = openBroker()
    const device = await deviceFor((await broker.configureOwner(localOwnerId)).bootstrapPath)
    await broker.authorizeCredential({ localOwnerId, credentialRef: REF, connectionId: 'one' })
    // Two promises hold the request at a known point: the first tells that the vault has been
    // reached, the second lets it go on. Signing out falls between them without any timing.
    const asked = Promise.withResolvers<void>()
    const goOn = Promise.withResolvers<void>()
    const { resolve } = vault
    vi.spyOn(vault, 'resolve').mockImplementation(async (request) => {
      asked.resolve()
      await goOn.promise
      return resolve(request)
    })
    const reply = device.ask('credential.resolve', { credential_ref: REF, purpose: 'inference' })
    await asked.promise
    await broker.clearOwner()
    goOn.resolve()
    // The vault did find the key, but the broker checks the owner once more after the lookup and
    // drops the result.
    expect(await reply).toBe('CREDENTIAL_BROKER_UNAUTHORIZED')
  })
})

describe('the endpoint', () => {
  test('is private, and ends with its silent clients', async () => {
    const broker = openBroker()
    const address = await broker.start()
    expect(await broker.start()).toEqual(address)
    const { socketPath } = address as { socketPath: string }
    expect((await stat(socketPath)).mode & 0o777).toBe(0o600)
    expect((await stat(path.dirname(socketPath))).mode & 0o777).toBe(0o700)
    const silent = net.connect(socketPath)
    await once(silent, 'connect')
    // Listening starts before the stop, or the event could pass unnoticed and the test would hang.
    const closed = once(silent, 'close')
    await broker.stop()
    await closed
    expect(await exists(path.dirname(socketPath))).toBe(false)
    // Stopping is not final: the next start opens a new endpoint at another place.
    expect(await broker.start()).not.toEqual(address)
  })

  test('moves where its path is short enough', async () => {
    // Unix limits a socket path to roughly a hundred bytes. This folder exists, so only its length
    // rules it out, whereas the next one is short but absent.
    const tooLong = path.join(tmpdir(), 'x'.repeat(80))
    const missing = path.join(runtimeRoot, 'missing')
    await mkdir(tooLong, { recursive: true })
    onTestFinished(() => rm(tooLong, { recursive: true }))
    for (const unixSocketTempRoot of [tooLong, missing, ' ']) {
      const { socketPath } = (await openBroker({ unixSocketTempRoot }).start()) as { socketPath: string }
      expect(socketPath).toMatch(/^\/tmp\/quillstead-cb-\w{6}\/b\.sock$/)
    }
  })
})

test('the guard grants a key only to the connection that is bound to it', async () => {
  const connectionStore = createModelConnectionStore({ storePath: path.join(runtimeRoot, 'connections.json') })
  const connect = (connectionId: string, credentialRef?: string) =>
    connectionStore.upsert({
      localOwnerId,
      connection: {
        connection_id: connectionId,
        provider_id: connectionId,
        kind: 'custom_endpoint',
        name: connectionId,
        enabled: true,
        discover_models: false,
        ...(credentialRef && { credential_ref: credentialRef }),
      },
    })
  await connect('custom:bound', REF)
  await connect('custom:keyless')
  // A connection can still point to a key that has been revoked. This one does, and the guard must
  // not count it.
  const revoked = await vault.stage({ localOwnerId, secret: 'gone' })
  await vault.revoke({ localOwnerId, credentialRef: revoked.credentialRef })
  await connect('custom:revoked', revoked.credentialRef)

  const broker = openBroker()
  const guard = createModelCredentialGrantGuard({ broker, connectionStore, credentialStore: vault })
  // The owner has to be configured before the sync, because the broker refuses grants while no
  // owner is active.
  const device = await deviceFor((await broker.configureOwner(localOwnerId)).bootstrapPath)
  // Of the three connections one has no key and one a revoked key, which leaves a count of 1.
  expect(await guard.syncFromConnections({ localOwnerId })).toEqual({ synchronized: true, count: 1 })
  const resolve = (purpose: string) => device.ask('credential.resolve', { credential_ref: REF, purpose })
  expect(await resolve('validation')).toMatchObject({ value: 'sk-marked' })

  const request = { localOwnerId, credentialRef: REF, connectionId: 'custom:bound' }
  // Each change spoils one part of a request that is otherwise fine. A connection without a key
  // and one that does not exist are refused with the same message.
  for (const [change, message] of [
    [{ credentialRef: ' ' }, 'requires credential and connection ids'],
    [{ connectionId: 'custom:keyless' }, 'requires a connection store binding'],
    [{ connectionId: 'custom:unknown' }, 'requires a connection store binding'],
    [{ purposes: ['oauth_refresh'] }, 'purpose is outside the resolvable set'],
  ] as const) {
    const refused = guard.authorize({ ...request, ...change })
    await expect(refused).rejects.toMatchObject({
      code: 'MODEL_CREDENTIAL_GRANT_FORBIDDEN',
      message: expect.stringContaining(message),
    })
  }
  // Asking for the refresh purpose alone was refused above. Next to a permitted one it is dropped,
  // and the grant goes through for inference only.
  await guard.authorize({ ...request, purposes: ['inference', 'oauth_refresh'] })
  expect(await resolve('oauth_refresh')).toBe('CREDENTIAL_BROKER_PURPOSE_FORBIDDEN')
  expect(await resolve('inference')).toMatchObject({ value: 'sk-marked' })
  await guard.deauthorize(request)
  expect(await resolve('inference')).toBe('CREDENTIAL_BROKER_UNAUTHORIZED')
})
