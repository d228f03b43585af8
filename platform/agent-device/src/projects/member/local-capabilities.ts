/*
 * Puts together what this device offers for shared projects: consents, copies, edits and lent
 * resources. All parts work on the same `replicas`, and the follower keeps the copies in step with
 * their homes and knows the phase of each. A changed consent first goes to the follower and then
 * to the pages. `tidy` has to run before anything is written, and `begin` then names the user for
 * whom copies are followed and resources lent.
 */
import {
  LocalHostedLanePurpose as Purpose,
  type LocalReplicaSummarySchema,
} from '@quillstead/agent-protocol/local_hosted_client'
import { LENDING } from '../../../wire/relay-messages.ts'
import { DeviceFailure } from '../../failure.ts'
import type { DeviceHandlers } from '../../handlers.ts'
import type { Store } from '../../storage/store.ts'
import { HomeRefusal, type Lane, type LanePurpose, REFUSAL } from '../contract.ts'
import { createLentResources, type LentResourceDependencies } from '../lending/lent-resources.ts'
import { askHome } from '../relay/lane-questions.ts'
import type { projectFolders } from '../shared-projects.ts'
import type { TreesOnDisk } from '../tree-on-disk.ts'
import { createConsents } from './consents.ts'
import type { Fields, LocalCapability, LocalProject } from './local-project.ts'
import { createReplicaFollower } from './replica-follower.ts'
import { createReplicaMaintenance } from './replica-maintenance.ts'
import { createReplicaStorage } from './replica-storage.ts'
import { createReplicas, placementOf } from './replicas.ts'
import { createWorkspaceEdits } from './workspace-edits.ts'

/** What this device keeps of shared projects and lends to them, whoever's they are. */
export interface LocalCapabilities {
  all: readonly LocalCapability[]
  handlers: Required<Pick<DeviceHandlers, 'replicaMaintenance'>>
  /** Runs once, before anything is written: cares for what a killed process has left. */
  tidy(): Promise<void>
  /** Whose copies follow their projects, and who lends. Nobody without a name. */
  begin(principalId: string): void
}

export interface LocalCapabilityDependencies extends Pick<LentResourceDependencies, 'pick'> {
  store: Store
  deviceId: string
  ownFolder: string
  folders: ReturnType<typeof projectFolders>
  trees: TreesOnDisk
  /** To the home of a project of the user, without a page that has it open. */
  openLane(projectId: string, purpose: LanePurpose): Promise<Lane>
  /** Called when pages should hear of copies. */
  onChange(): void
  onFailed(error: unknown): void
}

export function createLocalCapabilities(dependencies: LocalCapabilityDependencies): LocalCapabilities {
  const { store, deviceId, ownFolder, folders, trees, pick, openLane, onChange, onFailed } = dependencies
  // Empty until `begin`. The closures below read it when they are called, so they go by the
  // current user and not by the one at creation.
  let principal = ''

  const replicas = createReplicas(store, folders.kept, deviceId)
  const follower = createReplicaFollower({ replicas, openLane, onFailed })
  // The edits and the summaries for pages take the phase from this one follower, so they agree on
  // it.
  const { phaseOf } = follower
  const consents = createConsents({
    store,
    deviceId,
    replicas,
    homeBindingOf: readHomeBinding,
    onChange() {
      // The follower comes first, so that pages woken afterwards read phases that take the change
      // into account.
      follower.follow(principal)
      onChange()
    },
  })
  const edits = createWorkspaceEdits({ store, folder: folders.open, replicas, trees, phaseOf, onFailed })
  const lent = createLentResources({
    store,
    deviceId,
    ownFolders: [ownFolder, folders.open],
    pick,
    // The purpose is fixed here, so the lending part can't open any other kind of lane.
    openLane: (projectId) => openLane(projectId, LENDING),
  })

  /** One at most: each user has one copy of a project on a device. */
  function replicasOf({ projectId, principalId }: LocalProject): Fields<typeof LocalReplicaSummarySchema>[] {
    const replica = replicas.ofProject(projectId, principalId)
    if (!replica) return []
    // Asking for the summary has an effect: it hurries the copy. A project whose state is told
    // again and again is therefore also hurried each time.
    follower.hurry(replica)
    // A copy that has no version yet is told as revision 0.
    const availableRevision = BigInt(replicas.storeOf(replica.id).head()?.revision ?? 0)
    const consentId = { value: replica.consent }
    return [{ consentId, placement: placementOf(replica), availableRevision, phase: phaseOf(replica) }]
  }

  return {
    all: [consents, { ...edits, replicasOf }, createReplicaStorage(replicas), lent],
    handlers: createReplicaMaintenance({ replicas, consents, edits, principal: () => principal }),
    async tidy() {
      replicas.tidy()
      await edits.tidy()
    },
    begin(principalId) {
      // Set before the others begin, as a change they cause may call back and read it.
      principal = principalId
      follower.follow(principalId)
      lent.begin(principalId)
    },
  }
}

async function readHomeBinding(project: LocalProject): Promise<Uint8Array> {
  // Only the opening of the lane is told as being offline. Failures of the question below go on as
  // they are.
  const lane = await project.openLane(Purpose.CONTROL).catch(() => {
    const message = 'This project is offline: the device of its owner can’t be reached'
    throw new DeviceFailure('DEPENDENCY_UNAVAILABLE', message, { retryable: true })
  })
  try {
    // The lane serves this one question and is closed after it, whether an answer, a wrong answer
    // or a failure has come. The binding is passed on in the encoding of the home, without
    // decoding it here.
    const answer = await askHome(lane, { case: 'project', value: {} })
    if (answer.case !== 'project') throw new HomeRefusal(REFUSAL.invalid)
    return answer.value.canonicalHomeBinding
  } finally {
    lane.close()
  }
}
