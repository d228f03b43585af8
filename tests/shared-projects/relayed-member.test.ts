/*
 * Takes two devices through a shared project over a running relay service, from the first
 * preparation to the removal of the member. The owner's device shares a workspace and invites the
 * member, whose device then gets a copy and lends a folder back. Most effects reach the other side
 * by themselves after a while, so the test repeats its checks until they hold before it goes on.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { DeviceResourceKind } from '@quillstead/agent-protocol/hosted_device_resource'
import { expect, test, vi } from 'vitest'
import type { SharedProjectRow } from '../../platform/agent-device/src/ledger/tables/shared-projects.ts'
import { openDevice } from '../../platform/agent-device/src/projects/device.fixture.ts'
import { startRelayService } from '../../platform/agent-device/src/projects/relay/relay.fixture.ts'
import { openShell, projectOf } from './member-device.ts'

const HOUR = 3_600_000

test('by the real relay a member keeps a copy and lends a folder, until the owner removes them', async () => {
  const service = await startRelayService()
  const [ada, ben] = [await service.person('ada@example.org'), await service.person('ben@example.org')]
  const home = openDevice(ada)
  // A function, because other.folder is known only after openDevice has returned.
  const other = openDevice(ben, () => path.join(other.folder, 'photos'))
  for (const device of [home, other]) await device.connect()
  writeFileSync(path.join(home.folder, 'novel.md'), 'Once upon a time')
  mkdirSync(path.join(other.folder, 'photos'))
  writeFileSync(path.join(other.folder, 'photos', 'yard.txt'), 'A yard')

  // One id joins the three steps into a single operation.
  const operation = randomUUID()
  await home.share(operation, { case: 'prepare', value: { name: 'Novel' } })
  const { status: reviewed } = await home.share(operation, { case: 'review', value: {} })
  // Confirms exactly what was reviewed, by handing back the digest that the review gave.
  await home.share(operation, { case: 'confirm', value: { reviewDigest: reviewed?.reviewDigest } })
  await home.runtime.hostedConfigure({ enabled: true, expectedPreferenceRevision: 0n })
  // The id addresses the project at the service, while the binding is what both devices open it
  // by.
  const { id, binding } = home.conversations.store.first<SharedProjectRow>('SELECT * FROM shared_project')!
  await service.invite(ada, ben, id)

  const { port: member } = await openShell(other.runtime).openSession().acquire(projectOf(binding!))
  const { port: owner } = await openShell(home.runtime).openSession().acquire(projectOf(binding!))
  await member.localExecutorConsent.confirm(await member.localExecutorConsent.prepare(1, true, HOUR))
  // The copy is brought in the background after the consent, so its arrival at version 1 is
  // awaited and not assumed.
  await vi.waitFor(() => {
    expect(member.localReplicas()).toMatchObject([{ phase: 'current', availableRevision: 1n }])
  })

  const { localDeviceResources: lent } = member
  await lent.confirm(await lent.prepare(DeviceResourceKind.DIRECTORY, HOUR))
  // Retries until the owner sees the lent folder under the member's device and person, and then
  // passes on that source.
  const source = await vi.waitFor(async () => {
    const { sources } = await owner.resources.sources()
    expect(sources).toMatchObject([{ deviceId: { value: ben.deviceId }, ownerPrincipalId: { value: ben.id } }])
    return sources[0]!
  })
  const [photos] = (await owner.resources.catalog(source)).resources
  expect(Buffer.from(await owner.resources.read(photos!, 'yard.txt')).toString()).toBe('A yard')

  const removal = { role: 'viewer', can_read: false, can_edit_files: false, can_start_run: false, revoke: true }
  // Names the revision of the membership that it means to change.
  await service.ask(ada, 'PATCH', `/hosted-projects/${id}/members/${ben.id}`, { ...removal, expected_revision: 1 })
  await vi.waitFor(async () => expect((await owner.resources.sources()).sources).toEqual([]))
  // photos was obtained while access still held. Keeping it must not be enough to read on.
  await expect(owner.resources.read(photos!, 'yard.txt')).rejects.toMatchObject({ name: 'DeviceResourceError' })
  // The test ends only after the member's side has stopped too.
  await member.stopped
})
