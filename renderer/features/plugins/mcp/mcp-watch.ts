import type { DesktopBridgeEvent } from '@quillstead/types/desktop-bridge'
import type { InvokeCommand } from '../../../agent-runtime/port/device-commands.ts'
import { codeOf, memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import { abortableDelay } from '../../../shell/support/abortable-delay.ts'
import { ensureProductReadable, type ReadGate } from '../read-gate.ts'
import { decodeMcpSnapshot, type McpManagementSnapshot } from './mcp-records.ts'

/** Who wants to know how a server is. */
export interface McpWatcher {
  readonly signal: AbortSignal
  onSnapshot(snapshot: McpManagementSnapshot): void
  /** News have stopped for the moment. With RESOURCE_NOT_FOUND there is no such server any more, and it is over. */
  onError(error: Error): void
}

export interface McpWatchDependencies {
  invoke: InvokeCommand
  /** Answers how to stop listening. */
  listen(event: string, handler: (event: DesktopBridgeEvent) => void): Promise<() => void>
  runtime: ReadGate
}

const SNAPSHOT_EVENT = 'agent-runtime-mcp-snapshot'
const MIN_PAUSE_MS = 250
const MAX_PAUSE_MS = 10_000

/** Watches until the signal aborts or the server is gone, and begins anew whenever the news stop. */
export async function watchMcpSnapshots(
  dependencies: McpWatchDependencies,
  name: string,
  { signal, onSnapshot, onError }: McpWatcher,
): Promise<void> {
  let pauseMs = MIN_PAUSE_MS
  while (!signal.aborted) {
    try {
      await runMcpWatchAttempt(dependencies, name, signal, (snapshot) => {
        pauseMs = MIN_PAUSE_MS
        onSnapshot(snapshot)
      })
      if (signal.aborted) return
      throw new Error('MCP snapshot stream closed')
    } catch (failure) {
      if (signal.aborted) return
      onError(failure instanceof Error ? failure : new Error(String(failure)))
      if (codeOf(failure) === 'RESOURCE_NOT_FOUND') return
    }
    await abortableDelay(pauseMs, signal)
    pauseMs = Math.min(MAX_PAUSE_MS, pauseMs * 2)
  }
}

/** Resolves when the shell ends the news or the signal aborts. */
async function runMcpWatchAttempt(
  { invoke, listen, runtime }: McpWatchDependencies,
  name: string,
  signal: AbortSignal,
  onSnapshot: (snapshot: McpManagementSnapshot) => void,
): Promise<void> {
  await ensureProductReadable(runtime, 'mcp_product', 'watch')
  if (signal.aborted) return
  const ended = Promise.withResolvers<void>()
  // It may fail before anybody waits for it.
  ended.promise.catch(() => {})
  const abort = () => ended.resolve()
  signal.addEventListener('abort', abort, { once: true })

  let subscriptionId: string | undefined
  // Nothing is missed by whoever listens first.
  const stopListening = await listen(SNAPSHOT_EVENT, ({ payload }) => {
    if (subscriptionId === undefined || signal.aborted || memberOf(payload, 'subscriptionId') !== subscriptionId) return
    const kind = memberOf(payload, 'kind')
    const snapshot = memberOf(payload, 'snapshot')
    if (kind === 'closed') ended.resolve()
    if (kind === 'error') {
      const code = codeOf(memberOf(payload, 'error'))
      ended.reject(Object.assign(new Error('MCP snapshot subscription failed'), { code }))
    }
    if (kind !== 'snapshot' || !snapshot) return
    try {
      onSnapshot(decodeMcpSnapshot(snapshot))
    } catch (error) {
      ended.reject(error)
    }
  })
  try {
    const answer = await invoke('agent_runtime_mcp_watch', { name })
    subscriptionId = answer.subscriptionId
    if (signal.aborted) return
    await invoke('agent_runtime_mcp_activate_watch', answer)
    await ended.promise
  } finally {
    stopListening()
    signal.removeEventListener('abort', abort)
    // The shell has let go of it already when it was the one that ended it.
    if (subscriptionId !== undefined) await invoke('agent_runtime_mcp_unwatch', { subscriptionId }).catch(() => {})
  }
}
