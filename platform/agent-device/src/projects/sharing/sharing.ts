/*
 * Takes a workspace through the phases of a sharing: fenced, reviewed, ready and active, then
 * stopping and closed, or cancelled before it gets active. Questions are answered from the stored
 * row at once, while steps that change it run one at a time for each workspace. The phase decides
 * which step may follow. It is stored before work that may fail, such as registering with the
 * relay, so that recovery finds where to go on. Ends are told to the relay from a stored list,
 * which is gone through again on every later end and on resume.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { create, fromBinary, toBinary } from '@bufbuild/protobuf'
import { ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import {
  HostedSharingDisclosureSchema,
  HostedSharingPhase as Phase,
  type HostedSharingStatusSchema,
  type LocalHostedSharingRequest,
} from '@quillstead/agent-protocol/local_hosted_sharing'
import { DeviceFailure } from '../../failure.ts'
import type { DeviceHandlers } from '../../handlers.ts'
import { HOME_EPOCH } from '../../ledger/ledger.ts'
import type { SharedProjectRow } from '../../ledger/tables/shared-projects.ts'
import type { Homes } from '../home/homes.ts'
import type { Fields } from '../member/local-project.ts'
import { type RelayConnection, RelayFailure } from '../relay/relay-connection.ts'
import type { Archive } from './archive.ts'
import { createPendingWork } from './pending-work.ts'
import { createReview, type ReviewDependencies } from './review.ts'
import { sharingReply } from './sharing-reply.ts'

/**
 * Makes a workspace a shared project, and ends that again. Each step is written down before the next one, so a killed
 * device goes on where it was, or leaves it to its user to say how.
 */
export interface Sharing {
  handlers: Required<Pick<DeviceHandlers, 'hostedSharing'>>
  /** Goes on with what couldn't be done without a connection. */
  resume(): void
}

export interface SharingDependencies extends ReviewDependencies {
  deviceId: string
  homes: Pick<Homes, 'close'>
  relay: Pick<RelayConnection, 'register' | 'end'>
  archive: Archive
  user(): { tenantId: string; principalId: string }
  /** Told when members reach another set of projects. */
  onChange(): void
  /**
   * Takes errors of work whose caller doesn't get them, such as removing an earlier sharing or
   * telling the relay of an end.
   */
  onUnobserved(error: unknown): void
}

type Action = LocalHostedSharingRequest['action']
type Asked<Name> = Extract<Action, { case: Name }>['value']

/** The relay takes no longer ones. */
const MAX_NAME = 200
/**
 * Limits how long an end waits for the relay, not how long the telling itself may take.
 */
const MAX_TELLING_MS = 2000

export function createSharing(dependencies: SharingDependencies): Sharing {
  const { deviceId, conversations, projects, homes, relay, archive } = dependencies
  const { user, onChange, onUnobserved } = dependencies
  const { store } = conversations
  const pending = createPendingWork(conversations)
  const review = createReview(dependencies)
  // Workspaces with a step under way. It lives in memory only, so a restarted device begins with
  // none.
  const busy = new Set<string>()

  /** Long work goes on when nobody waits for it any more. Whoever comes meanwhile is told so. */
  async function alone<Result>(workspaceId: string, action: () => Promise<Result>): Promise<Result> {
    // A second step is refused, not queued. Nothing is awaited between this check and the entry
    // below, so two requests can't both get past it.
    if (busy.has(workspaceId)) throw new DeviceFailure('BACKPRESSURE', 'The last step is still under way')
    busy.add(workspaceId)
    try {
      // The await matters: without it, the workspace would be freed as soon as the action had
      // begun.
      return await action()
    } finally {
      busy.delete(workspaceId)
    }
  }

  // Without an operation the latest sharing of the workspace is meant. A row of another workspace
  // or principal counts as not found, so its existence isn't told.
  function find(workspaceId: string, operationId: string | undefined): SharedProjectRow | undefined {
    const project = operationId === undefined ? projects.latestOf(workspaceId) : projects.byOperation(operationId)
    const isOwn = project?.workspace === workspaceId && project.principal === user().principalId
    return isOwn ? project : undefined
  }

  function requireProject(workspaceId: string, operationId: string | undefined, ...phases: Phase[]): SharedProjectRow {
    const project = find(workspaceId, operationId)
    if (!project) throw new DeviceFailure('RESOURCE_NOT_FOUND', 'There is no such sharing')
    // The sharing exists but has moved on, which is a conflict and not a missing resource.
    if (!phases.includes(project.phase)) throw changed()
    return project
  }

  function statusOf(
    workspaceId: string,
    operationId: string | undefined,
    project: SharedProjectRow | undefined,
  ): Fields<typeof HostedSharingStatusSchema> {
    const workspace = { workspaceId: { value: workspaceId } }
    const operation = operationId ?? project?.operation
    // Without a project the phase is private, and an operation the client named is still given
    // back to it. Pending work is counted only in phases where it may hold up the next step.
    return {
      ...workspace,
      operationId: operation === undefined ? undefined : { value: operation },
      phase: project?.phase ?? Phase.PRIVATE,
      scope: project && fromBinary(ProjectWorkspaceScopeSchema, project.scope),
      reviewDigest: project?.review_digest ? { value: project.review_digest } : undefined,
      ...(project && WAITING.has(project.phase) && pending.count(workspaceId)),
    }
  }

  function prepare(workspaceId: string, operation: string, name: string): SharedProjectRow {
    const known = find(workspaceId, operation)
    // Sent again after a lost answer.
    if (known) return known
    // The name comes trimmed, so one of blanks alone is empty by now. A length of 200 passes, 201
    // doesn't.
    if (name === '' || name.length > MAX_NAME) throw new DeviceFailure('INVALID_REQUEST', 'A project needs a name')
    // The operation can be taken even though it wasn't found above: that search hides rows of
    // other workspaces and principals.
    if (projects.holding(workspaceId) || projects.byOperation(operation)) throw changed()
    const { tenantId, principalId } = user()
    const id = randomUUID()
    // Made once and stored as bytes. The review and the binding read it from the row, so all of
    // them carry the same ids.
    const scope = create(ProjectWorkspaceScopeSchema, {
      projectId: { value: id },
      workspaceId: { value: workspaceId },
      home: { bindingId: { value: randomUUID() }, deviceId: { value: deviceId }, homeEpoch: HOME_EPOCH },
      resourceTenantId: { value: tenantId },
      ownerPrincipalId: { value: principalId },
    })
    return projects.begin({
      id,
      operation,
      workspace: workspaceId,
      tenant: tenantId,
      principal: principalId,
      name,
      phase: Phase.FENCED,
      scope: toBinary(ProjectWorkspaceScopeSchema, scope),
    })
  }

  function reviewAtRest(project: SharedProjectRow, choice: Asked<'review'>): Promise<SharedProjectRow> {
    // Checks all runs that have not ended, not just the working ones, because a run could change
    // the folder while it is copied.
    if (pending.count(project.workspace).pendingRuns > 0) {
      throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', 'The agent is still working in this workspace')
    }
    return review(project, choice)
  }

  async function confirm(project: SharedProjectRow, reviewDigest: Uint8Array): Promise<SharedProjectRow> {
    // The owner agrees to one certain review. If another has replaced it, the digests differ and
    // nothing is shared. A request without a digest arrives as zero bytes, which never equal the
    // 32 of a SHA-256.
    if (Buffer.compare(project.review_digest!, reviewDigest) !== 0) throw changed()
    const binding = create(WorkspaceHomeBindingSchema, {
      schemaVersion: 1,
      scope: fromBinary(ProjectWorkspaceScopeSchema, project.scope),
      sharingRevision: 1n,
      contextRevision: 1n,
      disclosureManifestDigest: { value: project.review_digest! },
    })
    // The conversations, the binding and the ready phase are stored together before the relay is
    // asked. If registering then fails, the row stays ready, and recovery registers it again
    // without a new confirmation.
    const ready = store.transaction(() => {
      const kept = projects.storeOf(project.id)
      const { conversations: chosen } = fromBinary(HostedSharingDisclosureSchema, project.disclosure!)
      for (const { conversationId } of chosen) kept.addConversation(conversationId!.value)
      return projects.change(project.id, { phase: Phase.READY, binding: toBinary(WorkspaceHomeBindingSchema, binding) })
    })
    return register(ready)
  }

  async function register(project: SharedProjectRow): Promise<SharedProjectRow> {
    const { id, name, binding } = project
    await relay.register({ id, name, binding: binding! }).catch(failForConnection)
    // Reached only once the relay has accepted the project, since a failure above throws and
    // leaves the phase as it was.
    const active = projects.change(id, { phase: Phase.ACTIVE })
    onChange()
    // What was kept of an earlier sharing has made room for this one.
    for (const other of projects.othersOf(active)) await projects.remove(other.id).catch(onUnobserved)
    return active
  }

  async function cancel(project: SharedProjectRow): Promise<SharedProjectRow> {
    // The end is stored before the copies go, so a failure in removing them leaves a sharing that
    // is cancelled already.
    const cancelled = projects.end(project.id, Phase.CANCELLED)
    const kept = projects.storeOf(project.id)
    kept.forgetVersions()
    await kept.contents.remove()
    await tellEnds()
    return cancelled
  }

  /** Whoever ends a sharing doesn't wait for a service that is away: it hears of it when it is back. */
  async function tellEnds(): Promise<void> {
    // Goes through all ends not told yet, not just the latest. Each is marked only after the relay
    // has answered, so one that failed is still there next time.
    const told = projects.untoldEnds().map(async (projectId) => {
      await relay.end(projectId)
      projects.endIsTold(projectId)
    })
    // The errors are caught here and not around the race, because they may come after the pause
    // has won. A relay failure is expected and stays silent.
    const all = Promise.all(told).catch((error: unknown) => {
      if (!(error instanceof RelayFailure)) onUnobserved(error)
    })
    // What hasn't finished by then goes on in the background. The timer alone doesn't keep the
    // process alive.
    await Promise.race([all, pause(MAX_TELLING_MS, undefined, { ref: false })])
  }

  /** Nobody gets in from now on, whether the relay knows or not. */
  async function stop(project: SharedProjectRow): Promise<SharedProjectRow> {
    // Stored first, so that a device killed while it waits for the runs finds the sharing among
    // the stopping ones and begins here again. The home is closed before the wait, and the closed
    // phase is set only when no run is left.
    projects.change(project.id, { phase: Phase.STOPPING })
    homes.close(project.id)
    onChange()
    await pending.callOff(project.workspace)
    const closed = projects.end(project.id, Phase.CLOSED)
    onChange()
    await tellEnds()
    return closed
  }

  function recover(project: SharedProjectRow): Promise<SharedProjectRow> {
    // Only ready and stopping sharings get here, so whatever isn't ready has a stop to finish.
    return project.phase === Phase.READY ? register(project) : stop(project)
  }

  async function carryOut(workspaceId: string, operationId: string | undefined, action: Action) {
    // Looks the row up when a case asks for it, which is after the workspace was taken. No other
    // step can then change the phase between this check and the work.
    const project = (...phases: Phase[]) => requireProject(workspaceId, operationId, ...phases)
    switch (action.case) {
      case 'prepare':
        return prepare(workspaceId, operationId ?? randomUUID(), action.value.name.trim())
      case 'review':
        return reviewAtRest(project(Phase.FENCED, Phase.REVIEWED), action.value)
      case 'confirm':
        return confirm(project(Phase.REVIEWED), action.value.reviewDigest?.value ?? new Uint8Array())
      case 'recover':
        return recover(project(Phase.READY, Phase.STOPPING))
      case 'cancel':
        return cancel(project(Phase.FENCED, Phase.REVIEWED, Phase.READY))
      case 'stop':
        return stop(project(Phase.ACTIVE, Phase.STOPPING))
      default:
        throw new DeviceFailure('INVALID_REQUEST', 'The request asks for nothing')
    }
  }

  /** The review with all files, as the owner reads it. */
  async function reviewOf(project: SharedProjectRow | undefined) {
    // Cancelling removes the copied files, so the disclosure that is left in the row is no longer
    // shown.
    if (!project?.disclosure || project.phase === Phase.CANCELLED) return {}
    const kept = projects.storeOf(project.id)
    const first = kept.version(1)
    return {
      disclosure: fromBinary(HostedSharingDisclosureSchema, project.disclosure),
      fileTree: first && (await kept.tree(first.tree)),
    }
  }

  return {
    handlers: {
      async hostedSharing({ workspaceId, operationId, action }) {
        const workspace = workspaceId?.value ?? ''
        const operation = operationId?.value
        if (workspace === '') throw new DeviceFailure('INVALID_REQUEST', 'The request names no workspace')
        const answer = async (project: SharedProjectRow | undefined, hasReview: boolean) =>
          sharingReply({ status: statusOf(workspace, operation, project), ...(hasReview && (await reviewOf(project))) })

        // Status, review and archive are read without taking the workspace, so a client can follow
        // a long step while it runs.
        switch (action.case) {
          case 'status':
            return answer(find(workspace, operation), false)
          case 'getReview':
            return answer(find(workspace, operation), true)
          case 'getArchive':
          case 'readArchiveFile':
          case 'readArchiveHistory': {
            const project = requireProject(workspace, operation, Phase.CLOSED)
            const status = statusOf(workspace, operation, project)
            return sharingReply({ status, ...(await archive.answer(project, action)) })
          }
          default: {
            // Answers with the row that the step returned. After a review the files come along,
            // which saves the client a second request.
            const project = await alone(workspace, () => carryOut(workspace, operation, action))
            return answer(project, action.case === 'review')
          }
        }
      },
    },

    resume() {
      void tellEnds()
      for (const project of projects.stoppingOf(user().principalId)) {
        // A step under way would make `alone` refuse, so this workspace is passed over.
        if (busy.has(project.workspace)) continue
        alone(project.workspace, () => stop(project)).catch((error: unknown) => {
          // A refusal made for a client has nobody to read it here and is dropped, other errors
          // are reported.
          if (!(error instanceof DeviceFailure)) onUnobserved(error)
        })
      }
    },
  }
}

/** Phases in which something may have to end first. */
const WAITING: ReadonlySet<Phase> = new Set([Phase.FENCED, Phase.REVIEWED, Phase.STOPPING])

/**
 * One answer for a wrong phase, a review that was replaced and a workspace or operation that is
 * taken.
 */
function changed(): DeviceFailure {
  return new DeviceFailure('RUNTIME_CONFLICT', 'This sharing has changed in the meantime')
}

/**
 * Always throws, so registering can't go on after a failure. A refusal by the relay is told apart
 * from its other failures, which the client may retry; errors from elsewhere pass unchanged.
 */
function failForConnection(error: unknown): never {
  if (!(error instanceof RelayFailure)) throw error
  if (error.code === NOT_ALLOWED) throw new DeviceFailure('SESSION_REJECTED', 'This account can’t share this project')
  throw new DeviceFailure('UNAVAILABLE', 'The service that connects members can’t be reached', { retryable: true })
}

const NOT_ALLOWED = 2
