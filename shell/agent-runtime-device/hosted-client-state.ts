import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { HostedProjectFailure } from './hosted-project-failure.ts'

/** What the device last said of a client: which projects it may use, and their copies on this device. */
export interface HostedClientState {
  /** The device's own name of the client, which pages never learn. */
  readonly clientHandle: string
  readonly revision: bigint
  readonly currentProjectHandles: readonly string[]
  readonly replicas: readonly HostedReplica[]
}

export interface HostedReplica {
  readonly projectHandle: string
  readonly consentId: string
  readonly placement: number
  readonly availableRevision: bigint
  readonly phase: number
}

/** What pages see of it. */
export interface HostedClientView extends Omit<HostedClientState, 'clientHandle'> {
  /** The shell's own name of the client. */
  readonly connectionHandle: string
  readonly current: true
}

export type ReportedState = NonNullable<Awaited<ReturnType<RuntimeServiceClient['hostedProjectExecute']>>['state']>

const MAX_PROJECTS = 16
const MAX_REPLICAS = 32

/**
 * Takes over what the device reports when it is newer than what is held. Fails when that makes no sense, when the client
 * is of no use any more, and when it is another client's.
 */
export function newerState(held: HostedClientState | null, reported: ReportedState | undefined): HostedClientState {
  const state = readState(reported)
  if (!reported?.current || (held && held.clientHandle !== state.clientHandle)) {
    throw new HostedProjectFailure('HOSTED_CLIENT_UNAVAILABLE')
  }
  return held && held.revision >= state.revision ? held : state
}

function readState(reported: ReportedState | undefined): HostedClientState {
  ensure(reported && isCanonicalUuid(reported.clientHandle) && reported.revision > 0n)
  const { clientHandle, revision, currentProjectHandles: projects } = reported
  ensure(projects.length <= MAX_PROJECTS && projects.every(isCanonicalUuid) && areDistinct(projects))
  ensure(reported.replicas.length <= MAX_REPLICAS)
  const replicas = reported.replicas.map(({ consentId, ...replica }) => {
    ensure(isCanonicalUuid(consentId?.value) && projects.includes(replica.projectHandle))
    ensure([1, 2].includes(replica.placement) && [1, 2, 3].includes(replica.phase))
    return { ...replica, consentId: consentId.value }
  })
  ensure(areDistinct(replicas.map(({ projectHandle, placement }) => `${projectHandle} ${placement}`)))
  return { clientHandle, revision, currentProjectHandles: projects, replicas }
}

function areDistinct(texts: readonly string[]): boolean {
  return new Set(texts).size === texts.length
}

function ensure(condition: unknown): asserts condition {
  if (!condition) throw new HostedProjectFailure('INVALID_HOSTED_CLIENT_STATE')
}
