import { join } from 'node:path'
import type { DesktopHost, HostWindow } from '../../shell/host/desktop-host.ts'
import { WINDOW_HOST_NAME } from '../../shell/host/host-name.ts'
import { createApplication, joinSwitch, type ProcessEnd } from './application.ts'
import { startEngine, type EngineProcess } from './devtools/engine-process.ts'
import { complainUnlessGone } from './devtools/unawaited.ts'
import { createDialogs } from './dialogs/dialogs.ts'
import { askForPath } from './dialogs/path-questions.ts'
import { findEngine } from './engine-location.mjs'
import { createApplicationMenu } from './menus/application-menu.ts'
import { createPageMessages } from './pages/page-messages.ts'
import { createPageScripts } from './pages/page-scripts.ts'
import { createSchemeInterception } from './schemes/scheme-interception.ts'
import { createChildProcesses } from './services/child-processes.ts'
import { createDeepLinkRegistration } from './services/deep-link-registration.ts'
import { createDockIcon } from './services/dock-icon.ts'
import { acquireInstanceLock, type InstanceLock } from './services/instance-lock.ts'
import { createNativeDialogs } from './services/native-dialogs.ts'
import { fetchWithKnownFailures } from './services/network.ts'
import { createPowerSaveBlocker } from './services/power-save-blocker.ts'
import { createSecureStorage } from './services/secure-storage.ts'
import { createSystemActions } from './services/system-actions.ts'
import { createUpdateClient } from './services/update-client.ts'
import { createWindowCollection } from './windows/window-collection.ts'
import { createWindowShade } from './windows/window-shade.ts'
import type { Window } from './windows/window.ts'

export interface WindowHostOptions {
  isPackaged: boolean
  version: string
  appRoot: string
  resourcesRoot: string
  launchScript: string | null
  /** How the addresses of the application's own pages begin: only these pages may speak with the shell. */
  applicationUrls: readonly string[]
  /** Names of environment variables that the application's pages may know. */
  pageEnvironment?: readonly string[]
  /** How the shell reaches the network; by default as the platform does. */
  fetch?: typeof fetch
  /** In PEM format: updates signed with another key are refused. */
  updateKey?: string | null
  /** Without a display there is no choice. */
  headless?: boolean
  env?: NodeJS.ProcessEnv
  /** What ends with the application. */
  process?: ProcessEnd
  log?: Pick<Console, 'info' | 'warn' | 'error'>
}

export interface WindowHost extends DesktopHost {
  /** Ends the engine and everything else that the host has started. */
  close(): Promise<void>
}

/** Draws the windows with the browser engine of this machine, and reaches the system with the system's own programs. */
export function createWindowHost(options: WindowHostOptions): WindowHost {
  const { env = process.env, log = console, process: hostProcess = process, fetch = fetchWithKnownFailures } = options
  // With its slash, or "http://localhost:5183" would stand for port 51830 as well.
  const applicationUrls = options.applicationUrls.map((url) => new URL(url).href)
  const headless = options.headless ?? !hasDisplay(env)
  const complain = complainUnlessGone(log)
  const warn = (message: string) => log.warn(`[window-host] ${message}`)
  let engine: EngineProcess | null = null
  let instanceLock: InstanceLock | null = null
  let isClosing = false
  /** Known before the engine tells of its first window. */
  let userAgent = ''

  const schemes = createSchemeInterception({ log })
  const messages = createPageMessages(log)
  const scripts = createPageScripts({
    applicationRoots: () => applicationUrls.map(schemes.toEngineUrl),
    environment: () => Object.fromEntries((options.pageEnvironment ?? []).map((name) => [name, env[name]])),
  })
  const shade = createWindowShade({ markPath: () => join(application.userDataPath(), 'dark-windows'), complain })
  const windows = createWindowCollection({
    pageDependencies: ({ pageScript }) => ({
      addresses: schemes,
      applicationUrls,
      pageScript: scripts.forPage(pageScript),
      isolatedScript: scripts.isolated(),
      headless,
      userAgent: () => userAgent,
      receive: messages.receive,
      menuWanted: (page) => menu.toggle(windows.byPage(page.id)!),
      complain,
    }),
    pageDrawn: shade.pageDrawn,
    allClosed: () => {
      if (!isClosing) application.allWindowsClosed()
    },
    engineDied: () => {
      if (!isClosing) hostProcess.exitCode = 1
    },
    complain,
  })
  const windowFor = (owner: HostWindow | null): Window | null =>
    owner ? windows.byPage(owner.page.id) : windows.inFront()

  const processes = createChildProcesses()
  const power = createPowerSaveBlocker({ run: processes.run, log: warn })
  const system = createSystemActions({ writeClipboardInWindow, log: warn, env })
  const dialogs = createDialogs({
    native: createNativeDialogs({
      run: processes.run,
      hasDisplay: !headless,
      askInWindow: async (owner, question) => {
        const window = windowFor(owner)
        return window ? askForPath(window, question) : []
      },
      log: warn,
      env,
    }),
    windowFor,
    hasDisplay: !headless,
    writeClipboardText: system.writeClipboardText,
    log: warn,
  })

  const application = createApplication({
    facts: options,
    links: createDeepLinkRegistration({ name: () => application.name(), log: warn, env }),
    setDockIcon: createDockIcon({
      setDockTile: async (image) => engine?.engine.send('Browser.setDockTile', { image }),
      log: warn,
    }),
    setMenu: (template) => menu.set(template),
    acquireSingleInstance,
    refuseLaunches: () => instanceLock?.refuseLaunches(),
    startEngine: openEngine,
    close: () => void close(),
    process: hostProcess,
  })
  const menu = createApplicationMenu({
    name: application.name,
    quit: application.host.quit,
    about: (window) => dialogs.notice(window, { title: application.name(), text: `Version ${options.version}` }),
  })
  const updates = createUpdateClient({
    isPackaged: options.isPackaged,
    version: options.version,
    applicationFolder: options.appRoot,
    publicKey: options.updateKey ?? null,
    relaunch: { file: process.execPath, args: options.launchScript ? [options.launchScript] : [], env },
    fetch,
    run: processes.run,
    quit: application.host.quit,
  })

  async function acquireSingleInstance(): Promise<boolean> {
    const folder = application.userDataPath()
    instanceLock = await acquireInstanceLock({ folder, commandLine: process.argv, log: warn })
    instanceLock?.onLaunch((commandLine) => application.raise('second-instance', commandLine))
    return instanceLock !== null
  }

  async function openEngine(): Promise<void> {
    const executable = findEngine(env)
    if (!executable) throw new Error('No browser engine was found: install Chromium, Google Chrome or Microsoft Edge')
    if (headless) log.info('[window-host] there is no display: the windows are not shown')
    const switches = new Map(application.engineSwitches)
    for (const [name, value] of Object.entries(await schemes.prepare())) joinSwitch(switches, name, value)
    engine = await startEngine({
      executable,
      profilePath: join(application.userDataPath(), 'page-engine'),
      headless,
      isDark: shade.wasDark(),
      switches,
      firstWindow: { title: application.name(), width: 1440, height: 960, backgroundColor: '#ffffff' },
      env,
      log,
    })
    engine.engine.send('Browser.getVersion').then((engineVersion) => {
      userAgent = `${engineVersion.userAgent.replace('Headless', '')} ${WINDOW_HOST_NAME}/${options.version}`
    }, complain)
    schemes.attachEngine(engine.engine)
    windows.useEngine(engine)
    // Only now: to start a program takes time, and the engine has enough to do for a while.
    power.tryOut()
  }

  async function writeClipboardInWindow(text: string): Promise<void> {
    const window = windows.inFront()
    if (!window) throw new Error('There is no window to copy from')
    await window.page.evaluateAside(`navigator.clipboard.writeText(${JSON.stringify(text)})`)
  }

  async function close(): Promise<void> {
    isClosing = true
    power.close()
    processes.close()
    engine?.close()
    await engine?.exited
    instanceLock?.release()
  }

  return {
    name: WINDOW_HOST_NAME,
    version: options.version,
    app: application.host,
    windows: windows.host,
    messages: messages.host,
    schemes: schemes.host,
    dialogs,
    system,
    screen: { cursor: () => windows.inFront()?.pointer() ?? { x: 0, y: 0 } },
    power,
    secureStorage: createSecureStorage({
      keyFile: () => join(application.userDataPath(), 'secure-storage.json'),
      log: (message) => log.info(`[window-host] ${message}`),
    }),
    updates,
    processes,
    net: { fetch },
    close,
  }
}

function hasDisplay(env: NodeJS.ProcessEnv): boolean {
  return process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
}
