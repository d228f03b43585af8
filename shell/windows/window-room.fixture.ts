/*
 * Wires the real window manager, navigation guard, deep links and window opener together over an
 * in-memory host for tests. What the opener would report outwards, such as traces, failures and
 * logged errors, is gathered in seen. Overrides are spread last, so a test replaces whole
 * dependencies of the opener.
 */
import { createMemoryHost } from '../../platform/memory-host/memory-host.ts'
import { createDeepLinks } from './deep-links.ts'
import { createMainWindowOpener, type MainWindowDependencies } from './main-window.ts'
import { createNavigationGuard } from './navigation-guard.ts'
import { createQuillsteadWindowManager } from './window-manager.ts'

/** The windows of a shell, wired as at start-up, over a host in memory. */
export function createWindowRoom(overrides: Partial<MainWindowDependencies> = {}) {
  const host = createMemoryHost()
  const seen = { lastWindowClosed: 0, failures: 0, traces: [] as number[], errors: [] as unknown[][] }
  const windowManager = createQuillsteadWindowManager({ onLastWindowClosed: () => void seen.lastWindowClosed++ })
  // Read out beforehand because the navigation guard needs the same address; the spread below
  // reaches only the opener.
  const developmentServerUrl = overrides.developmentServerUrl ?? null
  const deepLinks = createDeepLinks({
    app: host.app,
    windowManager,
    // The opener is created further down and itself needs the deep links. The arrow function looks
    // it up only when called, which resolves the circle.
    openMainWindow: () => void createMainWindow(),
    isDev: true,
    env: {},
    execPath: process.execPath,
    logger: console,
  })
  const { createMainWindow } = createMainWindowOpener({
    windows: host.windows,
    windowManager,
    navigationGuard: createNavigationGuard({ developmentServerUrl, openExternal: host.system.openExternal }),
    appName: 'Quillstead Dev',
    channel: 'development',
    isMac: false,
    pageScript: '',
    developmentServerUrl,
    desktopWindowIconOptions: () => ({}),
    bindHostWindow: () => undefined,
    flushPendingExternalDeepLinks: deepLinks.flushPendingExternalDeepLinks,
    emitStartupTrace: ({ startedAtMs }) => void seen.traces.push(startedAtMs),
    conversationProbe: { enabled: false, rendererUrl: (url) => url, rendererLoaded: async () => undefined },
    baselineProbe: { enabled: false, rendererReady: () => undefined },
    waitForVNextRendererReady: async () => undefined,
    // Only counts, so a test goes on after a failed start and may see more than one.
    quitAsFailed: () => void seen.failures++,
    logger: { error: (...line) => void seen.errors.push(line) },
    ...overrides,
  })

  /** Lets pages that are loading finish. */
  const settled = () => new Promise<void>((resolve) => setImmediate(resolve))

  return { host, windows: host.windows.all, windowManager, deepLinks, createMainWindow, seen, settled }
}
