/*
 * Drives useOpenProject through lost connections. The open helper runs it in an effect scope of
 * its own with a mocked project lookup, and its acquire hands out connections whose stopped
 * promise a test resolves through stops. Resolving one starts a reconnect, and what the lookup
 * then gives decides whether the phase ends as ready or paused. Each test ends the scope itself,
 * which closes the project and removes the typing listeners from the window.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, watch } from 'vue'
import type { ProjectDirectoryEntry } from '../hosted/cloud/collaboration-service-client.ts'
import { CollaborationServiceError } from '../hosted/cloud/collaboration-service-error.ts'
import { sampleDrafts } from '../drafts/project-drafts.fixture.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'
import { projectEntry } from '../project-entry.fixture.ts'
import { useOpenProject } from './use-open-project.ts'

function open() {
  const project = vi.fn(async (): Promise<ProjectDirectoryEntry> => projectEntry(1))
  /** Ends the connections, one after the other. */
  const stops: (() => void)[] = []
  const scope = effectScope()
  const opened = scope.run(() =>
    useOpenProject({
      drafts: sampleDrafts(),
      metadata: { project },
      prepareConnection: async () => {},
      async acquire() {
        const { promise: stopped, resolve } = Promise.withResolvers<void>()
        stops.push(resolve)
        return { port: { stopped } as SharedProjectConnection, release() {} }
      },
      onOpened() {},
      onInterrupted() {},
    }),
  )!
  return { ...opened, project, stops, end: () => scope.stop() }
}

test('a project that was given up comes back with the network', async () => {
  const { openById, phase, project, stops, end } = open()
  await openById(projectEntry(1).id)
  // Status 401 ends the tries after the first but leaves hasNoAccess false, so the online event
  // may still start a retry.
  project.mockRejectedValueOnce(new CollaborationServiceError('loginOver', { status: 401 }))
  stops[0]!()
  await vi.waitFor(() => expect(phase.value).toBe('paused'))
  window.dispatchEvent(new Event('online'))
  await vi.waitFor(() => expect(phase.value).toBe('ready'))
  end()
})

test.each([
  ['ended', 404, true],
  ['unavailable', 0, false],
] as const)('only what could come back may be connected to again: %s', async (failure, status, isOver) => {
  const { openById, phase, hasNoAccess, project, stops, end } = open()
  await openById(projectEntry(1).id)
  project.mockRejectedValue(new CollaborationServiceError(failure, { status }))
  vi.useFakeTimers()
  stops[0]!()
  // Status 0 uses up all five tries with waits of 1, 2, 4 and 8 seconds, for which 60 seconds are
  // ample. Status 404 pauses after one.
  await vi.advanceTimersByTimeAsync(60_000)
  vi.useRealTimers()
  expect(phase.value).toBe('paused')
  expect(hasNoAccess.value).toBe(isOver)
  window.dispatchEvent(new Event('focus'))
  await Promise.resolve()
  expect(phase.value).toBe(isOver ? 'paused' : 'reconnecting')
  end()
})

test('that a connection is being mended is told only when it takes longer than a moment', async () => {
  const { openById, phase, isLost, project, stops, end } = open()
  await openById(projectEntry(1).id)
  const told: unknown[] = []
  const stop = watch([phase, isLost], ([now, isTold]) => told.push([now, isTold]), { flush: 'sync' })
  vi.useFakeTimers()
  stops[0]!()
  await vi.advanceTimersByTimeAsync(1)
  // This lookup takes 500 ms, long enough for isLost to turn true before the connection is back,
  // whereas the first one was mended within the 1 ms above.
  project.mockReturnValueOnce(new Promise((resolve) => setTimeout(() => resolve(projectEntry(1)), 500)))
  stops[1]!()
  await vi.advanceTimersByTimeAsync(1000)
  // A revoked project becomes a 404, which pauses without another try, so isLost turns true
  // together with the phase.
  project.mockResolvedValue({ ...projectEntry(1), status: 'revoked' })
  stops[2]!()
  await vi.advanceTimersByTimeAsync(1000)
  vi.useRealTimers()
  expect(told).toEqual([
    ['reconnecting', false],
    ['ready', false],
    ['reconnecting', false],
    ['reconnecting', true],
    ['ready', false],
    ['reconnecting', false],
    ['paused', true],
  ])
  stop()
  end()
})

test('whoever writes goes on writing while another connection takes over, and nothing changes before they pause', async () => {
  const { openById, current, phase, stops, end } = open()
  await openById(projectEntry(1).id)
  vi.useFakeTimers()
  const type = () => window.dispatchEvent(new Event('input'))
  type()
  stops[0]!()
  for (let letters = 0; letters < 5; letters++) {
    await vi.advanceTimersByTimeAsync(500)
    // The second connection has been acquired by now, but an input every 500 ms leaves no full
    // second of quiet. The last one comes at 2500 ms, so the takeover happens at 3500.
    expect([current.value?.connection, phase.value]).toEqual([1, 'reconnecting'])
    type()
  }
  await vi.advanceTimersByTimeAsync(1000)
  vi.useRealTimers()
  expect([current.value?.connection, phase.value]).toEqual([2, 'ready'])
  end()
})

test('a project that could not be reached is connected to anew when it is chosen again', async () => {
  const { openById, phase, project, stops, hasNoAccess, end } = open()
  await openById(projectEntry(1).id)
  project.mockRejectedValueOnce(new CollaborationServiceError('noAccess', { status: 404 }))
  stops[0]!()
  await vi.waitFor(() => expect(hasNoAccess.value).toBe(true))
  // The project is still the current one, so this leads to the reconnector's retry with five new
  // tries, although hasNoAccess keeps the poller from retrying by itself.
  await openById(projectEntry(1).id)
  await vi.waitFor(() => expect([phase.value, hasNoAccess.value]).toEqual(['ready', false]))
  end()
})
