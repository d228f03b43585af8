import { LocalHostedLanePurpose as Purpose } from '@quillstead/agent-protocol/local_hosted_client'
import { HostedSharingPhase } from '@quillstead/agent-protocol/local_hosted_sharing'
import { DeviceFailure } from '../../failure.ts'
import { HomeRefusal, type Lane, REFUSAL } from '../contract.ts'
import type { Homes } from '../home/homes.ts'
import { accessProofOf } from '../home/lanes/catalog.ts'
import type { SharedProjects } from '../shared-projects.ts'
import { askHome } from './lane-questions.ts'
import { type RelayConnection, RelayFailure } from './relay-connection.ts'

/** How the user of this device gets to homes: to those of their own projects directly, to others by the relay. */
export interface HomeRoads {
  begin(principalId: string): void
  /** False once a sharing of the user's own has ended. Of others only their homes know. */
  isThere(projectId: string): boolean
  /** Fails at once when the home can't be reached. */
  open(projectId: string, purpose: Purpose): Promise<Lane>
  /** By this other homes on the same device tell of the project, too. */
  proofFor(projectId: string): Promise<Uint8Array>
}

export interface HomeRoadDependencies {
  homes: Pick<Homes, 'open'>
  projects: Pick<SharedProjects, 'find'>
  relay: Pick<RelayConnection, 'open'>
}

export function createHomeRoads({ homes, projects, relay }: HomeRoadDependencies): HomeRoads {
  /** Bindings don't change as long as a sharing lasts. */
  const proofs = new Map<string, Uint8Array>()
  let principal = ''

  function ownProject(projectId: string) {
    const project = projects.find(projectId)
    return project?.principal === principal ? project : undefined
  }

  const roads: HomeRoads = {
    begin(principalId) {
      principal = principalId
      proofs.clear()
    },

    isThere: (projectId) => (ownProject(projectId)?.phase ?? HostedSharingPhase.ACTIVE) === HostedSharingPhase.ACTIVE,

    async open(projectId, purpose) {
      return ownProject(projectId) ? homes.open(projectId, purpose, principal) : relay.open(projectId, purpose)
    },

    async proofFor(projectId) {
      const known = proofs.get(projectId)
      if (known) return known
      const lane = await roads.open(projectId, Purpose.CONTROL)
      try {
        const answer = await askHome(lane, { case: 'project', value: {} })
        if (answer.case !== 'project') throw new HomeRefusal(REFUSAL.invalid)
        const proof = accessProofOf(answer.value.canonicalHomeBinding)
        proofs.set(projectId, proof)
        return proof
      } finally {
        lane.close()
      }
    },
  }
  return roads
}

/** Whether somebody has said no, who knows it: the relay, or the home itself. */
export function isShutOut(error: unknown): boolean {
  return isRefusal(error) && error.code === REFUSAL.notAllowed
}

/** What a page hears of a road that leads nowhere. */
export function roadFailure(error: unknown): unknown {
  if (!isRefusal(error)) return error
  if (isShutOut(error)) return new DeviceFailure('POLICY_DENIED', 'This project is not shared with you any more')
  const message = 'This project is offline: the device of its owner can’t be reached'
  return new DeviceFailure('DEPENDENCY_UNAVAILABLE', message, { retryable: true })
}

function isRefusal(error: unknown): error is RelayFailure | HomeRefusal {
  return error instanceof RelayFailure || error instanceof HomeRefusal
}
