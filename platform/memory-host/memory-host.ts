import { randomBytes } from 'node:crypto'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { loadFile } from '@quillstead/window-host/schemes/file-answers'
import { createNotices, raiseCancelable } from '@quillstead/window-host/services/notices'
import { createTextCipher, KEY_BYTES } from '@quillstead/window-host/services/text-cipher'
import type { Cancelable, DesktopHost, MenuItem, UpdateClient } from '../../shell/host/desktop-host.ts'
import { createOutside, type MemoryAnswers, type MemoryRecord } from './memory-outside.ts'
import { createMemoryViews, type MemoryViews } from './memory-views.ts'
import { createMemoryWindows, type MemoryWindows } from './memory-windows.ts'

/**
 * A whole `DesktopHost` in memory: no engine, no windows on the screen, nothing leaves the process. Beside the
 * contract it has what a test needs to play the user, the page and the system.
 */
export interface MemoryHost extends DesktopHost {
  windows: MemoryWindows
  views: MemoryViews
  /** What the system, the user and the network answer. A test replaces the ones it cares about. */
  answers: MemoryAnswers
  /** What the shell has asked of the system so far. */
  record: MemoryRecord
  /** Another launch of the application hands over its command line. */
  secondLaunch(commandLine: string[]): void
  /** The system opens a link with the application; answers whether the shell took it over. */
  openUrl(url: string): boolean
  /** The application's icon in the dock is clicked. */
  activate(): void
  /** Fetches from the shell's own schemes, as a page would. */
  fetchFromScheme(url: string, init?: RequestInit): Promise<Response>
}

export interface MemoryHostOptions {
  isPackaged?: boolean
  version?: string
  /** The folder of all paths that the host tells. Name a temporary one when the code under test writes files. */
  folder?: string
  launchScript?: string | null
  /** Another instance runs already: `acquireSingleInstance` answers false. */
  anotherInstanceRuns?: boolean
  /** What page scripts see as `platform` and `env`. */
  platform?: string
  env?: Record<string, string | undefined>
  updates?: UpdateClient | null
}

export function createMemoryHost(options: MemoryHostOptions = {}): MemoryHost {
  const folder = options.folder ?? join(tmpdir(), 'quillstead-memory-host')
  const notices = createNotices<{
    'second-instance': [commandLine: string[]]
    'open-url': [event: Cancelable, url: string]
    activate: []
    'all-windows-closed': []
    'before-quit': [event: Cancelable]
  }>()
  const outside = createOutside()
  const { windows, messages } = createMemoryWindows({
    platform: options.platform ?? process.platform,
    env: options.env ?? process.env,
    load: (url) => outside.answers.load(url),
    allClosed: () => notices.raise('all-windows-closed'),
  })
  const schemes = new Map<string, Parameters<DesktopHost['schemes']['handle']>[1]>()
  const deepLinkHandlers = new Map<string, string>()
  const cipher = createTextCipher(randomBytes(KEY_BYTES))
  const { record } = outside
  let ready = false

  function beforeReady(what: string): void {
    if (ready) throw new Error(`${what} must come before the first whenReady()`)
  }

  return {
    name: 'memory-host',
    version: '1.0.0',
    windows,
    views: createMemoryViews({
      visit: (url) => outside.answers.visit(url),
      devtools: (...command) => outside.answers.devtools(...command),
    }),
    messages,
    answers: outside.answers,
    record,
    app: {
      isPackaged: options.isPackaged ?? false,
      version: options.version ?? '1.0.0',
      appRoot: join(folder, 'application'),
      resourcesRoot: join(folder, 'resources'),
      launchScript: options.launchScript ?? null,
      setName: (name) => void (record.name = name),
      getPath: (kind) => join(folder, kind === 'home' ? 'home' : 'app-data'),
      setUserDataPath(path) {
        beforeReady('The user data path')
        record.userDataPath = path
      },
      setEngineSwitch(name, value) {
        beforeReady('Engine switches')
        record.engineSwitches[name] = value
      },
      async whenReady() {
        ready = true
      },
      acquireSingleInstance: async () => !options.anotherInstanceRuns,
      refuseLaunches: () => void (record.refusesLaunches = true),
      isDeepLinkHandler: (scheme, program, args) => deepLinkHandlers.get(scheme) === JSON.stringify([program, args]),
      setDeepLinkHandler(scheme, program, args) {
        deepLinkHandlers.set(scheme, JSON.stringify([program, args]))
        return true
      },
      removeLostDeepLinkHandler: () => false,
      on: notices.on,
      quit() {
        if (!raiseCancelable((event) => notices.raise('before-quit', event))) record.exitCodes.push(0)
      },
      exit: (code) => void record.exitCodes.push(code),
      setMenu: (template: MenuItem[]) => void (record.menu = template),
      setDockIcon: () => false,
      gpuFeatures: async () => ({}),
    },
    schemes: {
      grantPrivileges(granted) {
        beforeReady('Scheme privileges')
        record.privilegedSchemes.push(...granted.map(({ scheme }) => scheme))
      },
      handle: (scheme, handler) => void schemes.set(scheme, handler),
      loadFile,
    },
    dialogs: outside.dialogs,
    system: outside.system,
    screen: outside.screen,
    power: outside.power,
    secureStorage: {
      isEncryptionAvailable: () => true,
      encryptString: cipher.encrypt,
      decryptString: cipher.decrypt,
    },
    updates: options.updates ?? null,
    processes: outside.processes,
    net: { fetch: outside.fetch },

    secondLaunch: (commandLine) => notices.raise('second-instance', commandLine),
    openUrl: (url) => raiseCancelable((event) => notices.raise('open-url', event, url)),
    activate: () => notices.raise('activate'),
    async fetchFromScheme(url, init) {
      const request = new Request(url, init)
      const handler = schemes.get(new URL(url).protocol.slice(0, -1))
      if (!handler) throw new TypeError('net::ERR_UNKNOWN_URL_SCHEME')
      return handler(request)
    },
  }
}
