/*
 * Tests the maintenance client and the composables built on it against the sample device. The
 * table spoils single answers and expects the same refusal for each; the second test covers the
 * client's own state. The last goes through a whole clean-up in the order it requires: the draft,
 * the edit, then the copy, with one answer lost on the way.
 */
import { id } from '@quillstead/project-codec/records.fixture'
import { effectScope } from 'vue'
import { expect, test } from 'vitest'
import { REPLICA, SampleMaintenanceDevice } from './maintenance-device.fixture.ts'
import { useDraftDisks } from './use-draft-disks.ts'
import { useReplicaExit } from './use-replica-exit.ts'
import { useReplicaList } from './use-replica-list.ts'

type Client = SampleMaintenanceDevice['client']

// The third entry of a row is laid over the value of the device's answer; an empty one leaves it
// as it is, and the question itself doesn't fit. The 33 empty copies are one more than a page
// holds and are refused by their number, before any is read.
test.each<[string, (client: Client) => Promise<unknown>, object]>([
  ['copies in another order', (client) => client.list(id(12).value), {}],
  ['too many copies', (client) => client.list(undefined), { replicas: Array.from({ length: 33 }, () => ({})) }],
  ['a next page that there can’t be', (client) => client.drafts(REPLICA, undefined), { nextAfter: id(61) }],
  ['a copy that holds too much', (client) => client.status(REPLICA), { storedBytes: 2n ** 37n }],
  ['a missing disk that takes room', (client) => client.draftStatus(REPLICA, id(61).value), { physical: 1 }],
  ['a kept disk without any', (client) => client.draftStatus(REPLICA, id(61).value), { reservedBytes: 0n }],
  ['an end with something left', (client) => client.discardStatus(REPLICA), { complete: true }],
  ['a removal that is done and isn’t', (client) => client.discardReplica(REPLICA, 1n), { more: true }],
  ['an older copy', (client) => client.discardReplica(REPLICA, 3n), {}],
])('an answer with %s is refused', async (_name, ask, change) => {
  const device = new SampleMaintenanceDevice()
  device.tamper = (answer) => ({ ...answer, value: { ...answer.value, ...change } }) as typeof answer
  await expect(ask(device.client)).rejects.toThrow('INVALID_LOCAL_REPLICA_MAINTENANCE')
})

test('the device is asked one question at a time, until the client is closed', async () => {
  const { client, asked } = new SampleMaintenanceDevice()
  const first = client.status(REPLICA)
  // The refused call must not free the client for others or disturb the first, which is still
  // awaited below.
  await expect(client.status(REPLICA)).rejects.toThrow('LOCAL_REPLICA_MAINTENANCE_BUSY')
  await first
  client.close()
  await expect(client.status(REPLICA)).rejects.toThrow('LOCAL_REPLICA_MAINTENANCE_CLOSED')
  // The calls refused as busy or closed never reached the device.
  expect(asked).toEqual(['status'])
})

test('a copy goes once its drafts and edits are gone', async () => {
  const device = new SampleMaintenanceDevice()
  const scope = effectScope()
  const { list, disks, exit } = scope.run(() => {
    const list = useReplicaList(async () => device.client)
    const disks = useDraftDisks(device.client, REPLICA, () => false)
    return { list, disks, exit: useReplicaExit(device.client, REPLICA, () => false, list.replace) }
  })!
  await list.refresh()
  await exit.showExitStatus()
  // The draft and the edit are both still there.
  expect(exit.canDiscard.value).toBe(false)

  await disks.refresh()
  await disks.showDisk(id(61).value)
  disks.askToDiscard()
  // Not confirmed yet, so nothing may be sent.
  await disks.discard()
  expect(device.asked).not.toContain('discardDraft')
  disks.isConfirmed.value = true
  await disks.discard()
  expect(disks.page.value?.drafts[0]?.disposition).toBe('discarded')

  await exit.listEdits()
  exit.choose(exit.edits.value![0])
  exit.isEditConfirmed.value = true
  // Thrown after the device has discarded the edit, so only the answer is lost and the outcome is
  // unknown here.
  device.tamper = () => {
    throw new Error('lost')
  }
  await exit.discardEdit()
  expect([exit.error.value, exit.isEditUnknown.value]).toEqual(['lost', true])
  device.tamper = (answer) => answer
  // Asking for the edit's status settles it: the device reports the final phase, and nothing has
  // to be discarded twice.
  await exit.showEdit()
  expect([exit.edits.value, exit.isEditCleaned.value, exit.isEditUnknown.value]).toEqual([[], true, false])

  await exit.showExitStatus()
  exit.isReplicaConfirmed.value = true
  await exit.discardReplica()
  expect(exit.status.value?.complete).toBe(true)
  // Nobody refreshed the list; the exit hands the new state over through `list.replace`.
  expect(list.page.value?.replicas[0]?.lifecycle).toBe('discarded')
  scope.stop()
  // Stopping the scope has closed the client.
  await expect(device.client.list(undefined)).rejects.toThrow('CLOSED')
})
