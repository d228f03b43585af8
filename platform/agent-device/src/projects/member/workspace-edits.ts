import { existsSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fromBinary, toBinary } from '@bufbuild/protobuf'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { type WorkspaceSnapshot, WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import { LocalReplicaPhase } from '@quillstead/agent-protocol/local_hosted_client'
import {
  LocalWorkspaceCandidatePhase as Captured,
  type LocalWorkspaceEditResultSchema,
  type LocalWorkspaceEditSchema,
  LocalWorkspaceEditPhase as Phase,
} from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import { isTemporaryName } from '@quillstead/desktop-host-storage/durable-files'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { hasUuidForm } from '@quillstead/types/uuid'
import { DeviceFailure } from '../../failure.ts'
import type { EditCandidateRow, ReplicaRow, WorkspaceEditRow } from '../../ledger/tables/shared-projects.ts'
import type { Store } from '../../storage/store.ts'
import type { TreesOnDisk } from '../tree-on-disk.ts'
import { createCandidateReads } from './candidate-reads.ts'
import type { Fields, LocalCapability, LocalPage } from './local-project.ts'
import type { Replicas } from './replicas.ts'

/** Folders in which the user changes a version of a copy with other programs. */
export interface WorkspaceEdits extends LocalCapability {
  /** Whatever state they are in, the newest first. */
  list(replica: ReplicaRow): LocalEdit[]
  /** Those whose folder may still be there. */
  open(replica: ReplicaRow): LocalEdit[]
  find(replica: ReplicaRow, editId: string): LocalEdit
  /** Settles when the folder is gone. */
  discard(replica: ReplicaRow, editId: string): Promise<LocalEdit>
  /** What a killed process was doing is marked as interrupted, but for the removal of folders, which goes on. */
  tidy(): Promise<void>
}

export type LocalEdit = Fields<typeof LocalWorkspaceEditSchema>

export interface WorkspaceEditDependencies {
  store: Store
  /** Where the folders lie, beside that of the device. */
  folder: string
  replicas: Replicas
  trees: TreesOnDisk
  phaseOf(replica: ReplicaRow): LocalReplicaPhase
  /** Gets what goes wrong once the page has its answer. */
  onFailed(error: unknown): void
}

const MAX_EDITS = 16
const MAX_CANDIDATES = 16
/** Then the page hears how far it is, and asks again later. */
const MAX_ANSWER_MS = 2000

export function createWorkspaceEdits(dependencies: WorkspaceEditDependencies): WorkspaceEdits {
  const { store, folder, replicas, trees, phaseOf, onFailed } = dependencies
  const reads = createCandidateReads()
  const removing = new Map<string, Promise<void>>()
  /** Who writes or reads a folder. */
  const using = new Map<string, Promise<void>>()

  const editFolder = path.join(folder, 'edits')
  const folderOf = (editId: string): string => path.join(editFolder, editId)

  function rowOf(replica: ReplicaRow, editId: string): WorkspaceEditRow {
    const one = 'SELECT * FROM workspace_edit WHERE id = ? AND replica = ?'
    const row = store.first<WorkspaceEditRow>(one, editId, replica.id)
    if (!row) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'There is no such folder for editing')
    return row
  }

  function candidatesOf(editId: string): EditCandidateRow[] {
    return store.all<EditCandidateRow>('SELECT * FROM edit_candidate WHERE edit = ? ORDER BY created_at', editId)
  }

  function recordOf({ binding }: ReplicaRow, { id, phase, baseline }: WorkspaceEditRow): LocalEdit {
    return {
      editId: { value: id },
      phase,
      canonicalReplicaBinding: binding,
      baseline: fromBinary(WorkspaceSnapshotSchema, baseline),
      candidates: phase >= (Phase.DISCARDING as number) ? [] : candidatesOf(id).map(candidateOf),
    }
  }

  function setPhase(editId: string, phase: Phase): void {
    store.run('UPDATE workspace_edit SET phase = ? WHERE id = ?', phase, editId)
  }

  /** The user may want the folder gone before it was written. */
  function settlePreparing(editId: string, phase: Phase): void {
    const update = `UPDATE workspace_edit SET phase = ? WHERE id = ? AND phase = ${Phase.PREPARING}`
    store.run(update, phase, editId)
  }

  /** With the contents of the copy. One at a time, which the phases see to. */
  function useFolder(replica: ReplicaRow, editId: string, work: () => Promise<void>): Promise<void> {
    const use = replicas.use(replica.id, work)
    const ended = use.catch(() => {}).finally(() => using.delete(editId))
    using.set(editId, ended)
    return use
  }

  const edits: WorkspaceEdits = {
    list(replica) {
      const newest = `SELECT * FROM workspace_edit WHERE replica = ?
        ORDER BY phase = ${Phase.DISCARDED}, created_at DESC LIMIT ?`
      return store.all<WorkspaceEditRow>(newest, replica.id, MAX_EDITS).map((row) => recordOf(replica, row))
    },
    open: (replica) => edits.list(replica).filter(({ phase }) => phase !== Phase.DISCARDED),
    find: (replica, editId) => recordOf(replica, rowOf(replica, editId)),

    async discard(replica, editId) {
      const { phase } = rowOf(replica, editId)
      if (phase !== (Phase.DISCARDED as number)) await remove(editId)
      return edits.find(replica, editId)
    },

    async tidy() {
      store.run(`UPDATE edit_candidate SET phase = ${Captured.INTERRUPTED} WHERE phase = ${Captured.PREPARING}`)
      store.run(`UPDATE workspace_edit SET phase = ${Phase.INTERRUPTED} WHERE phase = ${Phase.PREPARING}`)
      const left = `SELECT id FROM workspace_edit WHERE phase = ${Phase.DISCARDING}`
      await Promise.all(store.all<{ id: string }>(left).map(({ id }) => remove(id)))
      // Folders that were being written have another name until they are whole.
      const found = existsSync(editFolder) ? await readdir(editFolder) : []
      const unfinished = found.filter(isTemporaryName)
      await Promise.all(unfinished.map((name) => rm(folderOf(name), { recursive: true, force: true })))
    },

    actions: {
      async workspaceEdit({ projectHandle, consentId, operation }, page) {
        const { projectId, principalId } = page.project(projectHandle)
        const replica = replicas.byConsent(consentId?.value ?? '', principalId)
        if (replica.project !== projectId)
          throw new DeviceFailure('RUNTIME_NOT_FOUND', 'The copy is of another project')
        return { workspaceEditResult: { result: await answer(replica, operation, page) } }
      },
    },
  }

  async function answer(replica: ReplicaRow, { case: name, value }: Operation, page: LocalPage): Promise<Result> {
    switch (name) {
      case 'list':
        return { case: 'history', value: { sessions: edits.list(replica) } }
      case 'open':
        return { case: 'state', value: await begin(replica, idOf(value.editId), value.baseline) }
      case 'capture':
        return { case: 'state', value: await capture(replica, idOf(value.editId), idOf(value.candidateId)) }
      case 'discard': {
        const { id: editId } = rowOf(replica, idOf(value.editId))
        await soon(edits.discard(replica, editId))
        return { case: 'state', value: edits.find(replica, editId) }
      }
      case 'location': {
        const { id, phase } = rowOf(replica, value.value)
        if (phase !== (Phase.READY as number)) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'The folder is not there')
        return { case: 'location', value: { editId: value, directory: folderOf(id) } }
      }
      case 'openCandidate':
        return openCandidate(replica, value, page)
      case 'read': {
        const { readHandle, relativePath, offset } = value
        return { case: 'chunk', value: { readHandle, relativePath, offset, content: await reads.read(page, value) } }
      }
      case 'closeRead':
        reads.close(page, value)
        return { case: 'closedRead', value }
      default:
        throw new DeviceFailure('INVALID_REQUEST', 'The request asks for nothing')
    }
  }

  /** Whoever asks again with the same id gets the same folder. */
  async function begin(replica: ReplicaRow, editId: string, baseline?: WorkspaceSnapshot): Promise<LocalEdit> {
    if (!store.first('SELECT 1 FROM workspace_edit WHERE id = ?', editId)) {
      const tree = requireNewest(replica, baseline)
      if (edits.open(replica).length >= MAX_EDITS) {
        throw new DeviceFailure('QUOTA_EXCEEDED', 'There are too many folders for editing. Discard one of them first')
      }
      const snapshot = toBinary(WorkspaceSnapshotSchema, baseline!)
      const insertion = 'INSERT INTO workspace_edit VALUES (?, ?, ?, ?, ?)'
      store.run(insertion, editId, replica.id, Phase.PREPARING, snapshot, Date.now())
      const writing = useFolder(replica, editId, async () => {
        try {
          const { contents, tree: read } = replicas.storeOf(replica.id)
          await trees.write(folderOf(editId), contents, await read(tree))
          settlePreparing(editId, Phase.READY)
        } catch (error) {
          settlePreparing(editId, Phase.INTERRUPTED)
          throw error
        }
      })
      await soon(writing)
    }
    return edits.find(replica, editId)
  }

  /** The digest of its tree. */
  function requireNewest(replica: ReplicaRow, baseline: WorkspaceSnapshot | undefined): Uint8Array {
    const head = replicas.storeOf(replica.id).head()
    const isNewest =
      head &&
      baseline?.treeDigest &&
      baseline.headRevision === BigInt(head.revision) &&
      phaseOf(replica) === LocalReplicaPhase.CURRENT
    if (!isNewest || !sameBytes(baseline.treeDigest!.value, head.tree)) {
      throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', 'The copy on this device holds another version')
    }
    return head.tree
  }

  /** Reads the folder twice: whoever writes into it meanwhile would get half of what they meant. */
  async function capture(replica: ReplicaRow, editId: string, candidateId: string): Promise<LocalEdit> {
    const { phase, baseline } = rowOf(replica, editId)
    const known = candidatesOf(editId)
    if (known.some(({ id }) => id === candidateId)) return edits.find(replica, editId)
    const isReading = known.some((candidate) => candidate.phase === (Captured.PREPARING as number))
    if (phase !== (Phase.READY as number) || isReading) {
      throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', 'The folder can’t be read now')
    }
    store.transaction(() => {
      if (known.length >= MAX_CANDIDATES) forgetOne(known)
      const insertion = 'INSERT INTO edit_candidate VALUES (?, ?, ?, NULL, 0, 0, ?)'
      store.run(insertion, candidateId, editId, Captured.PREPARING, Date.now())
    })
    const reading = useFolder(replica, editId, async () => {
      try {
        const { contents, tree: read } = replicas.storeOf(replica.id)
        const base = await read(fromBinary(WorkspaceSnapshotSchema, baseline).treeDigest!.value)
        const { tree } = await trees.read(folderOf(editId), contents, { base })
        const again = await trees.read(folderOf(editId), contents, { base: tree })
        const isSame = sameBytes(tree, again.tree)
        if (isSame) freeze(candidateId, await contents.add(tree), tree)
        else interrupt(candidateId)
      } catch (error) {
        interrupt(candidateId)
        throw error
      }
    })
    await soon(reading)
    return edits.find(replica, editId)
  }

  function freeze(candidateId: string, digest: Uint8Array, tree: Uint8Array): void {
    const entries = codec.readWorkspaceTree(tree)
    const bytes = entries.reduce((sum, { entry }) => {
      return sum + (entry.node.case === 'file' ? Number(entry.node.value.byteLength) : 0)
    }, 0)
    const update = `UPDATE edit_candidate
      SET phase = ${Captured.FROZEN}, tree = ?, content_bytes = ?, entries = ? WHERE id = ?`
    store.run(update, digest, bytes, entries.length, candidateId)
  }

  function interrupt(candidateId: string): void {
    store.run(`UPDATE edit_candidate SET phase = ${Captured.INTERRUPTED} WHERE id = ?`, candidateId)
  }

  /** One that has failed, else the oldest: what the folder holds now is in the next one. */
  function forgetOne(known: readonly EditCandidateRow[]): void {
    const { id } = known.find(({ phase }) => phase === (Captured.INTERRUPTED as number)) ?? known[0]!
    store.run('DELETE FROM edit_candidate WHERE id = ?', id)
  }

  /** Once nobody writes or reads the folder. */
  function remove(editId: string): Promise<void> {
    let removal = removing.get(editId)
    if (!removal) {
      store.transaction(() => {
        store.run('DELETE FROM edit_candidate WHERE edit = ?', editId)
        setPhase(editId, Phase.DISCARDING)
      })
      removal = Promise.resolve(using.get(editId))
        .then(() => rm(folderOf(editId), { recursive: true, force: true }))
        .then(() => setPhase(editId, Phase.DISCARDED))
        .finally(() => removing.delete(editId))
      removing.set(editId, removal)
    }
    return removal
  }

  async function openCandidate(replica: ReplicaRow, asked: Asked<'openCandidate'>, page: LocalPage): Promise<Result> {
    const session = edits.find(replica, idOf(asked.editId))
    const row = candidatesOf(idOf(asked.editId)).find(({ id }) => id === asked.candidateId?.value)
    if (!row?.tree || !asked.treeDigest || !sameBytes(row.tree, asked.treeDigest.value)) {
      throw new DeviceFailure('RUNTIME_NOT_FOUND', 'What was taken down of the folder is not there any more')
    }
    const opened = await reads.open(page, row.tree, replicas.storeOf(replica.id).contents)
    return { case: 'candidate', value: { session, candidate: candidateOf(row), ...opened } }
  }

  /** Goes on by itself when it takes longer. Whatever comes of it is written down. */
  async function soon(work: Promise<unknown>): Promise<void> {
    const timer = new AbortController()
    const settled = work.catch(onFailed)
    await Promise.race([settled, pause(MAX_ANSWER_MS, undefined, { signal: timer.signal }).catch(() => {})])
    timer.abort()
  }

  return edits
}

type Command = Parameters<NonNullable<LocalCapability['actions']['workspaceEdit']>>[0]
type Operation = Command['operation']
type Asked<Name> = Extract<Operation, { case: Name }>['value']
type Result = NonNullable<Fields<typeof LocalWorkspaceEditResultSchema>['result']>

function candidateOf({ id, phase, tree, content_bytes, entries }: EditCandidateRow) {
  return {
    candidateId: { value: id },
    phase,
    treeDigest: tree ? { value: tree } : undefined,
    contentBytes: BigInt(content_bytes),
    entryCount: BigInt(entries),
  }
}

/** It becomes the name of a folder. */
function idOf(id: { value: string } | undefined): string {
  if (!hasUuidForm(id?.value)) throw new DeviceFailure('INVALID_REQUEST', 'This is no identifier')
  return id.value
}
