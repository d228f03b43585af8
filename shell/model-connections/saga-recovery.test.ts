/*
 * Cuts saves and disconnections short at one call after another, lets a freshly loaded service
 * recover, and checks what is left in the stores and the vault. dieBefore makes the nth call to a
 * dependency hang for good, and the loops raise n until a change ends before reaching it. restart
 * then drops all module memory, so that recovery no longer takes the hanging operations for
 * running ones. The remaining tests fail or hold up a provider or vault call by hand instead.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { type Connections, draftFor, openConnections, OWNER } from './connections.fixture.ts'
import { createDesktopModelConnectionService, type DesktopModelConnectionService } from './desktop-model-connections.ts'

let room: Connections

beforeEach(async () => {
  room = await openConnections()
})

/** A service as the next process has it: with the same files, but nothing in memory. */
async function restart(): Promise<DesktopModelConnectionService> {
  // Without this the import would answer the module that is already loaded, together with a map of
  // running operations that never settle, and recovery would pass those over.
  vi.resetModules()
  const fresh = await import('./desktop-model-connections.ts')
  return fresh.createDesktopModelConnectionService(room.options)
}

type Change = (service: DesktopModelConnectionService, connection: { connection_id: string }) => Promise<unknown>

const saveWith =
  (secret?: string): Change =>
  (service, connection) =>
    service.upsert({ connection, secret })
const disconnect: Change = (service, { connection_id }) => service.remove({ connection_id })

const OLD = ['Old', 'good-old']
/**
 * What a missing connection looks like as a pair of name and key.
 */
const GONE = [undefined, null]

// The last column lists the permitted ends as pairs of name and key. A refused key may leave the
// old pair only, while an edit without a secret may join the new name to the old key.
test.each([
  ['first save', GONE, saveWith('good-new'), [GONE, ['New', 'good-new']]],
  ['new key', OLD, saveWith('good-new'), [OLD, ['New', 'good-new']]],
  ['refused key', OLD, saveWith('bad'), [OLD]],
  ['edit', OLD, saveWith(), [OLD, ['New', 'good-old']]],
  ['disconnection', OLD, disconnect, [OLD, GONE]],
])('wherever a %s is interrupted, the next start leaves no half of it', async (_what, before, change, outcomes) => {
  const { provider, service, operationStore, credentialStore, connectionStore } = room
  const ids: string[] = []
  let isReached = true
  // Each round ends the change one call later: round 1 before its first call, round 2 before its
  // second. A change that makes nine calls gets through in round 10, which ends the loop.
  for (let fatalCall = 1; isReached; fatalCall += 1) {
    // Both paths are cut at the same call, but during recovery the provider answers on one and
    // drops the request on the other, so finishing and taking back are both tried.
    for (const path of ['stays', 'vanishes']) {
      const connection_id = `custom:${fatalCall}-${path}`
      ids.push(connection_id)
      const draft = draftFor(`${provider.baseUrl}/${path}`, { connection_id, name: 'New' })
      if (before === OLD) await service.upsert({ connection: { ...draft, name: 'Old' }, secret: 'good-old' })
      isReached = await dieBefore(fatalCall, (mortal) => change(mortal, draft))
    }
  }
  // Guards against a loop that ends early and proves nothing: with two ids a round, more than ten
  // means at least six rounds.
  expect(ids.length).toBeGreaterThan(10)

  const { answer } = provider
  // Set only now, so that the changes above still met a provider that answers on both paths.
  provider.answer = (response) => (response.req.url?.includes('vanishes') ? response.destroy() : answer(response))
  await (await restart()).recoverPendingOperations()
  expect(await operationStore.listRecoverable(OWNER)).toEqual([])
  for (const id of ids) {
    const { connection, key } = await room.connected(id)
    expect(outcomes).toContainEqual([connection?.name, key])
  }
  // No key is left that no connection has.
  const bound = (await connectionStore.list(OWNER)).map(({ credential_ref }) => credential_ref)
  const kept = (await credentialStore.list(OWNER)).filter(({ status }) => status !== 'revoked')
  // Works in both directions: a connection that is bound to a revoked key fails here as well.
  expect(new Set(kept.map(({ credentialRef }) => credentialRef))).toEqual(new Set(bound))
})

test('a save that the vault never answered does not undo a later one', async () => {
  const { service, provider, credentialStore } = room
  const save = (secret: string, name: string) =>
    service.upsert({ connection: draftFor(provider.baseUrl, { name }), secret })
  // Fails one call only, so the second save gets through to the real vault.
  vi.spyOn(credentialStore, 'stage').mockRejectedValueOnce(new Error('The vault does not answer'))
  await expect(save('good-1', 'First')).rejects.toThrow('does not answer')
  await save('good-2', 'Second')
  // The connection now belongs to the second save, so taking back the first leaves it alone. The
  // first still counts as failed, since it didn't end as completed.
  expect(await service.recoverPendingOperations()).toMatchObject({ recovered: [], failed: [expect.any(String)] })
  expect(await room.connected()).toMatchObject({ connection: { name: 'Second' }, key: 'good-2' })
})

test.each([[undefined], ['good-1']])(
  'an interrupted disconnection takes nothing that was saved since: %s',
  async (key) => {
    const { provider, service } = room
    const ids: string[] = []
    let isReached = true
    for (let fatalCall = 1; isReached; fatalCall += 1) {
      const draft = draftFor(provider.baseUrl, { connection_id: `custom:${fatalCall}` })
      ids.push(draft.connection_id)
      await service.upsert({ connection: draft, secret: key })
      isReached = await dieBefore(fatalCall, (mortal) => disconnect(mortal, draft))
      // Stays without a key when the first save had none. Recovery must then tell the new save by
      // its revision; with a key, it can tell by the credential reference.
      await service.upsert({ connection: { ...draft, name: 'Again' }, secret: key && 'good-2' })
    }
    await (await restart()).recoverPendingOperations()
    for (const id of ids) {
      expect(await room.connected(id), id).toMatchObject({ connection: { name: 'Again' }, key: key ? 'good-2' : null })
    }
  },
)

test('repeating a failed edit brings back nothing over later ones', async () => {
  const { service, provider } = room
  const edit = (name: string, operationId?: string) =>
    service.upsert({ connection: draftFor(provider.baseUrl, { name }), operationId })
  await edit('First')
  const { answer } = provider
  provider.answer = (response) => void response.destroy()
  await expect(edit('Lost', 'op-1')).rejects.toHaveProperty('code', 'MODEL_PROVIDER_UNREACHABLE')
  provider.answer = answer
  await edit('Later')
  // Has the id of the failed edit, but must meet the conflict instead of writing 'Lost' over
  // 'Later'.
  await expect(edit('Lost', 'op-1')).rejects.toHaveProperty('code', 'MODEL_CONNECTION_REVISION_CONFLICT')
  expect((await room.connected()).connection).toMatchObject({ name: 'Later' })
})

test('what still runs is not taken up, also by another service', async () => {
  const { provider, service, options } = room
  const asked = provider.intercept()
  const save = service.upsert({ connection: draftFor(provider.baseUrl), secret: 'good-1' })
  // Only once the provider was asked is the save certainly under way; before that, an empty
  // recovery would prove little.
  const response = await asked
  // Built without restart, so it shares the module's map of running operations with the first
  // service.
  const other = createDesktopModelConnectionService(options)
  expect(await other.recoverPendingOperations()).toEqual({ recovered: [], failed: [] })
  provider.answer(response)
  expect(await save).toMatchObject({ credential: { status: 'active' } })
})

/**
 * Has the application end just before a call to one of its stores, its vault or the provider: nothing goes on from
 * there. False when the work was done before it came to that.
 */
function dieBefore(
  fatalCall: number,
  act: (service: DesktopModelConnectionService) => Promise<unknown>,
): Promise<boolean> {
  const dead = Promise.withResolvers<true>()
  let calls = 0

  // One counter serves all wrapped dependencies, so calls count in the order in which they happen.
  // It keeps rising, so every call after the fatal one hangs too.
  const mortal = <Call extends (...args: never[]) => unknown>(call: Call): Call =>
    ((...args: Parameters<Call>) => {
      calls += 1
      if (calls < fatalCall) return call(...args)
      dead.resolve(true)
      // A promise that never settles runs no catch or finally in the change, just as if the
      // process were gone; a rejection would set off its cleanup.
      return new Promise(() => {})
    }) as Call

  // Takes own enumerable members and calls them without their `this`, so the stores have to be
  // plain objects whose functions don't need it.
  const withMortalCalls = <Store extends object>(store: Store) =>
    Object.fromEntries(
      Object.entries(store).map(([name, member]) => [name, typeof member === 'function' ? mortal(member) : member]),
    ) as Store

  const { credentialStore, operationStore, connectionStore } = room
  const service = createDesktopModelConnectionService({
    ...room.options,
    credentialStore: withMortalCalls(credentialStore),
    operationStore: withMortalCalls(operationStore),
    connectionStore: withMortalCalls(connectionStore),
    fetchImpl: mortal(fetch),
    // What the device is told at the end belongs to no step.
    keepConnections: undefined,
  })
  // A change that was refused is also done: both ways give false and end the caller's loop.
  const done = act(service).then(
    () => false,
    () => false,
  )
  return Promise.race([done, dead.promise])
}
