/*
 * Gives each page a client that holds its open projects and lanes, and tells it their state in a
 * stream. `hostedProjectOpen` creates the client and ends it when the stream ends; the other two
 * handlers find it by its handle, to act or to wait for records. Actions that aren't about
 * projects and lanes go to the capabilities. A lost lane is followed by a quiet attempt at a new
 * one, which shows whether the user has been shut out; if so, the project leaves the state, and
 * waking the streams tells pages so.
 */
import { randomUUID } from 'node:crypto'
import { setImmediate, setTimeout as pause } from 'node:timers/promises'
import type { ProjectWorkspaceScope } from '@quillstead/agent-protocol/common'
import {
  type HostedClientStateSchema,
  type HostedProjectExecuteRequest,
  type HostedProjectExecuteResponseSchema,
  LocalHostedLanePurpose as Purpose,
} from '@quillstead/agent-protocol/local_hosted_client'
import { MAX_RECORDS_AT_ONCE } from '@quillstead/types/shared-project-limits'
import { capabilityUnavailable, DeviceFailure } from '../../failure.ts'
import type { DeviceHandlers } from '../../handlers.ts'
import type { Lane } from '../contract.ts'
import { createHomeRoads, type HomeRoadDependencies, isShutOut, roadFailure } from '../relay/home-roads.ts'
import { sendRecord } from '../relay/lane-questions.ts'
import type { RelayConnection } from '../relay/relay-connection.ts'
import type { Fields, LocalCapability, LocalPage, LocalProject, LocalResult } from './local-project.ts'

/** By clients the pages of this device reach shared projects: those of its user directly, others by the relay. */
export interface HostedClients {
  handlers: Required<Pick<DeviceHandlers, 'hostedProjectOpen' | 'hostedProjectExecute' | 'hostedProjectReceive'>>
  /** Who uses the device from now on. Clients of somebody else end. */
  begin(principalId: string): void
  /** Called when something has changed that states tell, such as the end of a sharing. */
  look(): void
}

export interface HostedClientDependencies extends HomeRoadDependencies {
  relay: Pick<RelayConnection, 'hold' | 'open'>
  capabilities: readonly LocalCapability[]
}

interface Client extends LocalPage {
  project(handle: string): OpenProject
  readonly handle: string
  /**
   * Goes up by one when the state differs from what was told last, and stays when it is told again
   * unchanged.
   */
  revision: bigint
  /** What the state has told last. */
  told: string
  projects: Map<string, OpenProject>
  lanes: Map<string, OpenLane>
  /** Wakes the stream of states. */
  hasChanged(): void
  /**
   * Replaced together with `hasChanged` in each round of the stream, as a promise can wake it only
   * once.
   */
  changed: Promise<void>
  /**
   * Gives back the hold on the relay that was taken when the client was created.
   */
  letGo(): void
}

interface OpenProject extends LocalProject {
  /** Whose membership has ended, or whose sharing. */
  isLost: boolean
}

interface OpenLane {
  lane: Lane
  project: OpenProject
  /** Whoever gave up waiting leaves it to the next who asks. */
  next: Promise<Uint8Array> | undefined
}

/** Pages refuse more. */
const MAX_PROJECTS = 16
/** A page opens a project while another one is still closing. */
const MAX_WAIT_MS = 10_000
const WAIT_STEP_MS = 20
const STATE_INTERVAL_MS = 1000
/** The application gives a client up that hasn't answered for 5 s. */
const RECEIVE_MS = 3000
const SEND_MS = 30_000

export function createHostedClients(dependencies: HostedClientDependencies): HostedClients {
  const { relay, capabilities } = dependencies
  const roads = createHomeRoads(dependencies)
  const clients = new Map<string, Client>()
  let principal = ''

  function createClient(): Client {
    // The stream replaces this pair before it first waits. It is here so that `hasChanged` can be
    // called from the start.
    const { promise, resolve } = Promise.withResolvers<void>()
    const client: Client = {
      handle: randomUUID(),
      principalId: principal,
      revision: 0n,
      told: '',
      projects: new Map(),
      lanes: new Map(),
      changed: promise,
      hasChanged: resolve,
      letGo: relay.hold(),
      project(handle) {
        const project = client.projects.get(handle)
        if (!project) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This project is not open')
        return project
      },
    }
    clients.set(client.handle, client)
    return client
  }

  function end(client: Client): void {
    // Both `begin` and the stream's own `finally` end a client. The second call stops here, so the
    // hold on the relay is given back once.
    if (!clients.delete(client.handle)) return
    for (const { lane } of client.lanes.values()) lane.close()
    client.letGo()
    // The stream then sees that its client is gone without waiting for the rest of the interval.
    client.hasChanged()
  }

  function clientOf(handle: string): Client {
    const client = clients.get(handle)
    if (!client) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This client has ended')
    return client
  }

  function isCurrent({ projectId, isLost }: OpenProject): boolean {
    return !isLost && roads.isThere(projectId)
  }

  function stateOf(client: Client): Fields<typeof HostedClientStateSchema> {
    const current = [...client.projects].filter(([, project]) => isCurrent(project))
    const replicas = current.flatMap(([projectHandle, project]) =>
      capabilities.flatMap(({ replicasOf }) =>
        (replicasOf?.(project) ?? []).map((replica) => ({ ...replica, projectHandle })),
      ),
    )
    const currentProjectHandles = current.map(([handle]) => handle)
    // JSON has no bigint, so these are written as strings. The text serves only for comparison and
    // isn't sent.
    const told = JSON.stringify([currentProjectHandles, replicas], (_, value: unknown) =>
      typeof value === 'bigint' ? String(value) : value,
    )
    // Whoever has heard of a revision takes nothing else under its number.
    if (told !== client.told) client.revision += 1n
    client.told = told
    const { handle: clientHandle, revision } = client
    return { clientHandle, current: true, revision, currentProjectHandles, replicas }
  }

  /** The home isn't asked: it may be offline, which is no reason to end all that the page has open. */
  async function openProject(client: Client, scope: ProjectWorkspaceScope | undefined): Promise<string> {
    if (!scope?.projectId || !scope.home) throw new DeviceFailure('INVALID_REQUEST', 'This names no project')
    // With 16 projects open, the next one waits in steps of 20 ms and fails after 500 of them,
    // which is 10 s. Nothing is awaited between the last look at the size and the `set` below, so
    // two that wait can't both take the one free place.
    for (let waited = 0; client.projects.size >= MAX_PROJECTS; waited += WAIT_STEP_MS) {
      if (waited >= MAX_WAIT_MS) throw new DeviceFailure('QUOTA_EXCEEDED', 'Too many projects are open')
      await pause(WAIT_STEP_MS)
    }
    const handle = randomUUID()
    const projectId = scope.projectId.value
    client.projects.set(handle, {
      projectId,
      scope,
      principalId: client.principalId,
      isLost: false,
      openLane: (purpose) => roads.open(projectId, purpose),
    })
    return handle
  }

  async function openLaneFor(client: Client, projectHandle: string, purpose: Purpose): Promise<string> {
    const project = client.project(projectHandle)
    // A number that the enum doesn't know has no name in its reverse lookup, so it is refused here
    // along with the unspecified one.
    if (!Purpose[purpose] || purpose === Purpose.UNSPECIFIED) {
      throw new DeviceFailure('INVALID_REQUEST', 'There is no such lane')
    }
    const lane = await project.openLane(purpose).catch((error: unknown) => {
      throw noteRefusal(project, error)
    })
    // The client may have ended, or the page closed the project, while the lane was opening. It
    // isn't in `client.lanes` yet, so nobody else would close it.
    if (!clients.has(client.handle) || !client.projects.has(projectHandle)) {
      lane.close()
      client.project(projectHandle)
    }
    const handle = randomUUID()
    client.lanes.set(handle, { lane, project, next: undefined })
    return handle
  }

  /** Answers the failure for whoever has waited for a lane. */
  function noteRefusal(project: OpenProject, error: unknown): unknown {
    // Other failures leave the project current, because they may pass. Being shut out is final for
    // this handle: nothing sets `isLost` back.
    if (isShutOut(error)) {
      project.isLost = true
      look()
    }
    return roadFailure(error)
  }

  function laneOf(client: Client, handle: string): OpenLane {
    const lane = client.lanes.get(handle)
    if (!lane) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This lane is closed')
    return lane
  }

  function closeLane(client: Client, handle: string): void {
    client.lanes.get(handle)?.lane.close()
    client.lanes.delete(handle)
  }

  /** It has ended at its other end, unless the page has closed it meanwhile. */
  function loseLane(client: Client, handle: string): never {
    // Looked up before `closeLane` removes it. If the page has closed the lane itself, there is
    // nothing to find out.
    const lane = client.lanes.get(handle)
    closeLane(client, handle)
    // Not awaited, so the page hears of the lost lane at once. What this finds reaches it through
    // the state.
    if (lane) void findOut(lane.project)
    throw new DeviceFailure('DEPENDENCY_UNAVAILABLE', 'The connection to the project was lost', { retryable: true })
  }

  function closeProject(client: Client, handle: string): void {
    const project = client.projects.get(handle)
    client.projects.delete(handle)
    // Lanes are matched by the project object. An unknown handle gives `undefined`, which no lane
    // has, so closing twice does nothing.
    for (const [laneHandle, lane] of client.lanes) if (lane.project === project) closeLane(client, laneHandle)
  }

  /** Whoever was removed hears it at once, and not when they try again. */
  async function findOut(project: OpenProject): Promise<void> {
    try {
      // Only whether it opens matters. A refusal marks the project as lost, while a home that is
      // merely offline changes nothing.
      const lane = await project.openLane(Purpose.CONTROL)
      lane.close()
    } catch (error) {
      noteRefusal(project, error)
    }
  }

  async function execute(client: Client, { case: name, value }: Action): Promise<ExecuteResult> {
    switch (name) {
      case 'openProject':
        return { handle: await openProject(client, value.scope) }
      case 'openLane':
        return { handle: await openLaneFor(client, value.projectHandle, value.purpose) }
      case 'sendRecord':
        // Sent one after another to keep their order, each with 30 s of its own. The lane is
        // looked up anew each time, so the rest fails once the page has closed it. After a failure
        // no later record is sent.
        for (const record of [value.record, ...value.moreRecords]) {
          await sendRecord(laneOf(client, value.laneHandle).lane, record, AbortSignal.timeout(SEND_MS)).catch(() =>
            loseLane(client, value.laneHandle),
          )
        }
        return {}
      case 'closeLane':
        closeLane(client, value)
        return {}
      case 'closeProject':
        closeProject(client, value)
        return {}
      case 'homeActivityAccess': {
        const access = value.scopes.map(async (scope) => {
          return { scope, accessProof: await roads.proofFor(scope.projectId?.value ?? '') }
        })
        // One scope without a proof fails the whole answer.
        const projects = await Promise.all(access).catch((error: unknown) => {
          throw roadFailure(error)
        })
        return { homeActivityAccess: { projects } }
      }
      default: {
        // The first capability with an action of this name takes it, so names should differ
        // between capabilities.
        const answer = capabilities.map(({ actions }) => actions[name]).find((found) => found !== undefined)
        if (!answer) throw capabilityUnavailable('This part of shared projects')
        // The client itself is passed as the page. It stays the same object until it ends, so
        // capabilities can keep things under it.
        return (answer as (given: unknown, page: LocalPage) => LocalResult | Promise<LocalResult>)(value, client)
      }
    }
  }

  function look(): void {
    for (const client of clients.values()) client.hasChanged()
  }

  return {
    handlers: {
      async *hostedProjectOpen(_, { signal }) {
        const client = createClient()
        try {
          while (!signal.aborted && clients.has(client.handle)) {
            ;({ promise: client.changed, resolve: client.hasChanged } = Promise.withResolvers<void>())
            // The promise is renewed before the state is read. A change that comes while the page
            // is still taking this state resolves the new promise, and the wait below ends at once
            // instead of missing it.
            yield stateOf(client)
            // Without any news the state is told again after a second, under the same revision. An
            // abort ends the pause early, and its rejection is swallowed because the loop looks at
            // the signal itself.
            const interval = pause(STATE_INTERVAL_MS, undefined, { signal }).catch(() => {})
            await Promise.race([client.changed, interval])
          }
        } finally {
          end(client)
        }
      },

      async hostedProjectExecute({ clientHandle, action }) {
        const client = clientOf(clientHandle)
        if (action.case === undefined) throw new DeviceFailure('INVALID_REQUEST', 'The request asks for nothing')
        const result = await execute(client, action)
        // Read after the action, so the answer already shows its effect, such as the handle of a
        // project just opened.
        return { ...result, state: stateOf(client) }
      },

      async hostedProjectReceive({ clientHandle, laneHandle }) {
        const client = clientOf(clientHandle)
        const open = laneOf(client, laneHandle)
        // A receive that takes longer than one call stays in `next`. If a record comes after 4 s,
        // the first call answers empty after 3 s and the following one gets the record, instead of
        // starting a second receive beside the first.
        open.next ??= open.lane.receive()
        try {
          const record = await within(RECEIVE_MS, open.next)
          if (!record) return {}
          // Cleared before `takeWaiting`, which would otherwise find the same settled promise and
          // give this record twice.
          open.next = undefined
          return { record, moreRecords: await takeWaiting(open) }
        } catch {
          return loseLane(client, laneHandle)
        }
      },
    },

    begin(principalId) {
      // The same user again keeps all clients and what they have open.
      if (principalId === principal) return
      principal = principalId
      roads.begin(principalId)
      for (const client of clients.values()) end(client)
    },

    look,
  }
}

type Action = Exclude<HostedProjectExecuteRequest['action'], { case: undefined }>
type ExecuteResult = Omit<Fields<typeof HostedProjectExecuteResponseSchema>, 'state'>

/** What has come already. A lane that is lost says so the next time. */
async function takeWaiting(open: OpenLane): Promise<Uint8Array[]> {
  const waiting: Uint8Array[] = []
  // One less than the limit, because the first record travels beside these.
  while (waiting.length < MAX_RECORDS_AT_ONCE - 1) {
    open.next ??= open.lane.receive()
    // `setImmediate` settles in the next turn of the event loop, so only a record that is already
    // there wins. A receive without an answer, or with a failure, stays in `next` for the
    // following call.
    const record = await Promise.race([open.next, setImmediate(undefined)]).catch(() => undefined)
    if (!record) break
    open.next = undefined
    waiting.push(record)
  }
  return waiting
}

/** Nothing when it takes longer. */
async function within<Value>(ms: number, promise: Promise<Value>): Promise<Value | undefined> {
  const timer = new AbortController()
  try {
    return await Promise.race([promise, pause(ms, undefined, { signal: timer.signal })])
  } finally {
    // Otherwise the timer would run on after the promise has won. The rejection this causes is
    // already handled by the race.
    timer.abort()
  }
}
