/*
 * Runs the tracker on fake timers against homes made of plain objects. The list of entries is a
 * ref that a test can replace, and each fake connection can report a change, stop, or fail to
 * answer. Tests move the clock, then compare the connection state of each project with the
 * subscriptions that are open and the number of requests made.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, type EffectScope, nextTick, shallowRef } from 'vue'
import type { ProjectDirectoryEntry } from '../hosted/cloud/collaboration-service-client.ts'
import type { HostedProjectReference } from '../hosted/cloud/project-reference.ts'
import { projectEntry } from '../project-entry.fixture.ts'
import { type ActivityConnection, createHomeActivityTracker } from './home-activity-tracker.ts'
import type { ProjectHome } from './project-homes.ts'

let scope: EffectScope
beforeEach(() => {
  vi.useFakeTimers()
  scope = effectScope(true)
})
afterEach(() => {
  // The scope stops while the fake clock is still in place, so the tracker clears its timers on
  // the clock that made them.
  scope.stop()
  vi.useRealTimers()
})

/** Project 12 lives on device 1, project 31 on device 3, and project 4 nowhere that can be read. */
function homeOf(entry: ProjectDirectoryEntry): [string, ProjectHome | null] {
  const binding = entry.ref!.canonicalHomeBinding
  const deviceId = binding[0]!
  const home = { deviceId, tenantId: 'tenant', workspaceId: binding, ownerPrincipalId: 'ann' }
  return [binding, binding.length > 1 ? home : null]
}

/**
 * Builds a tracker over the given project numbers and hands out the levers to disturb it. A
 * binding in `silent` makes requests over its connection fail, and `open` holds one entry for each
 * live subscription.
 */
function track(...numbers: number[]) {
  const entries = shallowRef(numbers.map((number) => projectEntry(number)))
  const silent = new Set<string>()
  const open = new Map<string, { stop(): void; change(): void }>()
  const onFailure = vi.fn<() => void>()
  let requests = 0

  function connect({ projectId, canonicalHomeBinding: binding }: HostedProjectReference): ActivityConnection {
    const { promise: stopped, resolve: stop } = Promise.withResolvers<void>()
    return {
      stopped,
      subscribe(change) {
        open.set(binding, { stop, change })
        // The fake lease's release does nothing, so this removal is how a test sees that the
        // tracker has closed a connection.
        return () => void open.delete(binding)
      },
      async homeActivity(access) {
        requests++
        // The project that opened the connection has to come first in each request, whichever
        // others follow.
        expect(access[0]?.scope?.projectId?.value).toBe(projectId)
        if (silent.has(binding)) throw new Error('The home is silent')
        return access.map(({ scope: of }) => ({ scope: of!, contextRevision: 1n, summary: { unread: '1' } })) as never
      },
    }
  }

  const activities = scope.run(() =>
    createHomeActivityTracker({
      identity: () => 'ann',
      entries: () => entries.value,
      homes: () => new Map(entries.value.map(homeOf)),
      acquire: async (reference) => ({ port: connect(reference), release: () => {} }),
      homeActivityAccess: async (references) =>
        references.map(({ projectId }) => ({
          scope: { projectId: { value: projectId } } as never,
          accessProof: BYTES,
        })),
      onFailure,
    }),
  )!
  const connections = () =>
    Object.fromEntries(
      entries.value.map(({ id, ref }) => [ref!.canonicalHomeBinding, activities.value.get(id)?.connection]),
    )
  return { entries, silent, open, onFailure, connections, activities, requests: () => requests }
}

const BYTES = new Uint8Array(1)
/**
 * As long as the tracker waits after a change, so a refresh asked for just before has run when
 * this resolves.
 */
const soon = () => vi.advanceTimersByTimeAsync(100)

test('one connection tells of all projects of a home, and of its end', async () => {
  const { open, connections, requests, silent, onFailure } = track(11, 12, 21, 4)
  expect(connections()).toEqual({ 11: 'stale', 12: 'stale', 21: 'stale', 4: 'degraded' })
  await soon()
  expect(connections()).toEqual({ 11: 'fresh', 12: 'fresh', 21: 'fresh', 4: 'degraded' })
  expect([...open.keys()]).toEqual(['11', '21'])
  // Two homes make two requests: 11 and 12 share the one to device 1. Project 4 has no readable
  // home and isn't asked about.
  expect(requests()).toBe(2)

  open.get('21')!.change()
  await soon()
  // A change at one home starts a round through both, so the count goes from 2 to 4.
  expect(requests()).toBe(4)

  silent.add('11')
  open.get('11')!.stop()
  // No time passes here, so the state is seen between the end of the connection and the new
  // attempt 100 ms later.
  await vi.advanceTimersByTimeAsync(0)
  expect(connections()).toMatchObject({ 11: 'offline', 12: 'offline', 21: 'fresh' })
  await soon()
  expect(connections()).toMatchObject({ 11: 'degraded', 12: 'degraded', 21: 'fresh' })
  expect(onFailure).toHaveBeenCalledOnce()
  silent.clear()
  // After a failed round the next one is due at the usual interval, not sooner.
  await vi.advanceTimersByTimeAsync(15_000)
  expect(connections()).toMatchObject({ 11: 'fresh', 12: 'fresh' })
})

test('a fifth home takes the place of the first', async () => {
  const { open, connections } = track(11, 21, 31, 41, 51)
  await soon()
  // Opening the connection to device 5 closes the one to device 1, the oldest. Project 11 had been
  // fresh and goes back to stale, because nothing reports its changes any more.
  expect([...open.keys()]).toEqual(['21', '31', '41', '51'])
  expect(connections()).toEqual({ 11: 'stale', 21: 'fresh', 31: 'fresh', 41: 'fresh', 51: 'fresh' })
})

test('another list begins anew, but keeps what was known and the connections that still count', async () => {
  const { entries, open, connections, activities } = track(11, 21)
  await soon()
  const kept = open.get('11')
  entries.value = [projectEntry(11), projectEntry(12)]
  // The tracker's watcher runs before the next tick, not at the assignment itself.
  await nextTick()
  expect(connections()).toEqual({ 11: 'stale', 12: 'stale' })
  expect(activities.value.get(projectEntry(11).id)?.aggregate).toBeDefined()
  await soon()
  expect(connections()).toEqual({ 11: 'fresh', 12: 'fresh' })
  // Functions are compared by identity, so this fails if the connection of 11 was subscribed to a
  // second time. That of 21 is gone with its project.
  expect([...open]).toEqual([['11', kept]])
})
