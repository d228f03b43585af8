/*
 * Checks what becomes of editing folders when work on them is cut short, either by a killed
 * process or by a discard that arrives while a folder is written or read. The first test puts rows
 * and folders by hand into the state a kill leaves, then tidies. The second sends commands through
 * the `workspaceEdit` action, with a tree writer and reader that wait for a promise the test
 * resolves. Both take their store, replica and edits from `openEdits`.
 */
import { existsSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import { LocalReplicaPhase } from '@quillstead/agent-protocol/local_hosted_client'
import { LocalReplicaCollectionPhase as Collection } from '@quillstead/agent-protocol/local_hosted_replica_storage'
import {
  LocalWorkspaceEditCommandSchema,
  LocalWorkspaceEditPhase as Phase,
} from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import { temporarySibling } from '@quillstead/desktop-host-storage/durable-files'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { digest, id, SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test } from 'vitest'
import { openTestProjects } from '../projects.fixture.ts'
import { createReplicas } from './replicas.ts'
import { createTreesOnDisk, type TreesOnDisk } from '../tree-on-disk.ts'
import type { LocalProject } from './local-project.ts'
import { createWorkspaceEdits } from './workspace-edits.ts'

const [PRINCIPAL, CONSENT] = [id(6).value, id(7).value]

test('after a kill nothing seems to go on, and what was to be removed is removed', async () => {
  const { root, store, replicas, replica, edits } = openEdits(createTreesOnDisk('unused'))
  const version = { workspaceId: SAMPLE_SCOPE.workspaceId, headRevision: 1n, treeDigest: digest(1) }
  const baseline = toBinary(WorkspaceSnapshotSchema, create(WorkspaceSnapshotSchema, version))
  // Phase 1 is still preparing, 2 is ready and 4 is being discarded. The index doubles as
  // `created_at`, so the third edit is the newest.
  const folders = [1, 2, 4].map((phase, index) => {
    const editId = id(10 + index).value
    store.run('INSERT INTO workspace_edit VALUES (?, ?, ?, ?, ?)', editId, replica.id, phase, baseline, index)
    const folder = path.join(root, 'open', 'edits', editId)
    mkdirSync(folder, { recursive: true })
    return folder
  })
  // A capture cut short in the ready edit: `tidy` has to interrupt the candidate but leave its
  // edit at phase 2.
  store.run('INSERT INTO edit_candidate VALUES (?, ?, 1, NULL, 0, 0, 0)', id(20).value, id(11).value)
  // No row knows this folder. `tidy` finds it by its temporary name alone.
  const unfinished = temporarySibling(folders[0]!)
  mkdirSync(unfinished)
  store.run('UPDATE replica SET collection = ?', Collection.RUNNING)

  replicas.tidy()
  await edits.tidy()
  expect(replicas.find(replica.id, PRINCIPAL).collection).toBe(Collection.INTERRUPTED)
  // Discarded edits sort last whatever their age, then the newest come first: created at 1, 0 and
  // finally 2.
  expect(edits.list(replica)).toMatchObject([{ phase: 2, candidates: [{ phase: 3 }] }, { phase: 3 }, { phase: 5 }])
  expect([...folders, unfinished].map((folder) => existsSync(folder))).toEqual([true, true, false, false])
})

test.each(['open', 'capture'] as const)(
  'a folder that is discarded during “%s” goes as soon as that ends',
  async (during) => {
    // The fakes look this up when they are called, so replacing it holds back later calls without
    // touching those that have already passed.
    let going = Promise.withResolvers<void>()
    const folders: string[] = []
    const test = openEdits({
      async write(folder) {
        await going.promise
        mkdirSync(folder, { recursive: true })
        folders.push(folder)
      },
      async read() {
        await going.promise
        return { tree: NO_FILES, leftOut: [] }
      },
      async update() {},
    })
    const { replicas, replica } = test
    // `open` is refused unless the baseline matches the head in revision and tree digest, so the
    // replica needs a real version first.
    const tree = await replicas.storeOf(replica.id).contents.add(NO_FILES)
    replicas.setVersion(replica.id, 1, tree)
    const baseline = { workspaceId: SAMPLE_SCOPE.workspaceId, headRevision: 1n, treeDigest: { value: tree } }
    const editId = id(10)
    const opening = test.ask({ case: 'open', value: { editId, baseline } })
    let work = opening
    if (during === 'capture') {
      going.resolve()
      // The edit must be ready before a capture is accepted, and the write must have passed the
      // old promise before a new one takes its place.
      await opening
      going = Promise.withResolvers()
      work = test.ask({ case: 'capture', value: { editId, candidateId: id(11) } })
    }
    const discarding = test.ask({ case: 'discard', value: { editId } })
    // No await is needed: the command runs synchronously until the phase is set and the candidates
    // are deleted. Only the removal of the folder waits.
    expect(test.edits.find(replica, editId.value)).toMatchObject({ phase: Phase.DISCARDING, candidates: [] })
    // Must come before the await below, since the removal waits for the work and the work waits
    // for this promise.
    going.resolve()
    await Promise.all([work, discarding])
    expect(test.edits.find(replica, editId.value).phase).toBe(Phase.DISCARDED)
    // In the “open” case the folder is created only after the discard was asked for, so a removal
    // that didn't wait would leave it behind.
    expect(folders.map((folder) => existsSync(folder))).toEqual([false])
  },
)

const NO_FILES = codec.joinWorkspaceTree([])

/** Of a member with one copy of a project. */
function openEdits(trees: TreesOnDisk) {
  const { root, store } = openTestProjects()
  const replicas = createReplicas(store, path.join(root, 'projects'), id(8).value)
  const edits = createWorkspaceEdits({
    store,
    folder: path.join(root, 'open'),
    replicas,
    trees,
    phaseOf: () => LocalReplicaPhase.CURRENT,
    // Thrown again so that a failure in the background rejects `ask` instead of passing unnoticed.
    onFailed(error) {
      throw error
    },
  })
  const none = new Uint8Array()
  const projectId = SAMPLE_SCOPE.projectId.value
  store.run(
    'INSERT INTO executor_consent VALUES (?, ?, ?, ?, ?, 0, 0, NULL)',
    CONSENT,
    PRINCIPAL,
    projectId,
    none,
    none,
  )
  replicas.keep({ consentId: CONSENT, projectId, principalId: PRINCIPAL, placement: 1, homeBinding: sampleBinding() })
  const replica = replicas.byConsent(CONSENT, PRINCIPAL)
  type Operation = MessageInitShape<typeof LocalWorkspaceEditCommandSchema>['operation']
  const page = { principalId: PRINCIPAL, project: () => ({ projectId, principalId: PRINCIPAL }) as LocalProject }
  const ask = async (operation: Operation) =>
    edits.actions.workspaceEdit!(
      create(LocalWorkspaceEditCommandSchema, { projectHandle: '1', consentId: id(7), operation }),
      page,
    )
  return { root, store, replicas, replica, edits, ask }
}
