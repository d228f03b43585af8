import type { DesktopBridgeEvent } from '@quillstead/types/desktop-bridge'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { InvokeCommand } from '../../../agent-runtime/port/device-commands.ts'
import { watchMcpSnapshots } from './mcp-watch.ts'

const REVISIONS = { snapshotRevision: 1n, inventoryRevision: 0n, transportRevision: 1n, observationRevision: 1n }
const SNAPSHOT = { server: { name: 'press', revision: 1n }, instanceId: '0'.repeat(32), ...REVISIONS }

test('pauses grow while there is no news, and what others are told is ignored', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const begun = Date.now()
  const attempts: number[] = []
  const released: string[] = []
  let tell: (payload: object) => void
  const invoke = (async (command: string, { subscriptionId }: { subscriptionId: string }) => {
    const news = { kind: 'snapshot', snapshot: SNAPSHOT }
    if (command === 'agent_runtime_mcp_watch') {
      const id = `watch-${attempts.push(Date.now() - begun)}`
      // Too early: nobody knows yet whose it is.
      tell({ ...news, subscriptionId: id })
      return { subscriptionId: id }
    }
    if (command === 'agent_runtime_mcp_unwatch') {
      released.push(subscriptionId)
      throw new Error('The shell has let go of it already')
    }
    tell({ ...news, subscriptionId: 'of another page' })
    if (attempts.length === 5) tell({ ...news, subscriptionId })
    tell({ subscriptionId, kind: 'error', error: { code: 'UNAVAILABLE' } })
    return {}
  }) as InvokeCommand

  const aborted = new AbortController()
  const onSnapshot = vi.fn()
  const onError = vi.fn()
  const watching = watchMcpSnapshots(
    {
      invoke,
      async listen(_, handler) {
        tell = (payload) => handler({ payload } as DesktopBridgeEvent)
        return () => {}
      },
      runtime: { getSnapshot: () => ({ state: 'ready' }) as never, ensureControlPlaneReadyForRead: vi.fn() },
    },
    'press',
    { signal: aborted.signal, onSnapshot, onError },
  )
  await vi.advanceTimersByTimeAsync(250 + 500 + 1000 + 2000 + 250 + 100)
  expect(attempts).toEqual([0, 250, 750, 1750, 3750, 4000])
  expect(onSnapshot).toHaveBeenCalledOnce()
  expect(onError).toHaveBeenCalledTimes(6)
  expect(onError).toHaveBeenLastCalledWith(expect.objectContaining({ code: 'UNAVAILABLE' }))
  aborted.abort()
  await watching
  expect(released).toHaveLength(6)
  expect(onError).toHaveBeenCalledTimes(6)
})
