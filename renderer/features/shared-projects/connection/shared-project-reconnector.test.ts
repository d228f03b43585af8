/*
 * Tests how SharedProjectReconnector replaces a lost connection: how often it tries, when its
 * attempts are renewed and when it gives up. Each test adopts a project with an open lease, ends
 * that lease and moves fake time forward, then reads the recorded phases and calls.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProjectDirectoryEntry } from '../hosted/cloud/collaboration-service-client.ts'
import { projectEntry } from '../project-entry.fixture.ts'
import { type ConnectionPhase, SharedProjectReconnector } from './shared-project-reconnector.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Calling stop settles port.stopped, which is how a test ends the connection; release records
 * whether the lease was given back.
 */
function openLease() {
  const { promise: stopped, resolve: stop } = Promise.withResolvers<void>()
  return { port: { stopped }, release: vi.fn<() => void>(), stop }
}

/** An adopted project, whose connections are opened as `acquire` says. */
function adopt() {
  const phases: ConnectionPhase[] = []
  // Fails unless a test queues another result, so every attempt without one is used up.
  const acquire = vi.fn(async (): Promise<ReturnType<typeof openLease>> => {
    throw new Error('The home is offline')
  })
  const resolve = vi.fn(async (): Promise<ProjectDirectoryEntry> => projectEntry(1))
  const failures: unknown[] = []
  const reconnector = new SharedProjectReconnector({
    resolve,
    acquire,
    ready: () => {},
    phase(phase, error) {
      phases.push(phase)
      if (error) failures.push(error)
    },
  })
  const first = openLease()
  reconnector.adopt(projectEntry(1), first)
  // Drops the phases reported while adopting, so the tests see only what follows the loss.
  phases.length = 0
  return { reconnector, first, phases, acquire, resolve, failures }
}

test('gives up after five attempts, and begins anew when asked to', async () => {
  const { reconnector, first, phases, acquire, failures } = adopt()
  first.stop()
  // One millisecond before the fifth attempt, four have been made. The retry here must not renew
  // the count: the fifth attempt still ends in paused, and only its error is reported.
  await vi.advanceTimersByTimeAsync(14_999)
  expect(first.release).toHaveBeenCalledOnce()
  expect(acquire).toHaveBeenCalledTimes(4)
  reconnector.retry()
  await vi.advanceTimersByTimeAsync(1)
  expect(acquire).toHaveBeenCalledTimes(5)
  expect(phases).toEqual(['reconnecting', 'paused'])
  expect(failures).toMatchObject([{ message: 'The home is offline' }])

  acquire.mockResolvedValueOnce(openLease())
  reconnector.retry()
  await vi.advanceTimersByTimeAsync(0)
  expect(phases.slice(2)).toEqual(['reconnecting', 'ready'])
})

test('attempts come back only to a connection that lasts', async () => {
  const { first, acquire } = adopt()
  const [second, third] = [openLease(), openLease()]
  acquire.mockRejectedValueOnce(new Error('Busy')).mockResolvedValueOnce(second)
  first.stop()
  await vi.advanceTimersByTimeAsync(1000)
  second.stop()
  await vi.advanceTimersByTimeAsync(60_000)
  // The second connection came on attempt two and ended at once, so only three attempts were left:
  // 2 + 3 = 5.
  expect(acquire).toHaveBeenCalledTimes(5)

  const other = adopt()
  other.acquire.mockRejectedValueOnce(new Error('Busy')).mockResolvedValueOnce(third)
  other.first.stop()
  // The third connection opens after 1000 ms and so lasts 30,000 ms before it stops. That renews
  // all five attempts: 2 + 5 = 7.
  await vi.advanceTimersByTimeAsync(31_000)
  third.stop()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(other.acquire).toHaveBeenCalledTimes(7)
})

test('a project that has been stopped is given up at once', async () => {
  const { first, phases, acquire, resolve } = adopt()
  // The project is looked up before a connection is opened, so the revoked status ends the matter
  // without any call to acquire.
  resolve.mockResolvedValue(projectEntry(1, { status: 'revoked' }))
  first.stop()
  await vi.advanceTimersByTimeAsync(0)
  expect(phases).toEqual(['reconnecting', 'paused'])
  expect(acquire).not.toHaveBeenCalled()
})

test('whoever leaves hears of nothing more, and a connection that comes late is closed', async () => {
  const { reconnector, first, phases, acquire } = adopt()
  const late = openLease()
  const opening = Promise.withResolvers<typeof late>()
  acquire.mockReturnValueOnce(opening.promise)
  first.stop()
  // Lets the reconnector reach the pending acquire, so that close falls in the middle of an
  // attempt.
  await vi.advanceTimersByTimeAsync(0)
  reconnector.close()
  opening.resolve(late)
  await vi.advanceTimersByTimeAsync(60_000)
  // Nobody is left to use the late lease, so it has to be released, and no ready phase may follow
  // closed.
  expect(late.release).toHaveBeenCalledOnce()
  expect(phases).toEqual(['reconnecting', 'closed'])
})
