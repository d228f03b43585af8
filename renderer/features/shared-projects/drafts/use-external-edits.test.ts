/*
 * Checks `useExternalEdits` against a device made of mocks, which lists the same two folders
 * whatever is done to them. `open` sets up one replica and a draft based on revision 8, and the
 * tests then count which calls reach the device.
 */
import { create } from '@bufbuild/protobuf'
import { WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import { LocalWorkspaceEditSchema } from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, reactive } from 'vue'
import type { LocalReplica } from '../hosted/ports.ts'
import { type ExternalEditPort, useExternalEdits } from './use-external-edits.ts'

const editOf = (phase: number) => create(LocalWorkspaceEditSchema, { editId: { value: `edit-${phase}` }, phase })

async function open(availableRevision: bigint) {
  const replica: LocalReplica = { consentId: 'consent', placement: 1, availableRevision, phase: 'current' }
  const localWorkspaceEdits = {
    list: vi.fn<ExternalEditPort['localWorkspaceEdits']['list']>(async () => [editOf(2), editOf(4)]),
    open: vi.fn(async () => editOf(1)),
    capture: vi.fn(async () => editOf(2)),
    discard: vi.fn(async () => editOf(5)),
    reveal: vi.fn(async () => {}),
  }
  const inputs = reactive({
    connection: { localReplicas: () => [replica], localWorkspaceEdits },
    baseline: create(WorkspaceSnapshotSchema, { headRevision: 8n }),
    blocked: false,
  })
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  // The composable registers a dispose hook and a watcher, so it runs in a scope that is stopped
  // when the test ends.
  const edits = scope.run(() => useExternalEdits(inputs))!
  // Until the first look has come back there are no sessions to work with.
  await vi.waitFor(() => expect(edits.sessions.value).toHaveLength(2))
  return { edits, inputs, device: localWorkspaceEdits }
}

test('a folder is made only of the version that the draft is based on', async () => {
  expect((await open(7n)).edits.canCreate.value).toBe(false)
  const { edits, device } = await open(8n)
  expect(edits.canCreate.value).toBe(true)
  // The failed call is counted once and not repeated, and the message says that its outcome is
  // unknown.
  device.open.mockRejectedValueOnce(new Error('lost'))
  await edits.create()
  expect(device.open).toHaveBeenCalledOnce()
  expect(edits.message.value).toBe('sharedProject.externalOperationUnknown')
})

test('each capture and removal needs a word of its own, and nothing goes while a draft is open', async () => {
  const { edits, inputs, device } = await open(8n)
  await edits.capture('edit-2')
  expect(device.capture).not.toHaveBeenCalled()
  edits.saved.value.add('edit-2')
  await edits.capture('edit-2')
  // The mark in `saved` was used up by the call before, so this one doesn't reach the device.
  await edits.capture('edit-2')
  expect(device.capture).toHaveBeenCalledOnce()

  const [ready, leaving] = [editOf(2), editOf(4)]
  // `edit-2` has no mark in `closed`, and its phase doesn't let it go without one.
  await edits.discard(ready)
  inputs.blocked = true
  // `edit-4` may go by its phase alone, yet `blocked` holds it back until it is lifted.
  await edits.discard(leaving)
  expect(device.discard).not.toHaveBeenCalled()
  inputs.blocked = false
  await edits.discard(leaving)
  expect(device.discard).toHaveBeenCalledExactlyOnceWith('consent', 'edit-4')
})
