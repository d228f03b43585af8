import { randomInt } from 'node:crypto'
import type { HostApp, HostWindow } from '../host/desktop-host.ts'
import { TIMED_OUT, withDeadline } from './deadline.ts'
import { type ErrorSummary, summarizeError } from './error-summary.ts'

export interface AppLifecycleOptions {
  app: Pick<HostApp, 'on' | 'quit' | 'exit' | 'refuseLaunches'>
  createMainWindow: () => HostWindow
  getWindows: () => readonly HostWindow[]
  focusWindow?: (window: HostWindow) => unknown
  releaseResources: (reason: string, context: ShutdownContext) => Promise<unknown>
  /** The whole start-up, as far as it has begun. Owners that it is still building are complete before their release. */
  waitForStartup?: () => Promise<unknown> | undefined
  /** Until what pages have begun is with the owners that finish it. */
  waitForPages?: () => Promise<unknown>
  startupDrainTimeoutMs?: number
  resourceCleanupTimeoutMs?: number
  process?: ProcessReference
  logger?: Pick<Console, 'info' | 'warn' | 'error'>
  createShutdownId?: () => string
}

export interface AppLifecycle {
  /** Brings the first live window forward, or creates one. */
  openMainWindow(): HostWindow
  /** Releases what the shell holds, once: later calls share the first one's promise. The process goes on. */
  shutdown(reason?: string, metadata?: ShutdownMetadata): Promise<void>
}

export interface ShutdownMetadata {
  error?: ErrorSummary | Record<string, never>
  stream?: string
}

export interface ShutdownContext extends ShutdownMetadata {
  id: string
  reason: string
  startedAt: string
  cleanupTimedOut?: boolean
  cleanupTimeoutMs?: number
}

/** What the lifecycle needs of Node's `process`. */
export interface ProcessReference {
  exitCode?: unknown
  on(event: string, listener: (detail: unknown) => void): unknown
  stdin?: StandardStream
  stdout?: StandardStream
  stderr?: StandardStream
  /** Ends the process without exit handlers and without waiting for worker threads. */
  reallyExit?(code: number): void
  exit?(code: number): void
}

interface StandardStream {
  on?(event: 'error', listener: (error: Error) => void): unknown
}

const SIGNAL_EXIT_CODES = { SIGHUP: 129, SIGINT: 130, SIGTERM: 143 }

/** Turns every way out of the shell into one termination: wait for the start, release the owners, end the process. */
export function installQuillsteadAppLifecycle({
  app,
  createMainWindow,
  getWindows,
  focusWindow = (window) => window.focus(),
  releaseResources,
  waitForStartup,
  waitForPages = async () => {},
  startupDrainTimeoutMs = 30_000,
  resourceCleanupTimeoutMs = 20_000,
  process: shellProcess = process,
  logger = console,
  createShutdownId = newShutdownId,
}: AppLifecycleOptions): AppLifecycle {
  let context: ShutdownContext | undefined
  let shuttingDown: Promise<void> | undefined
  let terminationRequested = false
  let shutdownCompleted = false

  function openMainWindow(): HostWindow {
    const window = liveWindows()[0]
    if (!window) return createMainWindow()
    focusWindow(window)
    return window
  }

  function liveWindows(): HostWindow[] {
    return getWindows().filter((window) => !window.isDestroyed())
  }

  function shutdown(reason = 'quit', metadata: ShutdownMetadata = {}): Promise<void> {
    shuttingDown ??= cleanUp({
      id: createShutdownId(),
      reason,
      startedAt: new Date().toISOString(),
      ...metadata,
    })
    return shuttingDown
  }

  async function cleanUp(current: ShutdownContext): Promise<void> {
    context = current
    logger.info('[shutdown] Quillstead cleanup started', current)
    app.refuseLaunches()
    await drainStartup()
    await waitForPages()
    const outcome = await withDeadline(releaseResources(current.reason, current), resourceCleanupTimeoutMs)
    if (outcome === TIMED_OUT) {
      current.cleanupTimedOut = true
      current.cleanupTimeoutMs = resourceCleanupTimeoutMs
      const details = { context: current, timeoutMs: resourceCleanupTimeoutMs }
      logger.warn('[shutdown] Quillstead resource cleanup timed out; forcing application exit', details)
      return
    }
    logger.info('[shutdown] Quillstead cleanup completed', current)
  }

  async function drainStartup(): Promise<void> {
    try {
      const startup = waitForStartup?.()
      if (!startup || (await withDeadline(startup, startupDrainTimeoutMs)) !== TIMED_OUT) return
      const details = { timeoutMs: startupDrainTimeoutMs }
      logger.warn('[shutdown] Quillstead startup drain timed out; continuing cleanup', details)
    } catch (error) {
      logger.warn('[shutdown] Quillstead startup settled with failure before cleanup', summarize(error))
    }
  }

  /** Only the first request counts, its exit code too. */
  function requestProcessTermination(reason: string, exitCode: number, metadata?: ShutdownMetadata): void {
    if (terminationRequested) return
    terminationRequested = true
    void shutdown(reason, metadata)
      .catch((error) => {
        logger.warn('[shutdown] Quillstead cleanup failed', { context, error: summarize(error) })
      })
      .finally(() => terminateProcess(exitCode))
  }

  function terminateProcess(exitCode: number): void {
    shutdownCompleted = true
    try {
      logger.info('[shutdown] Quillstead exit transition started', { context, exitCode })
      liveWindows().forEach(destroyWindow)
    } finally {
      // The window host's own exit waits for its worker threads, which the system's key store can block.
      if (shellProcess.reallyExit) shellProcess.reallyExit(exitCode)
      else if (shellProcess.exit) shellProcess.exit(exitCode)
      else app.exit(exitCode)
    }
  }

  function destroyWindow(window: HostWindow): void {
    try {
      window.destroy()
    } catch (error) {
      const details = { context, error: summarize(error) }
      logger.warn('[shutdown] Quillstead window destroy failed during exit', details)
    }
  }

  function onStreamError(stream: string, error: Error): void {
    if (!('code' in error) || error.code !== 'EIO') return
    // The log goes to these streams: a line for each error would bring the next one.
    if (terminationRequested) return
    const metadata = { stream, error: summarizeError(error) }
    logger.warn('[shutdown] stdio EIO detected', metadata)
    requestProcessTermination('stdio:EIO', 1, metadata)
  }

  app.on('activate', () => void openMainWindow())
  app.on('all-windows-closed', () => app.quit())
  app.on('before-quit', (event) => {
    if (shutdownCompleted) return
    event.preventDefault()
    const { exitCode } = shellProcess
    requestProcessTermination('before-quit', Number.isInteger(exitCode) ? Number(exitCode) : 0)
  })

  for (const [signal, exitCode] of Object.entries(SIGNAL_EXIT_CODES)) {
    shellProcess.on(signal, () => requestProcessTermination(signal, exitCode))
  }
  shellProcess.on('uncaughtException', (error) => {
    logger.error('[shutdown] uncaught exception', summarize(error))
    requestProcessTermination('uncaughtException', 1, { error: summarize(error) })
  })
  shellProcess.on('unhandledRejection', (error) => {
    logger.error('[shutdown] unhandled rejection', summarize(error))
    requestProcessTermination('unhandledRejection', 1, { error: summarize(error) })
  })
  for (const name of ['stdin', 'stdout', 'stderr'] as const) {
    shellProcess[name]?.on?.('error', (error) => onStreamError(name, error))
  }
  shellProcess.on('exit', () => {
    if (shutdownCompleted || shuttingDown) return
    try {
      logger.warn('[shutdown] process exit observed before Quillstead cleanup completed')
    } catch {
      // Nobody is left to be told.
    }
  })

  return { openMainWindow, shutdown }
}

function summarize(error: unknown): ErrorSummary | Record<string, never> {
  return error === undefined || error === null ? {} : summarizeError(error)
}

function newShutdownId(): string {
  const random = Array.from({ length: 6 }, () => randomInt(36).toString(36)).join('')
  return `shutdown-${Date.now().toString(36)}-${random}`
}
