/*
 * Groups the readable projects by the device that is their home and asks each home in turn about
 * its whole group, over one connection opened through one of the projects. A round starts when the
 * grouping changes, when a connection reports a change, when the poller triggers, or 15 seconds
 * after the last round. Only one round runs at a time; a wish for another is remembered until it
 * ends. Results go into one map by project id, which is replaced rather than changed. A new
 * grouping aborts the running round and keeps just the connections that still fit.
 */
import type { WorkspaceActivity } from '@quillstead/types/workspace-activity'
import { onScopeDispose, shallowRef, watch } from 'vue'
import type { ProjectDirectoryEntry } from '../hosted/cloud/collaboration-service-client.ts'
import type { HostedProjectReference } from '../hosted/cloud/project-reference.ts'
import type { HomeActivityAccess } from '../hosted/session/home-activity.ts'
import type { ConnectionLease } from '../hosted/session/project-connection-pool.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'
import { createFreshnessPoller } from './freshness-poller.ts'
import type { ProjectHomes } from './project-homes.ts'

export interface ProjectActivity {
  /**
   * fresh: the home answered lately. stale: not asked yet, or too long ago, or its connection was
   * given up for another. degraded: the home can't be read or the last request failed. offline:
   * the connection stopped by itself.
   */
  connection: 'fresh' | 'stale' | 'degraded' | 'offline'
  /** The last one that the home has told of. */
  aggregate?: WorkspaceActivity
}

export type ActivityConnection = Pick<SharedProjectConnection, 'homeActivity' | 'subscribe' | 'stopped'>

export interface HomeActivityTrackerOptions {
  /** Another text for each login. Nothing while nobody is signed in. */
  identity(): string | undefined
  entries(): readonly ProjectDirectoryEntry[]
  homes(): ProjectHomes
  acquire(reference: HostedProjectReference, signal: AbortSignal): Promise<ConnectionLease<ActivityConnection>>
  homeActivityAccess(
    references: readonly HostedProjectReference[],
    signal: AbortSignal,
  ): Promise<readonly HomeActivityAccess[]>
  /** A home hasn't answered: perhaps there are other projects by now. */
  onFailure(): void
}

/** The projects of one home, by id. */
type Group = ReadonlyMap<string, GroupedProject>

interface GroupedProject {
  reference: HostedProjectReference
  /** Another text when the project may no longer be read by the same connection. */
  key: string
}

/** The connection that asks a home about all of its projects. */
interface Carrier {
  /**
   * The project through which the connection was opened. It leads each request, so the connection
   * can't outlast its place in the group.
   */
  projectId: string
  key: string
  port: ActivityConnection
  close(): void
}

const MAX_CARRIERS = 4
/**
 * Besides the carrier's own project, so one request names at most 100.
 */
const MAX_OTHERS = 99
const INTERVAL_MS = 15_000
const SOON_MS = 100

/** What goes on in the user's projects, asked of their homes again and again for as long as the calling scope lives. */
export function createHomeActivityTracker(options: HomeActivityTrackerOptions) {
  const activities = shallowRef<ReadonlyMap<string, ProjectActivity>>(new Map())
  /** By the device that is home. */
  let groups: ReadonlyMap<string, Group> = new Map()
  // By device, in the order of opening, which openCarrier relies on to find the oldest.
  const carriers = new Map<string, Carrier>()
  const freshAt = new Map<string, number>()
  let identity: string | undefined
  // Set exactly while a round runs, which makes it the lock against a second one.
  let work: AbortController | undefined
  let isWantedAgain = false
  let timer: ReturnType<typeof setTimeout> | undefined

  // Gives all projects of a home the same state. Where `found` has nothing for a project its last
  // aggregate stays, so a failure doesn't empty what is shown.
  function mark(deviceId: string, connection: ProjectActivity['connection'], found?: Map<string, WorkspaceActivity>) {
    const next = new Map(activities.value)
    for (const id of groups.get(deviceId)?.keys() ?? []) {
      next.set(id, { connection, aggregate: found?.get(id) ?? next.get(id)?.aggregate })
    }
    activities.value = next
  }

  function dropCarrier(deviceId: string): void {
    const carrier = carriers.get(deviceId)
    // Removed before it is closed: if closing settles `stopped`, the handler in openCarrier no
    // longer finds this carrier and doesn't report the home as offline.
    carriers.delete(deviceId)
    carrier?.close()
  }

  function schedule(delay: number): void {
    clearTimeout(timer)
    timer = setTimeout(() => void refresh(), delay)
  }

  function refreshSoon(): void {
    if (work) isWantedAgain = true
    else schedule(SOON_MS)
  }

  async function openCarrier(deviceId: string, group: Group, signal: AbortSignal): Promise<Carrier> {
    // groupByHome makes a group only when it has a project to put in, so there is a first one.
    const [projectId, { reference, key }] = group.entries().next().value!
    const { port, release } = await options.acquire(reference, signal)
    // The lease may arrive after the round was aborted. Nobody else would release it then.
    if (signal.aborted) {
      release()
      signal.throwIfAborted()
    }
    // A Map keeps insertion order, so the first key is the oldest. With four carriers open, a
    // fifth home closes that one and its projects turn stale, even if they had just answered.
    const [oldest] = carriers.keys()
    if (oldest !== undefined && carriers.size >= MAX_CARRIERS) {
      dropCarrier(oldest)
      freshAt.delete(oldest)
      mark(oldest, 'stale')
    }
    const unsubscribe = port.subscribe(refreshSoon)
    const carrier: Carrier = {
      projectId,
      key,
      port,
      close() {
        unsubscribe()
        release()
      },
    }
    carriers.set(deviceId, carrier)
    void port.stopped.then(() => {
      // A carrier that was dropped or replaced in the meantime must not mark the home of its
      // successor offline.
      if (carriers.get(deviceId) !== carrier) return
      dropCarrier(deviceId)
      freshAt.delete(deviceId)
      mark(deviceId, 'offline')
      refreshSoon()
    })
    return carrier
  }

  async function ask(deviceId: string, group: Group, signal: AbortSignal): Promise<Map<string, WorkspaceActivity>> {
    const carrier = carriers.get(deviceId) ?? (await openCarrier(deviceId, group, signal))
    // regroup drops a carrier whose project has left the group, so the one found here is still in
    // it.
    const own = group.get(carrier.projectId)!.reference
    const others = [...group].flatMap(([id, { reference }]) => (id === carrier.projectId ? [] : [reference]))
    const found = new Map<string, WorkspaceActivity>()
    // Runs once even when there are no others. With 250 projects there are 249 others, and start
    // takes 0, 99 and 198: requests for 100, 100 and 52 projects, the carrier's own in each.
    for (let start = 0; start === 0 || start < others.length; start += MAX_OTHERS) {
      const access = await options.homeActivityAccess([own, ...others.slice(start, start + MAX_OTHERS)], signal)
      signal.throwIfAborted()
      for (const { scope, summary } of await carrier.port.homeActivity(access, signal)) {
        found.set(scope.projectId?.value ?? '', summary)
      }
      signal.throwIfAborted()
    }
    // One project without an answer fails the whole home, as otherwise an old aggregate would be
    // marked fresh.
    if ([...group.keys()].some((id) => !found.has(id))) throw new Error('Incomplete Home activity response')
    // The connection may have stopped during the request. Without this check the home would be
    // called fresh although no connection reports its changes.
    if (carriers.get(deviceId) !== carrier) throw new Error('Home carrier closed')
    return found
  }

  /** One home after the other. Whether all have answered. */
  async function askAll(signal: AbortSignal): Promise<boolean> {
    let isComplete = true
    for (const [deviceId, group] of groups) {
      try {
        const found = await ask(deviceId, group, signal)
        freshAt.set(deviceId, performance.now())
        mark(deviceId, 'fresh', found)
      } catch {
        // After an abort `groups` may already be the next grouping, and marking would put this
        // round's failure on it. The carrier stays too, for regroup to judge.
        if (signal.aborted) return false
        isComplete = false
        dropCarrier(deviceId)
        freshAt.delete(deviceId)
        mark(deviceId, 'degraded')
      }
    }
    return isComplete
  }

  async function refresh(): Promise<void> {
    if (work) {
      isWantedAgain = true
      return
    }
    clearTimeout(timer)
    // Without anything to ask no timer is set. The next regroup starts the rounds again.
    if (identity === undefined || groups.size === 0) return
    const { signal } = (work = new AbortController())
    isWantedAgain = false
    const isComplete = await askAll(signal)
    work = undefined
    // After disposal another timer would keep the rounds going with nobody left to stop them.
    if (isDisposed) return
    if (isComplete) poller.markFresh()
    else if (!signal.aborted) options.onFailure()
    // When regroup aborts a round, its own call of refresh finds `work` still set and only leaves
    // a wish. That wish is met here 100 ms later, instead of after the full interval.
    schedule(isWantedAgain || signal.aborted ? SOON_MS : INTERVAL_MS)
  }

  // Has to exist before the watcher below, which calls regroup at once and so resets the poller.
  const poller = createFreshnessPoller({
    enabled: () => identity !== undefined && groups.size > 0,
    busy: () => work !== undefined,
    refresh,
  })

  function regroup(): void {
    const isSameIdentity = identity === options.identity()
    identity = options.identity()
    // What was known for one login must not show up under another, so only the same identity keeps
    // its aggregates.
    const known = isSameIdentity ? activities.value : new Map<string, ProjectActivity>()
    const grouped = identity === undefined ? NOTHING : groupByHome(options.entries(), options.homes())
    groups = grouped.groups
    activities.value = new Map(
      [...grouped.connections].map(([id, connection]) => [id, { connection, aggregate: known.get(id)?.aggregate }]),
    )
    work?.abort()
    clearTimeout(timer)
    freshAt.clear()
    poller.reset()
    for (const [deviceId, { projectId, key }] of carriers) {
      // Keeps a carrier only for the same login, with its project at the same device and under the
      // same key. When the list goes from 11 and 21 to 11 and 12, the carrier of 11 stays and that
      // of 21 closes.
      if (!isSameIdentity || groups.get(deviceId)?.get(projectId)?.key !== key) dropCarrier(deviceId)
    }
    void refresh()
  }

  watch(
    () => {
      const { groups: byHome, connections } = groupByHome(options.entries(), options.homes())
      const keys = [...byHome].map(([id, group]) => [id, [...group].map(([projectId, { key }]) => [projectId, key])])
      // Compared as text, so a reloaded list with the same content doesn't restart the rounds. The
      // maps become arrays first, because JSON would turn a Map into {}.
      return JSON.stringify([options.identity(), keys, [...connections]])
    },
    regroup,
    { immediate: true },
  )
  // Checks once per interval, so an answer ages at the first tick at which it is 15 seconds old.
  // One from second 1 is 14 seconds old at the tick of second 15 and turns stale at second 30.
  const ageing = setInterval(() => {
    for (const [deviceId, at] of freshAt) {
      if (performance.now() - at < INTERVAL_MS) continue
      freshAt.delete(deviceId)
      mark(deviceId, 'stale')
    }
  }, INTERVAL_MS)

  // The watcher above may have started a round already, but refresh reads this only after an
  // await, when it is set.
  let isDisposed = false
  onScopeDispose(() => {
    isDisposed = true
    clearInterval(ageing)
    clearTimeout(timer)
    work?.abort()
    for (const deviceId of carriers.keys()) dropCarrier(deviceId)
  })

  return activities
}

interface Grouped {
  groups: ReadonlyMap<string, Group>
  /** How each project begins, by id. */
  connections: ReadonlyMap<string, ProjectActivity['connection']>
}

const NOTHING: Grouped = { groups: new Map(), connections: new Map() }

function groupByHome(entries: readonly ProjectDirectoryEntry[], homes: ProjectHomes): Grouped {
  const groups = new Map<string, Map<string, GroupedProject>>()
  const connections = new Map<string, ProjectActivity['connection']>()
  for (const { id, ref: reference, status, membership } of entries) {
    if (!reference || status !== 'active' || !membership.canRead) continue
    const home = homes.get(reference.canonicalHomeBinding)
    // null stands for a home that can't be read, undefined for one not known yet. Neither joins a
    // group, so these states last until the homes change.
    connections.set(id, home === null ? 'degraded' : 'stale')
    if (!home) continue
    const group = groups.get(home.deviceId) ?? new Map<string, GroupedProject>()
    groups.set(home.deviceId, group)
    // A change of binding, membership revision or principal gives another key, which restarts the
    // rounds and closes a carrier opened under the old one.
    const key = JSON.stringify([reference.canonicalHomeBinding, membership.revision, membership.principalId])
    group.set(id, { reference, key })
  }
  return { groups, connections }
}
