import { existsSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { create, toBinary } from '@bufbuild/protobuf'
import { WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import { LocalReplicaPhase } from '@quillstead/agent-protocol/local_hosted_client'
import { LocalReplicaCollectionPhase as Collection } from '@quillstead/agent-protocol/local_hosted_replica_storage'
import { temporarySibling } from '@quillstead/desktop-host-storage/durable-files'
import { digest, id, SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test } from 'vitest'
import { openTestProjects } from '../projects.fixture.ts'
import { createReplicas } from './replicas.ts'
import { createTreesOnDisk } from '../tree-on-disk.ts'
import { createWorkspaceEdits } from './workspace-edits.ts'

const [PRINCIPAL, CONSENT] = [id(6).value, id(7).value]

test('after a kill nothing seems to go on, and what was to be removed is removed', async () => {
  const { root, store } = openTestProjects()
  const replicas = createReplicas(store, path.join(root, 'projects'), id(8).value)
  const edits = createWorkspaceEdits({
    store,
    folder: path.join(root, 'open'),
    replicas,
    trees: createTreesOnDisk('unused'),
    phaseOf: () => LocalReplicaPhase.CURRENT,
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
  const version = { workspaceId: SAMPLE_SCOPE.workspaceId, headRevision: 1n, treeDigest: digest(1) }
  const baseline = toBinary(WorkspaceSnapshotSchema, create(WorkspaceSnapshotSchema, version))
  const folders = [1, 2, 4].map((phase, index) => {
    const editId = id(10 + index).value
    store.run('INSERT INTO workspace_edit VALUES (?, ?, ?, ?, ?)', editId, replica.id, phase, baseline, index)
    const folder = path.join(root, 'open', 'edits', editId)
    mkdirSync(folder, { recursive: true })
    return folder
  })
  store.run('INSERT INTO edit_candidate VALUES (?, ?, 1, NULL, 0, 0, 0)', id(20).value, id(11).value)
  const unfinished = temporarySibling(folders[0]!)
  mkdirSync(unfinished)
  store.run('UPDATE replica SET collection = ?', Collection.RUNNING)

  replicas.tidy()
  await edits.tidy()
  expect(replicas.find(replica.id, PRINCIPAL).collection).toBe(Collection.INTERRUPTED)
  expect(edits.list(replica)).toMatchObject([{ phase: 2, candidates: [{ phase: 3 }] }, { phase: 3 }, { phase: 5 }])
  expect([...folders, unfinished].map((folder) => existsSync(folder))).toEqual([true, true, false, false])
})
