/*
 * Plays whole member stories against a test home: a local copy that is edited in a folder and
 * published, a folder that is lent and taken back, and lenders that answer wrongly or not at all.
 * The first two go through the member's shell and device from `openMemberDevice`, with lanes
 * handed straight to the home or to the lenders; the third talks to the lenders alone. Much of the
 * work happens in the background, so the tests poll with `vi.waitFor` wherever a change has to
 * travel first. Within a test the steps build on one another and cannot be reordered.
 */
import 'fake-indexeddb/auto'
import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { create, fromBinary, toBinary } from '@bufbuild/protobuf'
import { ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { DeviceResourceKind as Kind } from '@quillstead/agent-protocol/hosted_device_resource'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import { LocalReplicaMaintenanceResponseSchema } from '@quillstead/agent-protocol/local_replica_maintenance'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { sampleBinding } from '@quillstead/project-codec/records.fixture'
import { IDBFactory } from 'fake-indexeddb'
import { expect, test, vi } from 'vitest'
import { LENDING } from '../../platform/agent-device/wire/relay-messages.ts'
import { HomeRefusal } from '../../platform/agent-device/src/projects/contract.ts'
import { MEMBER, openTestHome, OWNER } from '../../platform/agent-device/src/projects/home/home.fixture.ts'
import { createLenders } from '../../platform/agent-device/src/projects/lending/lenders.ts'
import { OriginalFilePublisher } from '../../renderer/features/shared-projects/drafts/original-file-publisher.ts'
import { ReplicaMaintenanceClient } from '../../renderer/features/shared-projects/maintenance/replica-maintenance-client.ts'
import { connectMember, roadTo } from './member-connection.ts'
import { openMemberDevice, projectOf } from './member-device.ts'

const HOUR = 3_600_000

test('a member edits a copy with another program, publishes what came of it, and removes the copy', async () => {
  const shared = openTestHome()
  await shared.addFiles({ 'novel.md': 'Once', 'plan.md': 'Later' })
  shared.begin()
  // Nothing is lent in this test, so the purpose is narrowed to the three that a home opens.
  const device = openMemberDevice({ openLane: (purpose) => shared.home.open(purpose as 1 | 2 | 3, MEMBER) })
  const { port: connection } = await device.openSession().acquire(projectOf(shared.binding))
  const { localExecutorConsent: consents, localWorkspaceEdits: edits, localReplicaStorage: storage, files } = connection
  expect(connection.localReplicas()).toEqual([])

  const review = await consents.prepare(1, true, 24 * HOUR)
  expect(review.policy).toMatchObject({ allowReplicaMaterialization: true, allowRequesterDevice: false })
  const consentId = (await consents.confirm(review)).review.consentId!.value
  // Polls until the connection reports exactly one replica at this revision. The array match also
  // fails on a second replica, so a leftover copy would be noticed.
  const current = (revision: bigint) =>
    vi.waitFor(() => {
      const expected = { consentId, placement: 1, availableRevision: revision, phase: 'current' }
      expect(connection.localReplicas()).toMatchObject([expected])
    })
  await current(1n)

  const baseline = await files.head()
  const editId = randomUUID()
  await edits.open(consentId, baseline, editId)
  // Looks at the first listed edit only, which is enough while one folder is open at a time. The
  // result is undefined as long as the list is empty.
  const phase = async () => (await edits.list(consentId))[0]?.phase
  await vi.waitFor(async () => expect(await phase()).toBe(2))
  // Revealing puts the folder's path into `device.shown`, which is how the test learns where the
  // copy lies on disk.
  await edits.reveal(consentId, editId)
  const [folder] = device.shown as [string]
  expect(readFileSync(path.join(folder, 'novel.md'), 'utf8')).toBe('Once')
  writeFileSync(path.join(folder, 'novel.md'), 'Once upon a time')
  mkdirSync(path.join(folder, 'notes'))
  writeFileSync(path.join(folder, 'notes', 'empty.md'), '')

  await edits.capture(consentId, editId, randomUUID())
  const session = await vi.waitFor(async () => {
    const [edit] = await edits.list(consentId)
    // The bytes are 16 for the changed novel.md, 5 for the untouched plan.md and 0 for empty.md,
    // together 21. The four entries are these three files and the folder notes, so directories and
    // empty files count too.
    expect(edit?.candidates).toMatchObject([{ phase: 2, contentBytes: 21n, entryCount: 4n }])
    return edit!
  })
  const selection = { consentId, session, candidate: session.candidates[0]! }
  const { draft, release } = await edits.draft(selection, files, new AbortController().signal)
  // A new factory is an empty database, so the publisher finds no records of other tests.
  const publisher = await OriginalFilePublisher.open(connection, MEMBER, 'https://cloud.example', new IDBFactory())
  // The edit started from revision 1, so publishing it moves the head to 2, and the local replica
  // has to follow before the test goes on.
  expect((await publisher.publish(draft)).receipt.current?.headRevision).toBe(2n)
  release()
  await current(2n)

  // What was captured needs the contents of both versions until the folder is discarded.
  expect((await storage.collect(consentId)).collectionPhase).toBe(2)
  // Discarding drops the candidates and deletes the folder itself, so the read below must fail
  // with ENOENT.
  expect(await edits.discard(consentId, editId)).toMatchObject({ phase: 5, candidates: [] })
  expect(() => readFileSync(path.join(folder, 'novel.md'))).toThrow('ENOENT')
  // The size is taken after the discard and before the second collection, so the difference is
  // what collecting freed and not what discarding did.
  const before = await storage.status(consentId)
  const after = await storage.collect(consentId)
  expect(after.storedBytes).toBeLessThan(before.storedBytes)

  const maintenance = new ReplicaMaintenanceClient(
    async (request) =>
      create(LocalReplicaMaintenanceResponseSchema, await device.runtimeClient.replicaMaintenance(request)),
    hostedProjectCodec,
  )
  const { replicas } = await maintenance.list(undefined)
  expect(replicas).toMatchObject([{ lifecycle: 'active', availableRevision: 2n }])
  const { replicaId, generation } = replicas[0]!
  const another = randomUUID()
  await edits.open(consentId, await files.head(), another)
  // The replica is given an open edit again, which sets up the refusal below.
  await vi.waitFor(async () => expect(await phase()).toBe(2))
  expect(await maintenance.externalEdits(replicaId)).toHaveLength(1)
  // An open edit holds on to the replica, so removing it is refused until that edit is discarded
  // by way of the maintenance client.
  await expect(maintenance.discardReplica(replicaId, generation)).rejects.toMatchObject({
    code: 'RUNTIME_PRECONDITION_FAILED',
  })
  expect(await maintenance.discardExternalEdit(replicaId, another)).toMatchObject({ phase: 5 })
  expect((await maintenance.drafts(replicaId, undefined)).drafts).toEqual([])
  expect(await maintenance.discardStatus(replicaId)).toMatchObject({ externalEdits: 0, complete: false })
  // 9 is not the generation that the list gave. A caller with a wrong generation gets a conflict
  // and removes nothing, as the successful call on the next line shows.
  await expect(maintenance.discardReplica(replicaId, 9n)).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })
  expect(await maintenance.discardReplica(replicaId, generation)).toMatchObject({ status: { complete: true } })
  expect((await maintenance.list(undefined)).replicas).toEqual([])
  // The connection hears of the removal later than the maintenance client, hence the wait.
  await vi.waitFor(() => expect(connection.localReplicas()).toEqual([]))
  // Errors in the device's background work do not reject the calls above; they gather here, so
  // this check is what makes them fail the test.
  expect(device.failures).toEqual([])
})

test('a folder that is lent can be read by the project, and nothing beside it, until it is taken back', async () => {
  const lenders = createLenders()
  // The same `lenders` object serves both ends: the home asks it for resources, and the member's
  // lending lanes are opened on it below.
  const shared = openTestHome({ resources: lenders.resources })
  await shared.addFiles({ 'novel.md': 'Once' })
  shared.begin()
  let picked: string | undefined
  const device = openMemberDevice({
    pick: () => picked,
    // Lending lanes go to the lenders and the remaining purposes to the home, both as MEMBER.
    openLane: (purpose) =>
      purpose === LENDING ? lenders.open(lentTo(shared.binding), MEMBER) : shared.home.open(purpose, MEMBER),
  })
  const folder = path.join(device.root, 'photos')
  mkdirSync(path.join(folder, 'summer'), { recursive: true })
  writeFileSync(path.join(device.root, 'secret'), 'Nobody reads this')
  writeFileSync(path.join(folder, 'b.txt'), 'Hello')
  // The link lies inside the lent folder but points to a file beside it, so following it would
  // leave the folder.
  symlinkSync(path.join(device.root, 'secret'), path.join(folder, 'a-link'))
  const { port: lender } = await device.openSession().acquire(projectOf(shared.binding))
  const { localDeviceResources: lent } = lender

  // Three refusals: a desktop, a directory with the third argument set, and a directory while
  // `picked` is still undefined, as when nobody chooses anything.
  await expect(lent.prepare(Kind.DESKTOP, HOUR)).rejects.toThrow()
  await expect(lent.prepare(Kind.DIRECTORY, HOUR, true)).rejects.toThrow()
  await expect(lent.prepare(Kind.DIRECTORY, HOUR)).rejects.toThrow()
  // The device's own folder lies in there.
  picked = device.root
  await expect(lent.prepare(Kind.DIRECTORY, HOUR)).rejects.toThrow()
  picked = folder
  const review = await lent.prepare(Kind.DIRECTORY, HOUR)
  expect(review.review.resourceDisplayName).toBe('photos')
  const { resources } = await connectMember(roadTo(shared.home, OWNER), shared.binding)
  // Preparing a review lends nothing yet; the project sees a source only after `confirm`.
  expect((await resources.sources()).sources).toEqual([])
  const { grantId } = await lent.confirm(review)

  const source = await vi.waitFor(async () => {
    const { sources } = await resources.sources()
    expect(sources).toMatchObject([{ ownerPrincipalId: { value: MEMBER } }])
    return sources[0]!
  })
  const [resource] = (await resources.catalog(source)).resources
  const { entries } = await resources.list(resource!)
  // The link is listed under its own name with kind 0, unlike the file and the folder, and its
  // target is not shown. The 5 bytes are the text Hello.
  expect(entries).toMatchObject([
    { name: 'a-link', kind: 0 },
    { name: 'b.txt', kind: 1, byteLength: 5n },
    { name: 'summer', kind: 2 },
  ])
  // Reads three bytes from offset 1, so Hello gives ell.
  expect(Buffer.from(await resources.read(resource!, 'b.txt', 1n, 3)).toString()).toBe('ell')
  // Covers the link, two relative ways to the file beside the folder, an absolute path and a name
  // that does not exist. They fail with the same error name, so a reader cannot tell by it whether
  // a file outside exists.
  for (const elsewhere of ['a-link', '../secret', 'summer/../../secret', '/etc/passwd', 'missing']) {
    await expect(resources.read(resource!, elsewhere)).rejects.toMatchObject({ name: 'DeviceResourceError' })
  }

  expect(await lent.revoke(grantId)).toMatchObject({ revokedAtMs: expect.any(Number) })
  // Reading is refused as soon as the revocation has returned, while the list of sources may take
  // a moment to empty.
  await expect(resources.read(resource!, 'b.txt')).rejects.toMatchObject({ name: 'DeviceResourceError' })
  await vi.waitFor(async () => expect((await resources.sources()).sources).toEqual([]))
  // A grant that was taken back stays in the member's history, now at revision 2.
  expect((await lent.history()).entries).toMatchObject([{ grantId, revision: 2n }])
})

test('a lender who answers something else reaches nobody’s connection', async () => {
  const lenders = createLenders(50)
  const project = lentTo(sampleBinding())
  const visitor = { projectId: project.id, principalId: OWNER, mayEditFiles: () => true }
  const resources = lenders.resources(visitor)
  const lane = lenders.open(project, MEMBER)
  // Takes the first record off the lane, so that the three bytes sent below stand as this lender's
  // answer to it.
  await lane.receive()
  const sources = () => resources.answer({ case: 'sources', value: { afterPeerSessionId: '' } } as never)
  // An open lane alone makes no source: until the lender has answered properly, the visitor gets
  // an empty list and no error.
  expect(await sources()).toMatchObject({ value: { sources: [] } })
  lane.send(new Uint8Array([1, 2, 3]))
  // The lane is given up some time after the bad record, so sending is tried again until it
  // throws. Each try that comes too early sends another empty record.
  await vi.waitFor(() => expect(() => lane.send(new Uint8Array())).toThrow(HomeRefusal))
  const silent = lenders.open(project, MEMBER)
  await silent.receive()
  // This lender never answers, and its next receive rejects instead of waiting for ever.
  await expect(silent.receive()).rejects.toThrow()
})

/** As the home knows the project. */
function lentTo(binding: Uint8Array) {
  // The `!` marks rely on a binding that carries a scope with a project id; without them this
  // throws.
  const scope = fromBinary(WorkspaceHomeBindingSchema, binding).scope!
  return { id: scope.projectId!.value, scope: toBinary(ProjectWorkspaceScopeSchema, scope) }
}
