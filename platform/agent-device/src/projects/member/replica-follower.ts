/*
 * Keeps the active copies of one user in step with their homes. A timer looks at all of them once
 * a minute, and `hurry` adds looks at single ones. Each look opens a lane, asks for the head and,
 * where it differs from the kept one, fetches the tree and the missing contents before it sets the
 * version. What `looks` remembers of each copy prevents two looks at once and gives `phaseOf` its
 * answer. A home that refuses or is away just leaves the copy behind until a later look.
 */
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { LocalHostedLanePurpose, LocalReplicaPhase as Phase } from '@quillstead/agent-protocol/local_hosted_client'
import { LocalReplicaLifecycle as Lifecycle } from '@quillstead/agent-protocol/local_replica_maintenance'
import { MAX_PROJECT_CONTENT_BYTES } from '@quillstead/types/shared-project-limits'
import type { ReplicaRow } from '../../ledger/tables/shared-projects.ts'
import { HomeRefusal, type Lane, REFUSAL } from '../contract.ts'
import { RelayFailure } from '../relay/relay-connection.ts'
import { createHomeFiles, type HomeFiles } from './home-files.ts'
import { downloadContents } from './replica-download.ts'
import { homeBindingOf, type Replicas, type ReplicaUse } from './replicas.ts'

/** Brings copies to the newest version, as long as their consents last. */
export interface ReplicaFollower {
  /** All that the user has, from time to time from then on. Without a name nobody's. */
  follow(principalId: string): void
  phaseOf(replica: ReplicaRow): Phase
  /** Somebody has the project open and wants the newest. Comes as often as it likes. */
  hurry(replica: ReplicaRow): void
}

export interface ReplicaFollowerDependencies {
  replicas: Replicas
  openLane(projectId: string, purpose: LocalHostedLanePurpose): Promise<Lane>
  /** A home that can't be reached is no failure. */
  onFailed(error: unknown): void
}

const LOOK_MS = 60_000
const HURRIED_LOOK_MS = 3000
const MAX_OBJECTS = 200_000

export function createReplicaFollower({ replicas, openLane, onFailed }: ReplicaFollowerDependencies): ReplicaFollower {
  let timer: NodeJS.Timeout | undefined
  let principal = ''
  // By the id of the copy. Only in memory, so after a start each copy counts as synchronizing
  // until a look has succeeded.
  const looks = new Map<string, { isRunning: boolean; endedAt: number; isNewest: boolean }>()

  async function look(replica: ReplicaRow): Promise<void> {
    const state = looks.get(replica.id) ?? { isRunning: false, endedAt: 0, isNewest: false }
    looks.set(replica.id, state)
    if (state.isRunning || replicas.lifecycleOf(replica) !== Lifecycle.ACTIVE) return
    // Set before the first await, so a second call for the same copy turns back above.
    state.isRunning = true
    try {
      // `isNewest` falls only once the home has named another version. A routine look at a current
      // copy thus doesn't show it as synchronizing.
      await bringUpToDate(replica, () => (state.isNewest = false))
      state.isNewest = true
    } catch (error) {
      state.isNewest = false
      const isAway = error instanceof HomeRefusal || error instanceof RelayFailure
      // By now the use of the copy has ended, so the collecting below isn't turned away because of
      // this look itself.
      if (!isAway) onFailed(error)
      // Perhaps earlier versions take the room.
      else if (error.code === REFUSAL.tooMuch) await replicas.collect(replica.id)
    } finally {
      state.isRunning = false
      state.endedAt = performance.now()
    }
  }

  async function bringUpToDate(replica: ReplicaRow, onBehind: () => void): Promise<void> {
    const lane = await openLane(replica.project, LocalHostedLanePurpose.CONTENT)
    const files = createHomeFiles(lane, homeBindingOf(replica))
    try {
      await replicas.use(replica.id, async (use) => {
        // `discard` waits for this use to end. Closing the files on abort keeps it from waiting
        // for a home that may never answer.
        use.signal.addEventListener('abort', files.close)
        // The user may have removed it meanwhile.
        if (isWanted(replica)) await fetchNewest(replica, files, use, onBehind)
      })
    } finally {
      files.close()
    }
  }

  async function fetchNewest(replica: ReplicaRow, files: HomeFiles, use: ReplicaUse, onBehind: () => void) {
    const kept = replicas.storeOf(replica.id)
    const newest = await files.head()
    const [revision, tree] = [Number(newest.headRevision), newest.treeDigest!.value]
    const head = kept.head()
    if (head?.revision === revision && sameBytes(head.tree, tree)) return
    onBehind()
    const version = await files.open(newest)
    const manifest = await version.tree()
    const missing = await kept.missingContents(manifest)
    let left = missing.reduce((sum, { node }) => sum + (node.case === 'file' ? Number(node.value.byteLength) : 0), 0)
    ensureRoom(replica, left, missing.length)
    // Announces all that is to come, then less with each arrival: of 100 bytes, 30 arrived leave
    // 70 reserved.
    use.reserve(left)
    await kept.contents.add(manifest)
    await downloadContents(version, missing, kept.contents, (bytes) => use.reserve((left -= bytes)))
    // The consent may have ended during the download, so it is looked up again. The version comes
    // last because it promises that its contents are there.
    if (isWanted(replica)) replicas.setVersion(replica.id, revision, tree)
  }

  // Reads the row anew, since the one at hand may be from before a removal or a new consent.
  const isWanted = ({ id, principal: user }: ReplicaRow) =>
    replicas.lifecycleOf(replicas.find(id, user)) === Lifecycle.ACTIVE

  function ensureRoom(replica: ReplicaRow, bytes: number, objects: number): void {
    const used = replicas.usageOf(replica.id)
    // Exactly at a limit still fits. Bytes that other uses have reserved aren't counted.
    const fits = used.bytes + bytes <= MAX_PROJECT_CONTENT_BYTES && used.objects + objects <= MAX_OBJECTS
    if (!fits) throw new HomeRefusal(REFUSAL.tooMuch)
  }

  function lookAtAll(): void {
    for (const replica of replicas.all(principal)) void look(replica)
  }

  return {
    follow(principalId) {
      principal = principalId
      clearInterval(timer)
      if (principalId === '') return
      // `unref` lets the process end although the timer is still set.
      timer = setInterval(lookAtAll, LOOK_MS).unref()
      lookAtAll()
    },
    phaseOf(replica) {
      if (replicas.lifecycleOf(replica) !== Lifecycle.ACTIVE) return Phase.PAUSED
      return looks.get(replica.id)?.isNewest ? Phase.CURRENT : Phase.SYNCHRONIZING
    },
    hurry(replica) {
      // The pause counts from the end of the last look: after one that ended at 10,000 ms, a call
      // at 12,000 does nothing and one at 13,000 looks again. A copy never looked at is due at
      // once.
      if (performance.now() - (looks.get(replica.id)?.endedAt ?? -Infinity) >= HURRIED_LOOK_MS) void look(replica)
    },
  }
}
