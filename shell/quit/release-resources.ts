import { withDeadline } from './deadline.ts'
import type { DisposeAllResult } from './quillstead-disposables.ts'

/** The owners that the shell has built so far. One that a failed start left out is skipped. */
export interface ReleasableOwners {
  agentRuntimeCommands?: {
    disposeArtifactPublications(): Promise<unknown>
    disposeSharedFileExports(): Promise<unknown>
    endBackgroundWork(): void
  } | null
  capabilityReconcilers?: readonly { close(): Promise<unknown> }[]
  agentRuntimeDevice?: { detach(options: { isLast: true }): Promise<{ ready: boolean }> } | null
  deviceToolProviders?: { close(): Promise<{ stopped: boolean }> } | null
  powerSave?: { release(): unknown } | null
  diagnosticReports?: { close(): Promise<unknown> } | null
  diagnosticRecorder?: { close(): Promise<unknown> } | null
  browserUse?: {
    closeAllBrowserUseSessions(options: { preserveCheckpoints: true }): Promise<{ closed: number }>
    flushCheckpoints(): Promise<unknown>
  } | null
  computerUseOverlay?: { destroy(): unknown } | null
  backendBridge?: { close(): Promise<unknown> } | null
}

export interface ResourceReleaseDependencies {
  /** Asked again for each release: a start that hung may go on meanwhile. */
  owners: () => ReleasableOwners
  disposeAll: (reason: string) => Promise<DisposeAllResult>
  logger: Pick<Console, 'info' | 'warn'>
}

export type ReleaseResult<T> = { name: string; ok: true; value: T } | { name: string; ok: false; error: unknown }

/** Resolves when every release has settled; a failure stops none of the others. */
export type ReleaseResources = (
  reason?: string,
  context?: { id?: string },
) => Promise<readonly ReleaseResult<unknown>[]>

/**
 * Publications go first, while the device's content client can still see that they were cancelled. But when they
 * hang, the others must not lose the time that they need before the process is ended.
 */
const PUBLICATIONS_HEAD_START_MS = 5000

export function createResourceRelease({ owners, disposeAll, logger }: ResourceReleaseDependencies): ReleaseResources {
  return async function releaseQuillsteadResources(reason = 'quit', { id: shutdownId = '' } = {}) {
    async function settleResource<T>(name: string, release: () => T | Promise<T>): Promise<ReleaseResult<T>> {
      const startedAt = performance.now()
      const elapsedMs = () => Math.round(performance.now() - startedAt)
      logger.info('[shutdown] resource cleanup started', { shutdownId, name })
      try {
        const value = await release()
        logger.info('[shutdown] resource cleanup completed', { shutdownId, name, elapsedMs: elapsedMs() })
        return { name, ok: true, value }
      } catch (error) {
        const message = error instanceof Error ? error.message : String(error)
        logger.warn('[shutdown] resource cleanup failed', { shutdownId, name, elapsedMs: elapsedMs(), error: message })
        return { name, ok: false, error }
      }
    }

    const publications = settleResource('artifact-publications', () =>
      owners().agentRuntimeCommands?.disposeArtifactPublications(),
    )
    await withDeadline(publications, PUBLICATIONS_HEAD_START_MS)

    const device = settleResource('agent-runtime-device', () => letGoOfDevice(owners()))
    const browserSessions = settleResource('browser-use-sessions', () => closeBrowserSessions(owners()))
    const disposables = settleResource('registered-disposables', () => disposeAll(reason))
    const results = await Promise.all([
      publications,
      settleResource('shared-file-exports', () => owners().agentRuntimeCommands?.disposeSharedFileExports()),
      device,
      settleResource('power-save-blocker', () => owners().powerSave?.release()),
      settleResource('diagnostic-reports', () => closeDiagnostics(owners())),
      browserSessions,
      settleResource('computer-use-overlay', () => owners().computerUseOverlay?.destroy()),
      settleResource('backend-bridge', () => owners().backendBridge?.close()),
      disposables,
    ])

    const disposed = valueOf(await disposables)
    logger.info('[shutdown] Quillstead resources released', {
      shutdownId,
      reason,
      closedBrowserSessions: valueOf(await browserSessions) ?? 0,
      disposablesDisposed: disposed?.disposedCount ?? 0,
      disposablesFailed: disposed?.failed.length ?? 0,
      agentRuntimeDeviceStopped: valueOf(await device) ?? false,
      resourceFailures: results.filter(({ ok }) => !ok).map(({ name }) => name),
    })
    return results
  }
}

/**
 * The device process and its terminals run on; the tool providers live in the foreground only and end in any case.
 * Background work and the reconcilers go first, so that nothing begins anew and no reload is cut off. Answers whether
 * anything stopped.
 */
async function letGoOfDevice(owners: ReleasableOwners): Promise<boolean> {
  let detached = false
  let providersStopped = false
  try {
    owners.agentRuntimeCommands?.endBackgroundWork()
    await Promise.all((owners.capabilityReconcilers ?? []).map((reconciler) => reconciler.close()))
    const status = await owners.agentRuntimeDevice?.detach({ isLast: true })
    detached = status ? !status.ready : false
  } finally {
    const closed = await owners.deviceToolProviders?.close()
    providersStopped = closed?.stopped ?? false
  }
  return detached || providersStopped
}

async function closeBrowserSessions({ browserUse }: ReleasableOwners): Promise<number> {
  if (!browserUse) return 0
  try {
    const { closed } = await browserUse.closeAllBrowserUseSessions({ preserveCheckpoints: true })
    return closed
  } finally {
    await browserUse.flushCheckpoints()
  }
}

async function closeDiagnostics({ diagnosticReports, diagnosticRecorder }: ReleasableOwners): Promise<void> {
  try {
    await diagnosticReports?.close()
  } finally {
    await diagnosticRecorder?.close()
  }
}

function valueOf<T>(result: ReleaseResult<T>): T | undefined {
  return result.ok ? result.value : undefined
}
