/*
 * Puts off registering the deep link protocol, the dock icon, the application menu and the loading
 * of further code until the start is over. Two signals, in either order, each set a flag and try
 * to schedule; the one that completes the pair queues the work with setImmediate, and later ones
 * do nothing. The integrations run one after the other and are timed for the log.
 */
import type { DeepLinkRegistration } from '../windows/deep-links.ts'
import { stopwatch } from '../tracing/timing.ts'
import { loadProductCode } from './neighbours.ts'

export interface DesktopIntegrationDependencies {
  registerExternalDeepLinkProtocol(): DeepLinkRegistration
  applyDesktopDockIcon(): boolean
  installApplicationMenu(): void
  loadAhead?(): Promise<void>
  isDev: boolean
  env: NodeJS.ProcessEnv
  logger: Pick<Console, 'info' | 'warn'>
}

export interface DesktopIntegrations {
  /** A page of the application has become usable. */
  shellIsInteractive(): void
  /** The start of the device's local core has ended, well or not. */
  deviceCoreHasSettled(): void
}

/** What the user doesn't wait for: it is done once, when both the page and the device have had their turn. */
export function createDesktopIntegrations(dependencies: DesktopIntegrationDependencies): DesktopIntegrations {
  const { isDev, env, logger, loadAhead = loadProductCode } = dependencies
  const seen = { interactivePage: false, settledCore: false }
  let isScheduled = false

  function scheduleDesktopIntegrationsAfterCoreReadiness(): void {
    if (isScheduled || !seen.interactivePage || !seen.settledCore) return
    // Never reset, so a failed run is logged but not repeated.
    isScheduled = true
    setImmediate(() => {
      const elapsed = stopwatch()
      try {
        const result = installDesktopIntegrationsAfterShell()
        logger.info('[startup] deferred desktop integrations converged', { elapsedMs: elapsed(), ...result })
      } catch (error) {
        logger.warn('[startup] deferred desktop integrations failed', error)
      }
      // Outside the try block, so the code is loaded ahead even when an integration has failed.
      loadAhead().catch((error) => logger.warn('[startup] code could not be loaded ahead', error))
    })
  }

  function installDesktopIntegrationsAfterShell(): object {
    // A throw here skips the steps below it, and the caller logs it.
    const [deepLink, deepLinkElapsedMs] = measured(dependencies.registerExternalDeepLinkProtocol)
    const [dockIcon, dockIconElapsedMs] = measured(applyDockIcon)
    const [, applicationMenuElapsedMs] = measured(dependencies.installApplicationMenu)
    return { installed: true, deepLink, deepLinkElapsedMs, dockIcon, dockIconElapsedMs, applicationMenuElapsedMs }
  }

  /** An installed application has its icon from its bundle. */
  function applyDockIcon(): { applied: boolean; reason?: string } {
    if (!isDev) return { applied: false, reason: 'bundle-owned' }
    // Has to be exactly '1': unset, 'true' or '0' leave the icon alone.
    if (env.QUILLSTEAD_APPLY_RUNTIME_DOCK_ICON !== '1') return { applied: false, reason: 'development-disabled' }
    dependencies.applyDesktopDockIcon()
    return { applied: true }
  }

  return {
    shellIsInteractive() {
      seen.interactivePage = true
      scheduleDesktopIntegrationsAfterCoreReadiness()
    },
    deviceCoreHasSettled() {
      seen.settledCore = true
      scheduleDesktopIntegrationsAfterCoreReadiness()
    },
  }
}

function measured<T>(run: () => T): [result: T, elapsedMs: number] {
  const elapsed = stopwatch()
  // The elements are evaluated from left to right, so the time is read after the run has returned.
  return [run(), elapsed()]
}
