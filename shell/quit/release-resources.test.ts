/*
 * Checks the order in which the shell's owners are released and what the closing summary reports.
 * One helper starts a release with the given owners; another builds owners that record each call,
 * so tests can compare sequences or swap in a hanging or failing method.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createResourceRelease, type ReleasableOwners } from './release-resources.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function release(owners: ReleasableOwners) {
  const logger = { info: vi.fn(), warn: vi.fn() }
  const disposeAll = async (reason: string) => ({ reason, disposedCount: 2, failed: [] })
  // The release starts right here, so owners must be prepared before this helper is called.
  const done = createResourceRelease({ owners: () => owners, disposeAll, logger })('quit', { id: 'shutdown-1' })
  const summary = async () => {
    await done
    return logger.info.mock.calls.find(([line]) => line === '[shutdown] Quillstead resources released')?.[1]
  }
  return { done, summary }
}

/** Owners that write down what is asked of them. */
function recordingOwners() {
  const calls: string[] = []
  const note =
    <T>(call: string, value: T) =>
    async () => {
      calls.push(call)
      return value
    }
  const owners = {
    agentRuntimeCommands: {
      disposeArtifactPublications: note('publications', null),
      disposeSharedFileExports: note('exports', null),
      endBackgroundWork: () => void calls.push('background'),
    },
    capabilityReconcilers: [{ close: note('reconciler', null) }, { close: note('reconciler', null) }],
    agentRuntimeDevice: { detach: note('detach', { ready: false }) },
    deviceToolProviders: { close: note('providers', { stopped: false }) },
    browserUse: {
      closeAllBrowserUseSessions: note('sessions', { closed: 3 }),
      flushCheckpoints: note('checkpoints', null),
    },
  } satisfies ReleasableOwners
  return { owners, calls }
}

it('releases publications first, and the device between reconcilers and tool providers', async () => {
  const { owners, calls } = recordingOwners()
  const { done, summary } = release(owners)
  // Results keep the fixed order of the list, not that of completion, and owners that are absent
  // still appear as successful.
  expect((await done).map(({ name }) => name)).toEqual([
    'artifact-publications',
    'shared-file-exports',
    'agent-runtime-device',
    'power-save-blocker',
    'diagnostic-reports',
    'browser-use-sessions',
    'computer-use-overlay',
    'backend-bridge',
    'registered-disposables',
  ])
  expect(calls[0]).toBe('publications')
  // Other releases run side by side with the device's, so only its own calls are compared.
  const ofDevice = calls.filter((call) => ['background', 'reconciler', 'detach', 'providers'].includes(call))
  expect(ofDevice).toEqual(['background', 'reconciler', 'reconciler', 'detach', 'providers'])
  // The device counts as stopped because detach answered ready: false, although the providers
  // report stopped: false.
  expect(await summary()).toEqual({
    shutdownId: 'shutdown-1',
    reason: 'quit',
    closedBrowserSessions: 3,
    disposablesDisposed: 2,
    disposablesFailed: 0,
    agentRuntimeDeviceStopped: true,
    resourceFailures: [],
  })
})

it('flushes browser checkpoints although the publications hang', async () => {
  const { owners, calls } = recordingOwners()
  owners.agentRuntimeCommands.disposeArtifactPublications = () => new Promise<never>(() => {})
  const settled = vi.fn()
  void release(owners).done.then(settled)
  // One millisecond before the 5000 ms head start of the publications ends.
  await vi.advanceTimersByTimeAsync(4999)
  expect(calls).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(calls).toContain('checkpoints')
  // The result includes the publications, so the whole release stays pending; ending that wait is
  // up to the caller's deadline.
  expect(settled).not.toHaveBeenCalled()
})

it('names the failed releases and finishes what depends on none of them', async () => {
  const { owners, calls } = recordingOwners()
  const fail = () => Promise.reject(new Error('stuck'))
  // One failing reconciler rejects the joint wait, so detach is skipped, but the providers are
  // closed in a finally block.
  owners.capabilityReconcilers.push({ close: fail })
  owners.browserUse.closeAllBrowserUseSessions = fail
  const { summary } = release(owners)
  // A failed release yields no value, so the summary falls back to 0 and false.
  expect(await summary()).toMatchObject({
    closedBrowserSessions: 0,
    agentRuntimeDeviceStopped: false,
    resourceFailures: ['agent-runtime-device', 'browser-use-sessions'],
  })
  expect(calls).toContain('providers')
  // Checkpoints are flushed even when closing the sessions fails.
  expect(calls).toContain('checkpoints')
})

it('skips what a failed start never built', async () => {
  const results = await release({}).done
  expect(results.every(({ ok }) => ok)).toBe(true)
})
