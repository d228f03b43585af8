/*
 * Records which shared projects are copied to this device, for whom and under which consent, and
 * guards the contents of these copies. Rows lie in the `replica` table, while versions and
 * contents belong to a version store for each copy, made when first asked for. `use`, `collect`
 * and `discard` agree through a `Usage` in memory: uses may run side by side, but cleaning up and
 * removing run alone. `collect` gives way to uses, whereas `discard` aborts them and waits for
 * their end. Whether a copy is active is worked out from its consent at each question.
 */
import { randomUUID } from 'node:crypto'
import { create, fromBinary, toBinary } from '@bufbuild/protobuf'
import { WorkspaceHomeBindingSchema, WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import type { ExecutorPlacement } from '@quillstead/agent-protocol/hosted_execution'
import {
  LocalReplicaBindingSchema,
  LocalReplicaCollectionPhase as Collection,
} from '@quillstead/agent-protocol/local_hosted_replica_storage'
import { LocalWorkspaceEditPhase } from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import { LocalReplicaLifecycle as Lifecycle } from '@quillstead/agent-protocol/local_replica_maintenance'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { readHomeBinding } from '@quillstead/project-codec/home-binding'
import { DeviceFailure } from '../../failure.ts'
import type { ReplicaRow, SharedVersionRow } from '../../ledger/tables/shared-projects.ts'
import type { Store } from '../../storage/store.ts'
import { keyOf } from '../kept-contents.ts'
import { createVersionStore, type VersionStore } from '../project-store.ts'

/** The copies of shared projects on this device: one for each project and user. */
export interface Replicas {
  /** Under a consent. A copy that is there goes on under the new one. Part of the transaction with the consent. */
  keep(consent: ReplicaConsent): void
  /** Both fail for whoever has no such copy. */
  find(replicaId: string, principalId: string): ReplicaRow
  /**
   * Unlike `find`, this and `ofProject` pass over discarded copies.
   */
  byConsent(consentId: string, principalId: string): ReplicaRow
  ofProject(projectId: string, principalId: string): ReplicaRow | undefined
  /** In the order of their ids. Those that are gone aren't among them. */
  all(principalId: string, after?: string, limit?: number): ReplicaRow[]
  lifecycleOf(replica: ReplicaRow): Lifecycle
  storeOf(replicaId: string): VersionStore
  /** Its contents are there. It takes the place of the last one. */
  setVersion(replicaId: string, revision: number, tree: Uint8Array): void
  usageOf(replicaId: string): ReplicaUsage
  /** Has contents written or read, which nobody cleans up meanwhile. */
  use<Result>(replicaId: string, work: (use: ReplicaUse) => Promise<Result>): Promise<Result>
  /** Removes what nothing refers to any more. Does nothing while the copy is used. */
  collect(replicaId: string): Promise<Removed>
  /** Removes all of it, once those who use it have stopped. The user wants no copy any more. */
  discard(replicaId: string): Promise<Removed>
  /** What a killed process was cleaning up. */
  tidy(): void
}

export interface ReplicaConsent {
  consentId: string
  projectId: string
  principalId: string
  placement: ExecutorPlacement
  /** An encoded `WorkspaceHomeBinding`. */
  homeBinding: Uint8Array
}

/**
 * `bytes` is what is stored and `reservedBytes` what current uses still expect. `objects` leaves
 * out the trees.
 */
export interface ReplicaUsage {
  bytes: number
  reservedBytes: number
  objects: number
  trees: number
  users: number
}

export interface ReplicaUse {
  /** Aborted when the copy is to be removed, which waits for the end of this use. */
  signal: AbortSignal
  /** How much is still to come. */
  reserve(bytes: number): void
}

export interface Removed {
  bytes: number
  objects: number
  trees: number
}

/**
 * `collecting` is a promise while somebody is alone with the contents, and null otherwise. It is
 * fulfilled even if that work fails.
 */
interface Usage {
  users: Set<{ reservedBytes: number; stop(): Promise<void> }>
  collecting: Promise<void> | null
}

/**
 * Caps the number that is reported, not the uses themselves: with 20 of them `usageOf` says 16.
 */
const MAX_ACTIVE_USES = 16
const NOTHING: Removed = { bytes: 0, objects: 0, trees: 0 }

/** `folder` is that of kept contents. */
export function createReplicas(store: Store, folder: string, deviceId: string, now = Date.now): Replicas {
  const stores = new Map<string, VersionStore>()
  const usages = new Map<string, Usage>()

  // Has to return the same object for an id each time, since uses and removals find each other
  // through it.
  function usage(replicaId: string): Usage {
    let found = usages.get(replicaId)
    if (!found) usages.set(replicaId, (found = { users: new Set(), collecting: null }))
    return found
  }

  function found(replica: ReplicaRow | undefined): ReplicaRow {
    if (!replica) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This device has no such copy of a project')
    return replica
  }

  /** Of versions, of edits and of what these have taken down. */
  function treesOf(replicaId: string): Uint8Array[] {
    const { all } = store
    const versions = all<{ tree: Uint8Array }>('SELECT tree FROM shared_version WHERE owner = ?', replicaId)
    // A baseline counts until its edit reaches the discarding phase. The column holds an encoded
    // snapshot, from which the digest of the tree is read.
    const edits = `SELECT baseline FROM workspace_edit
      WHERE replica = ? AND phase < ${LocalWorkspaceEditPhase.DISCARDING}`
    const baselines = all<{ baseline: Uint8Array }>(edits, replicaId).map(({ baseline }) => {
      return fromBinary(WorkspaceSnapshotSchema, baseline).treeDigest!.value
    })
    // What an edit has captured counts in whatever phase the edit is, once there is a tree.
    const candidates = `SELECT tree FROM edit_candidate JOIN workspace_edit ON edit = workspace_edit.id
      WHERE replica = ? AND tree IS NOT NULL`
    const captured = all<{ tree: Uint8Array }>(candidates, replicaId)
    const trees = [...versions.map(({ tree }) => tree), ...baselines, ...captured.map(({ tree }) => tree)]
    // Arrays of bytes are equal only to themselves, so duplicates are found by key. A version and
    // a baseline with the same tree count once.
    return [...new Map(trees.map((tree) => [keyOf(tree), tree])).values()]
  }

  // Gathers the digest of each tree still referred to and of the files in it, then drops all other
  // contents. A tree that can't be read fails here before anything is removed.
  async function removeUnused(replicaId: string): Promise<Removed> {
    const { contents, tree } = replicas.storeOf(replicaId)
    const trees = treesOf(replicaId)
    const kept = new Map<string, Uint8Array>()
    for (const digest of trees) {
      kept.set(keyOf(digest), digest)
      for (const { entry } of codec.readWorkspaceTree(await tree(digest))) {
        if (entry.node.case !== 'file') continue
        const { value } = entry.node.value.contentDigest!
        kept.set(keyOf(value), value)
      }
      // Reading large trees holds up the event loop, so others get a turn after each one.
      await yieldToEventLoop()
    }
    const removed = await contents.keepOnly(kept.values())
    // Trees aren't told apart from files among the removed contents, so all of them count as
    // objects.
    return { bytes: removed.bytes, objects: removed.contents, trees: 0 }
  }

  /** Stops those who use the contents, and is alone with them. */
  async function alone(replicaId: string, work: () => Promise<Removed>): Promise<Removed> {
    const state = usage(replicaId)
    // Several may wake at the same moment and the first takes the place, so the others have to
    // look again.
    while (state.collecting) await state.collecting
    const { promise, resolve } = Promise.withResolvers<void>()
    // Set without an await after the check, and before the uses are stopped. Otherwise new ones
    // could begin while the old ones end.
    state.collecting = promise
    try {
      await Promise.all([...state.users].map((use) => use.stop()))
      return await work()
    } finally {
      state.collecting = null
      resolve()
    }
  }

  function setCollection(replicaId: string, phase: Collection): void {
    store.run('UPDATE replica SET collection = ? WHERE id = ?', phase, replicaId)
  }

  const replicas: Replicas = {
    keep({ consentId, projectId, principalId, placement, homeBinding }) {
      // A copy that is there keeps its id, and with it the contents stored under that id. After a
      // discard none is found here, so a new consent begins with a new id and generation 1.
      const former = replicas.ofProject(projectId, principalId)
      const id = former?.id ?? randomUUID()
      const { scope, sharingRevision, contextRevision, disclosureManifestDigest } = readHomeBinding(homeBinding)
      const binding = create(LocalReplicaBindingSchema, {
        schemaVersion: 1,
        placement,
        replicaId: { value: id },
        principalId: { value: principalId },
        deviceId: { value: deviceId },
        consentId: { value: consentId },
        scope,
        sharingRevision,
        contextRevision,
        disclosureManifestDigest,
      })
      const bytes = toBinary(LocalReplicaBindingSchema, binding)
      if (former) {
        // The higher generation tells whoever still holds the former row that it is out of date.
        const update = 'UPDATE replica SET consent = ?, binding = ?, generation = generation + 1 WHERE id = ?'
        store.run(update, consentId, bytes, id)
      } else {
        const insertion = `INSERT INTO replica VALUES (?, ?, ?, ?, ?, 1, ${Lifecycle.ACTIVE}, ${Collection.UNSPECIFIED})`
        store.run(insertion, id, principalId, consentId, projectId, bytes)
      }
    },

    find(replicaId, principalId) {
      // Discarded copies are included, so that their end can still be reported.
      const one = 'SELECT * FROM replica WHERE id = ? AND principal = ?'
      return found(store.first<ReplicaRow>(one, replicaId, principalId))
    },

    byConsent(consentId, principalId) {
      const one = `SELECT * FROM replica WHERE consent = ? AND principal = ? AND lifecycle <> ${Lifecycle.DISCARDED}`
      return found(store.first<ReplicaRow>(one, consentId, principalId))
    },

    ofProject(projectId, principalId) {
      const one = `SELECT * FROM replica WHERE project = ? AND principal = ? AND lifecycle <> ${Lifecycle.DISCARDED}`
      return store.first<ReplicaRow>(one, projectId, principalId)
    },

    // `after` itself isn't part of the result, so the last id of one page leads to the next. A
    // limit of -1 means none.
    all(principalId, after = '', limit = -1) {
      const page = `SELECT * FROM replica WHERE principal = ? AND id > ? AND lifecycle <> ${Lifecycle.DISCARDED}
        ORDER BY id LIMIT ?`
      return store.all<ReplicaRow>(page, principalId, after, limit)
    },

    // Discarded is final. Otherwise the consent decides: one valid until 1000 makes the copy
    // active at 999 and retired at 1000. Retired is never written here, so a copy becomes active
    // again when `keep` puts it under a valid consent.
    lifecycleOf({ consent, lifecycle }) {
      if (lifecycle === (Lifecycle.DISCARDED as number)) return Lifecycle.DISCARDED
      const standing = 'SELECT 1 FROM executor_consent WHERE id = ? AND revoked_at IS NULL AND valid_until > ?'
      return store.first(standing, consent, now()) ? Lifecycle.ACTIVE : Lifecycle.RETIRED
    },

    storeOf(replicaId) {
      let known = stores.get(replicaId)
      if (!known) stores.set(replicaId, (known = createVersionStore(store, folder, replicaId, now)))
      return known
    },

    setVersion(replicaId, revision, tree) {
      const versions = replicas.storeOf(replicaId)
      // In one transaction, so nobody finds the copy without a version in between. Contents of the
      // former version stay until they are collected.
      store.transaction(() => {
        versions.forgetVersions()
        versions.addVersion({ revision, tree, source: 0, principal: '' })
      })
    },

    usageOf(replicaId) {
      const { contents, bytes } = replicas.storeOf(replicaId).contents.usage()
      // Without contents the tables needn't be asked.
      const trees = contents === 0 ? 0 : treesOf(replicaId).length
      const { users } = usage(replicaId)
      const reservedBytes = [...users].reduce((sum, use) => sum + use.reservedBytes, 0)
      return {
        bytes,
        reservedBytes,
        objects: Math.max(0, contents - trees),
        trees,
        users: Math.min(users.size, MAX_ACTIVE_USES),
      }
    },

    async use(replicaId, work) {
      const state = usage(replicaId)
      // After this wait the copy may have been discarded, so `work` has to check for itself that
      // it is still wanted. No await may come between here and adding the use, or a removal could
      // slip in.
      while (state.collecting) await state.collecting
      const stopping = new AbortController()
      const { promise: ended, resolve: end } = Promise.withResolvers<void>()
      const use = {
        reservedBytes: 0,
        // Only asks the work to stop. The promise is fulfilled when the work has really ended, so
        // work that ignores its signal holds up `discard`.
        stop() {
          stopping.abort()
          return ended
        },
      }
      state.users.add(use)
      try {
        const { signal } = stopping
        // Each call replaces the amount: 100 and then 70 leaves 70. Below zero counts as zero.
        return await work({ signal, reserve: (bytes) => (use.reservedBytes = Math.max(0, bytes)) })
      } finally {
        // Also after a failure, and before `end`, so whoever waited finds the use gone.
        state.users.delete(use)
        end()
      }
    },

    async collect(replicaId) {
      setCollection(replicaId, Collection.RUNNING)
      const { users, collecting } = usage(replicaId)
      try {
        // Nothing is awaited between this check and `alone`, so there are no uses to stop and none
        // are aborted for a mere cleaning.
        const isFree = users.size === 0 && !collecting
        const removed = isFree ? await alone(replicaId, () => removeUnused(replicaId)) : NOTHING
        setCollection(replicaId, isFree ? Collection.FINISHED : Collection.INTERRUPTED)
        return removed
      } catch (error) {
        setCollection(replicaId, Collection.INTERRUPTED)
        throw error
      }
    },

    // Must not be awaited from within a `use` of the same copy: each would wait for the other to
    // end.
    discard: (replicaId) =>
      alone(replicaId, async () => {
        // Measured first, because afterwards nothing is left to count.
        const { bytes, objects, trees } = replicas.usageOf(replicaId)
        store.transaction(() => {
          // A second discard doesn't raise the generation again.
          const gone = `UPDATE replica SET lifecycle = ${Lifecycle.DISCARDED}, generation = generation + 1
            WHERE id = ? AND lifecycle <> ${Lifecycle.DISCARDED}`
          store.run(gone, replicaId)
          replicas.storeOf(replicaId).forgetVersions()
        })
        // Comes after the transaction. If it fails, the copy is already discarded and without
        // versions, and another `discard` tries the removal again.
        await replicas.storeOf(replicaId).contents.remove()
        return { bytes, objects, trees }
      }),

    tidy() {
      // Has to run before any collecting begins in this process, since it would mark that as
      // interrupted too.
      const broken = `UPDATE replica SET collection = ${Collection.INTERRUPTED} WHERE collection = ${Collection.RUNNING}`
      store.run(broken)
    },
  }
  return replicas
}

/** The encoded `WorkspaceHomeBinding` of the project that it is a copy of. */
export function homeBindingOf({ binding }: ReplicaRow): Uint8Array {
  const { scope, sharingRevision, contextRevision, disclosureManifestDigest } = fromBinary(
    LocalReplicaBindingSchema,
    binding,
  )
  // The binding of the copy holds only these parts of the home's binding, so it is put together
  // and encoded anew.
  const home = { schemaVersion: 1, scope, sharingRevision, contextRevision, disclosureManifestDigest }
  return toBinary(WorkspaceHomeBindingSchema, create(WorkspaceHomeBindingSchema, home))
}

export function placementOf({ binding }: ReplicaRow): ExecutorPlacement {
  return fromBinary(LocalReplicaBindingSchema, binding).placement
}

/** As the home tells of the same version. */
export function snapshotOf({ binding }: ReplicaRow, { revision, tree }: SharedVersionRow) {
  const { scope } = fromBinary(LocalReplicaBindingSchema, binding)
  return { workspaceId: scope!.workspaceId, headRevision: BigInt(revision), treeDigest: { value: tree } }
}
