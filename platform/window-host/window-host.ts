/*
 * Wires the window host together: pages, windows, dialogs, menus, updates, overlays and website
 * views become one `DesktopHost`. All of it is built at once, while the engine arrives later
 * through `launch.started`; windows created before then wait in the collection. The parts share
 * `engine`, `bodyServer`, `userAgent`, `views` and `isClosing`, and reach parts declared further
 * down through functions that run later. If the engine ends under its windows, the collection asks
 * `engineDied` for another, which goes through `prepareEngine` like the first.
 */
import { join } from 'node:path'
import type { DesktopHost, HostWindow } from '../../shell/host/desktop-host.ts'
import { WINDOW_HOST_NAME } from '../../shell/host/host-name.ts'
import type { EngineProcess } from './devtools/engine-process.ts'
import { systemLanguages } from './devtools/system-languages.ts'
import { complainUnlessGone } from './devtools/unawaited.ts'
import { createDialogs } from './dialogs/dialogs.ts'
import { askForPath } from './dialogs/path-questions.ts'
import { findEngine } from './engine-location.mjs'
import type { WindowHostLaunch } from './host-launch.ts'
import { createApplicationMenu } from './menus/application-menu.ts'
import { createOverlays } from './overlay/overlay.ts'
import { createPageMessages } from './pages/page-messages.ts'
import { createPageScripts } from './pages/page-scripts.ts'
import { Page, type PageDependencies } from './pages/page.ts'
import { userDownloadsFolder } from './schemes/downloads-folder.ts'
import type { BodyServer } from './schemes/body-server.ts'
import { createSchemeInterception } from './schemes/scheme-interception.ts'
import { createScreen } from './screen/screen.ts'
import { createChildProcesses } from './services/child-processes.ts'
import { createDeepLinkRegistration } from './services/deep-link-registration.ts'
import { createDockIcon } from './services/dock-icon.ts'
import { createNativeDialogs } from './services/native-dialogs.ts'
import { fetchWithKnownFailures } from './services/network.ts'
import { createPowerSaveBlocker } from './services/power-save-blocker.ts'
import { createSecureStorage } from './services/secure-storage.ts'
import { createSystemActions } from './services/system-actions.ts'
import { createSystemUpdates } from './services/system-updates.ts'
import { canReplace, createUpdateClient } from './services/update-client.ts'
import type { Views } from './views/views.ts'
import { createWindowCollection } from './windows/window-collection.ts'
import type { Window } from './windows/window.ts'

export interface WindowHost extends DesktopHost {
  /** Ends the engine and everything else that the host has started. */
  close(): Promise<void>
}

/** Draws the windows with the browser engine of this machine, and reaches the system with the system's own programs. */
export function createWindowHost(launch: WindowHostLaunch): WindowHost {
  const { options, application, shade } = launch
  const { env, log, headless, process: hostProcess, fetch = fetchWithKnownFailures } = options
  // With its slash, or "http://localhost:5183" would stand for port 51830 as well.
  const applicationUrls = options.applicationUrls.map((url) => new URL(url).href)
  const complain = complainUnlessGone(log)
  const warn = (message: string) => log.warn(`[window-host] ${message}`)
  // Null until `launch.started` has resolved, and exchanged after a restart. Where null won't do,
  // ask `runningEngine`.
  let engine: EngineProcess | null = null
  let bodyServer: BodyServer | null = null
  // Set once, when closing begins. From then on the end of the engine is expected: nothing
  // restarts it, and no views are opened any more.
  let isClosing = false
  /** Known before the engine tells of its first window. */
  let userAgent = ''
  // Holds the promise and not its result, so that two callers at the same time share one import
  // and one set of views.
  let views: Promise<Views> | null = null
  let viewsClosed: Promise<void> | undefined

  const { clock } = systemLanguages(env)
  const isApplication = (url: string) => applicationUrls.some((start) => url.startsWith(start))
  const schemes = createSchemeInterception({ schemes: launch.grantedSchemes, isApplication, log })
  const messages = createPageMessages(log)
  const scripts = createPageScripts({
    applicationRoots: () => applicationUrls.map(schemes.toEngineUrl),
    environment: () => Object.fromEntries((options.pageEnvironment ?? []).map((name) => [name, env[name]])),
  })
  // Shared by windows and overlays. `engineOpened` is left to them: the collection takes it from
  // its targets, an overlay answers for itself.
  const pageDependencies = (pageScript: string): Omit<PageDependencies, 'engineOpened'> => ({
    addresses: schemes,
    isApplication,
    pageScript: scripts.forPage(pageScript),
    isolatedScript: scripts.isolated(),
    headless,
    // A function, because the text is still empty when the first windows are created, and changes
    // with the engine.
    userAgent: () => userAgent,
    clock,
    receive: messages.receive,
    // The `!` holds only for pages of the collection. An overlay's page has an id but no window,
    // so it brings a `menuWanted` of its own.
    menuWanted: (page) => menu.toggle(windows.byPage(page.id)!),
    complain,
  })
  const windows = createWindowCollection({
    pageDependencies: ({ pageScript }) => pageDependencies(pageScript),
    isOnScreen: !headless,
    pageDrawn: shade.pageDrawn,
    // Comes with each finished load of a window's page, not just with the first.
    pageLoaded: () => void updates?.confirmVersion().catch(complain),
    allClosed: () => {
      if (!isClosing) application.allWindowsClosed()
    },
    // Asked only while windows are left. `engine` is set by then, because `prepareEngine` runs
    // before the windows get their engine. On null the collection closes the windows that remain.
    async engineDied() {
      if (isClosing) return null
      // Otherwise it has ended in good order, as at the user's logout.
      const { code } = await engine!.exited
      const next = code === 0 ? null : await launch.restartEngine()
      // Has to come before the answer: the collection puts its windows on the new engine as soon
      // as it has it, and their addresses need the schemes attached.
      if (next) prepareEngine(next)
      else hostProcess.exitCode = 1
      return next
    },
    complain,
  })
  // An owner whose window has closed gives null, not the window in front; that one is only for
  // questions without an owner.
  const windowFor = (owner: HostWindow | null): Window | null =>
    owner ? windows.byPage(owner.page.id) : windows.inFront()

  const processes = createChildProcesses()
  const power = createPowerSaveBlocker({ run: processes.run, log: warn })
  const system = createSystemActions({ writeClipboardInWindow, log: warn, env })
  const screen = createScreen({ env, complain })
  const dialogs = createDialogs({
    native: createNativeDialogs({
      run: processes.run,
      hasDisplay: !headless,
      // Without a window there is nobody to ask, and the answer is an empty list.
      askInWindow: async (owner, question) => {
        const window = windowFor(owner)
        return window ? askForPath(window, question) : []
      },
      name: application.name,
      activeWindow: screen.activeWindow,
      log: warn,
      env,
    }),
    windowFor,
    hasDisplay: !headless,
    writeClipboardText: system.writeClipboardText,
    log: warn,
  })

  const menu = createApplicationMenu({
    name: application.name,
    quit: application.host.quit,
    about: (window) => dialogs.notice(window, { title: application.name(), text: `Version ${options.version}` }),
  })
  // Common to both kinds of updates. With the launch script `main.js` the relaunch runs this
  // executable with `['main.js']`, without one it passes no arguments.
  const installation = {
    version: options.version,
    applicationFolder: options.appRoot,
    relaunch: { file: process.execPath, args: options.launchScript ? [options.launchScript] : [], env },
    quit: application.host.quit,
  }
  // Whoever can't replace it has its new versions from somebody else, such as the administrator.
  const updates =
    options.isKeptBySystem || (options.isPackaged && !canReplace(options.appRoot))
      ? createSystemUpdates(installation)
      : createUpdateClient({
          ...installation,
          isPackaged: options.isPackaged,
          publicKey: options.updateKey ?? null,
          fetch,
          run: processes.run,
        })

  // An overlay's page takes its id from the same counter as the windows, so the two never clash,
  // but it isn't entered among them: `byPage` answers null for it. The members after the spread
  // replace those of the windows' pages, so they have to stay below it.
  const createOverlay = createOverlays({
    /** It shares its engine with websites, so it only hears: nobody answers what it asks. */
    createPage: (pageScript) =>
      new Page(windows.newPageId(), {
        ...pageDependencies(pageScript),
        addresses: { ...schemes, attach: schemes.attachElsewhere },
        headless: true,
        receive: createPageMessages(log).receive,
        menuWanted() {},
        // Windows are ordered only through pages of the collection, so none that an overlay opens
        // can be an ordered one.
        engineOpened: () => false,
      }),
    display: screen.displayName,
    openTab: async () => (await openViews()).openTab('overlay'),
    complain,
  })

  launch.started
    .then((started) => {
      // The order counts: `prepareEngine` hands the body server on to the schemes, and `useEngine`
      // lets the waiting windows be drawn, which need both.
      bodyServer = started.bodyServer
      prepareEngine(started.engine)
      windows.useEngine(started.engine)
      // Only now: to start a program takes time, and the engine has enough to do for a while.
      power.tryOut()
    })
    .catch(complain)
  launch.onClose(() => {
    isClosing = true
    power.close()
    processes.close()
    screen.close()
    // Stays undefined if no views were ever opened. A failure is only complained of, so that it
    // can't make `close` fail.
    viewsClosed = views?.then((opened) => opened.close()).catch(complain)
  })

  // Runs for the first engine and for each that replaces it; the body server stays the same. The
  // version isn't waited for, but its request goes out ahead of those that the windows send.
  function prepareEngine(next: EngineProcess): void {
    engine = next
    next.engine.send('Browser.getVersion').then((engineVersion) => {
      // With version 3.0, `HeadlessChrome/1.2` becomes `Chrome/1.2`, followed by the host's name
      // and `/3.0`.
      userAgent = `${engineVersion.userAgent.replace('Headless', '')} ${WINDOW_HOST_NAME}/${options.version}`
    }, complain)
    schemes.attachEngine(next.engine, bodyServer)
  }

  async function runningEngine(): Promise<EngineProcess> {
    await launch.started
    // Not what `launch.started` resolved to, since a restart may have replaced that one. It is set
    // here: the handler above was registered first and so has run first.
    return engine!
  }

  /** Few starts need them, so they are loaded at their first use. */
  async function openViews(): Promise<Views> {
    // Closing looks at `views` once. Views opened after that would be left running.
    if (isClosing) throw new Error('The application is ending')
    return (views ??= import('./views/views.ts').then(({ createViews }) => {
      const profilePath = () => join(application.userDataPath(), 'website-engine')
      return createViews({
        profilePath,
        attachSites: schemes.attachSites,
        toEngineUrl: schemes.toEngineUrl,
        downloadsFolder: userDownloadsFolder(),
        bodyServer: async () => (await launch.started).bodyServer,
        async engineOptions() {
          const { engine: started } = await runningEngine()
          // Asked anew, because `userAgent` carries the host's name, which websites don't get to
          // see.
          const { userAgent: ownUserAgent } = await started.send('Browser.getVersion')
          const executable = findEngine(env)
          if (!executable) throw new Error('No browser engine was found')
          // The pixel ratio of the window in front, such as 2 on a dense screen, and 1 if there is
          // no window or no value.
          const scale = Number((await windows.inFront()?.page.evaluateAside('devicePixelRatio'))?.result.value ?? 1)
          const engineUserAgent = ownUserAgent.replace('Headless', '')
          return { executable, profilePath: profilePath(), scale, userAgent: engineUserAgent, env, log }
        },
        pageOf(page) {
          const window = windows.byPage(page.id)
          if (!window) throw new Error('The window has been closed')
          return window.page
        },
        chooseFiles: (page, many) => dialogs.open(windows.byPage(page.id), { many }),
        writeClipboardText: system.writeClipboardText,
        complain,
      })
    }))
  }

  async function writeClipboardInWindow(text: string): Promise<void> {
    const window = windows.inFront()
    if (!window) throw new Error('There is no window to copy from')
    // As JSON the text is a valid literal in the script: quotes and line breaks in it can't end
    // the string early.
    await window.page.evaluateAside(`navigator.clipboard.writeText(${JSON.stringify(text)})`)
  }

  return {
    name: WINDOW_HOST_NAME,
    version: options.version,
    app: {
      ...application.host,
      ...createDeepLinkRegistration({ name: application.name, log: warn, env }),
      setDockIcon: createDockIcon({
        // Before there is an engine this does nothing and still resolves.
        setDockTile: async (image) => engine?.engine.send('Browser.setDockTile', { image }),
        log: warn,
      }),
      setMenu: menu.set,
      async gpuFeatures() {
        const { engine: running } = await runningEngine()
        const { gpu } = await running.send('SystemInfo.getInfo')
        return (gpu.featureStatus ?? {}) as Record<string, string>
      },
    },
    windows: { ...windows.host, createOverlay },
    views: {
      // Only looks for an engine, without loading the views.
      available: () => findEngine(env) !== null,
      open: async (wanted) => (await openViews()).open(wanted),
      clear: async () => (await openViews()).clear(),
    },
    messages: messages.host,
    schemes: { ...launch.schemes, ...schemes.host },
    dialogs,
    system,
    screen: { cursor: () => windows.inFront()?.pointer() ?? { x: 0, y: 0 }, ...screen },
    power,
    secureStorage: createSecureStorage({
      keyFile: () => join(application.userDataPath(), 'secure-storage.json'),
      log: (message) => log.info(`[window-host] ${message}`),
    }),
    updates,
    processes,
    net: { fetch },
    async close() {
      await launch.close()
      // Read only after `launch.close`, because the `onClose` handler is what fills it in.
      await viewsClosed
    },
  }
}
