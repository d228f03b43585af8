import { join } from 'node:path'
import type { DesktopHost, WindowOptions } from '../../shell/host/desktop-host.ts'
import { WINDOW_HOST_NAME } from '../../shell/host/host-name.ts'
import { createApplication, type ProcessEnd } from './application.ts'
import { complainUnlessGone } from './devtools/unawaited.ts'
import { startEngine, type EngineProcess } from './devtools/engine-process.ts'
import { findEngine } from './engine-location.mjs'
import isolatedWorld from './in-page/isolated-world.ts?script'
import pageWorld from './in-page/page-world.ts?script'
import type { PageWorldSettings } from './in-page/wire.ts'
import { createPageMessages } from './pages/page-messages.ts'
import { createProvisionalAddresses } from './provisional-addresses.ts'
import { createWindowCollection } from './windows/window-collection.ts'

export interface WindowHostOptions {
  isPackaged: boolean
  version: string
  appRoot: string
  resourcesRoot: string
  launchScript: string | null
  /** Without a display there is no choice. */
  headless?: boolean
  /** How the addresses of the application's own pages begin: only these pages may speak with the shell. */
  applicationUrls: readonly string[]
  /** Names of environment variables that the application's pages may know. */
  pageEnvironment?: readonly string[]
  env?: NodeJS.ProcessEnv
  /** What ends with the application. */
  process?: ProcessEnd
  log?: Pick<Console, 'info' | 'warn' | 'error'>
}

export interface WindowHost extends DesktopHost {
  /** Ends the engine and everything else that the host has started. */
  close(): Promise<void>
}

export function createWindowHost(options: WindowHostOptions): WindowHost {
  const { env = process.env, log = console, process: hostProcess = process } = options
  const headless = options.headless ?? !hasDisplay(env)
  const addresses = createProvisionalAddresses()
  const messages = createPageMessages(log)
  let engine: EngineProcess | null = null

  const windows = createWindowCollection({
    pageDependencies: ({ pageScript }) => ({
      addresses,
      pageScript: pageWorldScript(pageScript),
      isolatedScript: `(() => { ${isolatedWorld}\nexported.startIsolatedWorld() })()`,
      applicationUrls: options.applicationUrls,
      receive: messages.receive,
      menuWanted() {},
      complain: complainUnlessGone(log),
    }),
    allClosed: () => application.allWindowsClosed(),
    engineDied: () => void (hostProcess.exitCode = 1),
    log,
  })

  const notYet = (): never => {
    throw new Error('This part of the window host is being built')
  }
  const application = createApplication({
    facts: options,
    acquireSingleInstance: async () => true,
    isDeepLinkHandler: () => false,
    setDeepLinkHandler: () => false,
    setDockIcon: () => false,
    setMenu() {},
    startEngine: async () => {
      const executable = findEngine(env)
      if (!executable) throw new Error('No browser engine was found: install Chromium, Google Chrome or Microsoft Edge')
      engine = await startEngine({
        executable,
        profilePath: join(application.userDataPath(), 'page-engine'),
        headless,
        switches: application.engineSwitches,
        firstWindow: { title: application.name(), width: 1440, height: 960, backgroundColor: '#ffffff' },
        log,
      })
      windows.useEngine(engine)
    },
    close: () => void close(),
    process: hostProcess,
  })

  async function close(): Promise<void> {
    engine?.close()
    await engine?.exited
  }

  function pageWorldScript(pageScript: WindowOptions['pageScript']): string {
    const settings: PageWorldSettings = {
      applicationRoots: options.applicationUrls.map(addresses.toEngineUrl),
      platform: process.platform,
      env: Object.fromEntries((options.pageEnvironment ?? []).map((name) => [name, env[name]])),
    }
    const script = `(messages) => { ${pageScript}\n}`
    return `(() => { ${pageWorld}\nexported.startPageWorld(${JSON.stringify(settings)}, ${script}) })()`
  }

  return {
    name: WINDOW_HOST_NAME,
    version: options.version,
    app: application.host,
    windows: windows.host,
    messages: messages.host,
    schemes: addresses.host,
    dialogs: { save: notYet, open: notYet, notice: notYet },
    system: { openExternal: notYet, openPath: notYet, showInFolder: notYet, writeClipboardText: notYet },
    screen: { cursor: () => ({ x: 0, y: 0 }) },
    power: { start: notYet, stop: notYet, isStarted: () => false },
    secureStorage: { isEncryptionAvailable: () => false, encryptString: notYet, decryptString: notYet },
    updates: null,
    processes: { run: notYet, spawn: notYet },
    net: { fetch },
    close,
  }
}

function hasDisplay(env: NodeJS.ProcessEnv): boolean {
  return process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
}
