/*
 * Opens the application's windows and leads the first one through the start. Every window gets its
 * options, shortcut and navigation guard from one function, but only those from createMainWindow
 * are registered with the window manager. The first window also emits the startup trace and, while
 * a probe is enabled, ends the application when its load fails or takes too long. Listeners are
 * attached before the load begins, so that its end can't be missed.
 */
import { eventChannel, LINK_OUT_EVENT } from '../bridge/channels.ts'
import type { HostWindow, HostWindows } from '../host/desktop-host.ts'
import type { NavigationGuard } from './navigation-guard.ts'
import { cascadeQuillsteadWindowBounds, focusQuillsteadWindow, type QuillsteadWindowManager } from './window-manager.ts'
import { installQuillsteadWindowShortcuts } from './window-shortcuts.ts'

export interface MainWindowDependencies {
  windows: Pick<HostWindows, 'create'>
  windowManager: QuillsteadWindowManager
  navigationGuard: NavigationGuard
  appName: string
  channel: string
  isMac: boolean
  /** The text of the script that gives pages the bridge. */
  pageScript: string
  /** Null shows the page build. */
  developmentServerUrl: string | null
  desktopWindowIconOptions(): { icon?: string }
  bindHostWindow(window: HostWindow): void
  flushPendingExternalDeepLinks(): void
  emitStartupTrace(event: RendererLoadedTrace): void
  conversationProbe: {
    enabled: boolean
    rendererUrl(baseUrl: string): string
    rendererLoaded(window: HostWindow): Promise<unknown>
  }
  baselineProbe: {
    enabled: boolean
    rendererReady(metadata: { channel: string; width: number; height: number }): unknown
  }
  /** Returns at once unless the baseline probe is enabled. */
  waitForVNextRendererReady(window: HostWindow): Promise<void>
  /** Ends the application with exit code 1. */
  quitAsFailed(): void
  logger: Pick<Console, 'error'>
}

export interface RendererLoadedTrace {
  component: 'desktop-renderer-loaded'
  generation: 1
  state: 'ready'
  startedAtMs: number
  blocking: true
}

export interface MainWindowOpener {
  /** Brings an open window forward, or opens one. `forceNew` always opens one. */
  createMainWindow(options?: { forceNew?: boolean }): HostWindow
}

/**
 * Applies only to a first window that a probe measures; other windows may load for as long as they
 * need.
 */
const FIRST_LOAD_DEADLINE_MS = 30_000

export function createMainWindowOpener(dependencies: MainWindowDependencies): MainWindowOpener {
  const { windowManager, conversationProbe, baselineProbe, developmentServerUrl, logger } = dependencies

  function createMainWindow({ forceNew = false } = {}): HostWindow {
    const preferred = windowManager.getPreferred()
    if (preferred && !forceNew) {
      focusQuillsteadWindow(preferred)
      return preferred
    }
    // True whenever no live window is left, not just once per run: a window opened after all
    // others have closed leads a start again and emits another trace.
    const primary = preferred === null
    const createdAtMs = Date.now()
    const window = createGuardedWindow(preferred)
    // Windows that pages ask for skip this step, so the manager neither counts them nor brings
    // them forward.
    windowManager.register(window, { primary })
    if (conversationProbe.enabled) logPageErrors(window)
    const isMeasured = primary && (conversationProbe.enabled || baselineProbe.enabled)
    if (isMeasured) endIfStuck(window)
    if (primary) whenFirstLoaded(window, () => leadStart(window, createdAtMs))
    // After every load, so that a link that came during a reload isn't stuck.
    window.page.on('load-finished', dependencies.flushPendingExternalDeepLinks)
    dependencies.bindHostWindow(window)

    const url = conversationProbe.rendererUrl(developmentServerUrl ?? 'quillstead://app/')
    // Comes after the listeners above. Without a measurement a failed load is only logged and the
    // window stays open.
    load(window, url, isMeasured ? dependencies.quitAsFailed : undefined)
    if (primary && developmentServerUrl && !isMeasured) {
      window.page.openDevTools({ detached: true })
    }
    return window
  }

  /** Every window of the application comes from here, those that its pages ask for too. */
  function createGuardedWindow(source: HostWindow | null, shows: 'application' | 'file' = 'application'): HostWindow {
    // A source at 100, 80 puts the new window at 132, 112 with the same size; without one there is
    // no position, only 1440 by 960. Spreading false adds no key, so insetControls is absent off
    // the Mac.
    const window = dependencies.windows.create({
      ...cascadeQuillsteadWindowBounds(source?.bounds(), { width: 1440, height: 960 }),
      minWidth: 1040,
      minHeight: 720,
      title: dependencies.appName,
      backgroundColor: '#ffffff',
      ...(dependencies.isMac && { insetControls: { x: 14, y: 14 } }),
      ...dependencies.desktopWindowIconOptions(),
      pageScript: dependencies.pageScript,
      spellcheck: true,
      backgroundThrottling: false,
    })
    // The keys work in windows that show a file as well. The new window then cascades from the
    // manager's preferred window, which may be another than this one.
    installQuillsteadWindowShortcuts(window, { openNewWindow: () => createMainWindow({ forceNew: true }) })
    const { protectFileNavigation, protectMainWindowNavigation } = dependencies.navigationGuard
    // A file gets no means to open windows, only to ask. An application page can, and each window
    // it opens passes through this function again, so the guard follows to any depth.
    if (shows === 'file') protectFileNavigation(window.page, askInApplication)
    else protectMainWindowNavigation(window.page, (url, wanted) => load(createGuardedWindow(window, wanted), url))
    return window
  }

  /** Where a file is shown alone, no page of the application could ask. */
  function askInApplication(url: string): void {
    const window = windowManager.getPreferred()
    // With no live application window the focus answers false and the address is dropped.
    if (focusQuillsteadWindow(window)) window?.page.send(eventChannel(LINK_OUT_EVENT), { url })
  }

  function load(window: HostWindow, url: string, onFailure = () => {}): void {
    // Closing a window in the middle of its load can reject too; that isn't logged, but the
    // failure callback still runs.
    window.load(url).catch((error: unknown) => {
      if (!window.isDestroyed()) logger.error('[window] page failed to load', { url, error })
      onFailure()
    })
  }

  /** Nobody sits at a measurement who could close a window that stays empty. */
  function endIfStuck(window: HostWindow): void {
    // Unreferenced, so the timer alone doesn't keep the process running. The first finished load
    // clears it.
    const deadline = setTimeout(() => {
      logger.error(`[window] the measured page did not load within ${FIRST_LOAD_DEADLINE_MS}ms`)
      dependencies.quitAsFailed()
    }, FIRST_LOAD_DEADLINE_MS).unref()
    whenFirstLoaded(window, () => clearTimeout(deadline))
  }

  function leadStart(window: HostWindow, createdAtMs: number): void {
    dependencies.emitStartupTrace({
      component: 'desktop-renderer-loaded',
      generation: 1,
      state: 'ready',
      // The clock may have been set back since; a trace refuses a start in the future.
      startedAtMs: Math.min(createdAtMs, Date.now()),
      blocking: true,
    })
    // The conversation probe wins when both are enabled. With neither, the baseline branch still
    // runs, and a failure in it ends the application.
    const [report, failure] = conversationProbe.enabled
      ? [conversationProbe.rendererLoaded(window), '[quillstead-conversation-renderer-performance] failed']
      : [reportBaseline(window), '[quillstead-vnext-baseline] renderer readiness failed']
    report.catch((error: unknown) => {
      logger.error(failure, error)
      dependencies.quitAsFailed()
    })
  }

  async function reportBaseline(window: HostWindow): Promise<void> {
    await dependencies.waitForVNextRendererReady(window)
    // Read after the wait, so the reported size is the one at readiness, even if the user has
    // resized the window meanwhile.
    const { width, height } = window.bounds()
    baselineProbe.rendererReady({ channel: dependencies.channel, width, height })
  }

  function logPageErrors({ page }: HostWindow): void {
    page.on('console', (level, text) => {
      if (level === 'error') logger.error(`[quillstead-conversation-renderer-console] ${text}`)
    })
  }

  return { createMainWindow }
}

/**
 * The listener removes itself before it calls run, so reloads don't repeat the work, even if run
 * throws.
 */
function whenFirstLoaded({ page }: HostWindow, run: () => void): void {
  const off = page.on('load-finished', () => {
    off()
    run()
  })
}
