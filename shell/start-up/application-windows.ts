/*
 * Joins the parts that open windows: deep links, the opener of the main window, the navigation
 * guard, the icon and the menu. Deep links need `openMainWindow`, while the opener needs the
 * links' flush function, so the two are tied through a hoisted function that looks up its target
 * when called. Opening goes through the application lifecycle once that is installed, and straight
 * to the opener before.
 */
import { readBuildSettings } from '../environment/build-settings.ts'
import type { HostWindow } from '../host/desktop-host.ts'
import type { AppLifecycle } from '../quit/app-lifecycle.ts'
import { installQuillsteadApplicationMenu } from '../windows/application-menu.ts'
import { createDeepLinks, type DeepLinks } from '../windows/deep-links.ts'
import { createQuillsteadDesktopIconController } from '../windows/desktop-icon.ts'
import { createMainWindowOpener, type MainWindowOpener } from '../windows/main-window.ts'
import { createNavigationGuard } from '../windows/navigation-guard.ts'
import type { QuillsteadWindowManager } from '../windows/window-manager.ts'
import type { BaselineMode } from './baseline-mode.ts'
import type { ConversationRendererProbe } from './neighbours.ts'
import type { ShellStart } from './shell-start.ts'

export interface ApplicationWindowDependencies {
  windowManager: QuillsteadWindowManager
  pageScript: string
  baseline: BaselineMode
  conversationProbe: ConversationRendererProbe
  bindHostWindow(window: HostWindow): void
  exportDiagnostics(): void
  /** Null until the phase that installs it. */
  lifecycle(): AppLifecycle | null
}

export interface ApplicationWindows extends MainWindowOpener, DeepLinks {
  openMainWindow(): HostWindow
  openNewWindow(): HostWindow
  installApplicationMenu(): void
  applyDesktopDockIcon(): boolean
  /** Ends the application with exit code 1. */
  quitAsFailed(): void
}

/** Everything that opens a window, or reaches the one in front. */
export function createApplicationWindows(
  shell: ShellStart,
  { windowManager, pageScript, baseline, conversationProbe, lifecycle, ...dependencies }: ApplicationWindowDependencies,
): ApplicationWindows {
  const { host, logger, isDev, runtimeEnv, resourcePath, trace, process: shellProcess } = shell
  const { app } = host
  const { appName, channel } = runtimeEnv
  const isMac = shellProcess.platform === 'darwin'
  // Outside development this is null whatever the environment says, so a packaged application
  // doesn't load its pages from a development server.
  const developmentServerUrl = isDev ? readBuildSettings(shellProcess.env).developmentServerUrl : null
  const icon = createQuillsteadDesktopIconController({ app, isMac, resourcePath })

  // Created before the opener, which takes `flushPendingExternalDeepLinks` from it at once.
  // `openMainWindow` can be passed already because function declarations are hoisted, but calling
  // it before `createMainWindow` is assigned below would throw a ReferenceError.
  const deepLinks = createDeepLinks({
    app,
    windowManager,
    openMainWindow,
    isDev,
    env: shellProcess.env,
    execPath: shellProcess.execPath,
    logger,
  })
  // The navigation guard and the opener get the same `developmentServerUrl`; with different values
  // the guard would judge by another address than the one the window loads.
  const { createMainWindow } = createMainWindowOpener({
    windows: host.windows,
    windowManager,
    navigationGuard: createNavigationGuard({ developmentServerUrl, openExternal: host.system.openExternal }),
    appName,
    channel,
    isMac,
    pageScript,
    developmentServerUrl,
    desktopWindowIconOptions: icon.desktopWindowIconOptions,
    bindHostWindow: dependencies.bindHostWindow,
    flushPendingExternalDeepLinks: deepLinks.flushPendingExternalDeepLinks,
    emitStartupTrace: trace,
    conversationProbe,
    baselineProbe: baseline.probe,
    waitForVNextRendererReady: baseline.waitForVNextRendererReady,
    quitAsFailed,
    logger,
  })

  function openMainWindow(): HostWindow {
    // `lifecycle()` is asked on each call and not kept, since it is null at first and filled by a
    // later phase.
    return lifecycle()?.openMainWindow() ?? createMainWindow()
  }

  function openNewWindow(): HostWindow {
    // Goes past the lifecycle, and `forceNew` asks for a further window even when one is open.
    return createMainWindow({ forceNew: true })
  }

  function quitAsFailed(): void {
    // The code is set before the quit begins. Ending through `app.quit` instead of `process.exit`
    // leaves the ordinary quit steps their turn.
    shellProcess.exitCode = 1
    app.quit()
  }

  return {
    ...deepLinks,
    quitAsFailed,
    createMainWindow,
    openMainWindow,
    openNewWindow,
    applyDesktopDockIcon: icon.applyDesktopDockIcon,
    // Nothing is installed until this is called. The menu gets `openNewWindow`, so its entry opens
    // a further window and doesn't bring the existing one forward.
    installApplicationMenu() {
      const { exportDiagnostics } = dependencies
      installQuillsteadApplicationMenu(app, { appName, isMac, openNewWindow, exportDiagnostics })
    },
  }
}
