/*
 * Turns an untyped answer from the shell into a checked HostedClientView, or throws. The client's
 * own fields and its project list are checked first, because readReplicas then needs that list: a
 * copy counts only if its project is on it. Nothing is repaired or dropped, so one bad entry
 * refuses the whole view.
 */
import { connectionError } from '../connection-error.ts'
import { requireIdentifier } from '../require-identifier.ts'

/** What the shell tells of this page's client: which projects the device lets it into, and their copies here. */
export interface HostedClientView {
  readonly connectionHandle: string
  readonly revision: bigint
  readonly currentProjectHandles: readonly string[]
  readonly replicas: readonly ReplicaView[]
}

export interface ReplicaView {
  readonly projectHandle: string
  readonly consentId: string
  readonly placement: 1 | 2
  readonly availableRevision: bigint
  readonly phase: 1 | 2 | 3
}

const MAX_PROJECTS = 16
const MAX_REPLICAS = 32

export function readClientView(value: unknown): HostedClientView {
  // Null and undefined become an empty object, so they fail as a lost connection instead of
  // breaking the destructuring.
  const view = (value ?? {}) as Partial<HostedClientView> & { current?: unknown }
  const { connectionHandle, current, revision, currentProjectHandles, replicas } = view
  const isCurrent = current === true && typeof revision === 'bigint' && revision > 0n
  const projects = Array.isArray(currentProjectHandles) && currentProjectHandles.length <= MAX_PROJECTS
  if (!isCurrent || !projects) throw connectionError('lost')
  currentProjectHandles.forEach(requireIdentifier)
  return {
    connectionHandle: requireIdentifier(connectionHandle),
    revision,
    currentProjectHandles,
    replicas: readReplicas(replicas, currentProjectHandles),
  }
}

function readReplicas(value: unknown, projects: readonly string[]): ReplicaView[] {
  const replicas = Array.isArray(value) && value.length <= MAX_REPLICAS ? (value as ReplicaView[]) : []
  // Two entries with the same project and placement share a key, which leaves the set smaller than
  // the list.
  const places = new Set(replicas.map(({ projectHandle, placement }) => `${projectHandle} ${placement}`))
  const areValid = replicas.every((replica) => isReplica(replica) && projects.includes(replica.projectHandle))
  // A missing or oversized list was replaced by a new array, which is not the value itself and so
  // is refused. An empty list that was really sent passes.
  if (replicas !== value || !areValid || places.size < replicas.length) throw connectionError('replicasInvalid')
  return replicas
}

function isReplica({ consentId, placement, availableRevision, phase }: ReplicaView): boolean {
  requireIdentifier(consentId)
  const isRevision = typeof availableRevision === 'bigint' && availableRevision >= 0n
  return isRevision && [1, 2].includes(placement) && [1, 2, 3].includes(phase)
}
