import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Cancelable, HostApp, LaunchingApp } from '../../shell/host/desktop-host.ts'
import { createNotices, raiseCancelable } from './services/notices.ts'

export interface ApplicationDependencies {
  facts: Pick<HostApp, 'isPackaged' | 'version' | 'appRoot' | 'resourcesRoot' | 'launchScript'>
  acquireSingleInstance: HostApp['acquireSingleInstance']
  refuseLaunches: HostApp['refuseLaunches']
  startEngine(): Promise<void>
  close(): void
  process: ProcessEnd
}

/** The part of Node's `process` that the host uses to end it. */
export interface ProcessEnd {
  exitCode?: number | string | null
  exit(code: number): void
}

export interface Application {
  host: LaunchingApp
  name(): string
  userDataPath(): string
  engineSwitches: ReadonlyMap<string, string>
  /** Fails once the page engine has been started. */
  requireEarly(what: string): void
  raise(event: 'second-instance', commandLine: string[]): void
  allWindowsClosed(): void
}

type ApplicationNotices = {
  'second-instance': [commandLine: string[]]
  'open-url': [Cancelable, url: string]
  activate: []
  'all-windows-closed': []
  'before-quit': [Cancelable]
}

export function createApplication(dependencies: ApplicationDependencies): Application {
  const { facts } = dependencies
  const notices = createNotices<ApplicationNotices>()
  const engineSwitches = new Map<string, string>()
  let name = 'Application'
  let userDataPath: string | null = null
  let ready: Promise<void> | null = null
  let watchesWindows = false

  function requireEarly(what: string): void {
    if (ready) throw new Error(`${what} must come before the page engine is started`)
  }

  const host: LaunchingApp = {
    isPackaged: facts.isPackaged,
    version: facts.version,
    appRoot: facts.appRoot,
    resourcesRoot: facts.resourcesRoot,
    launchScript: facts.launchScript,
    acquireSingleInstance: dependencies.acquireSingleInstance,
    refuseLaunches: dependencies.refuseLaunches,
    setName: (text) => void (name = text),
    getPath: (kind) => (kind === 'home' ? homedir() : applicationDataPath(process.platform, process.env)),
    setUserDataPath(path) {
      requireEarly('The user data path')
      userDataPath = path
    },
    setEngineSwitch(switchName, value) {
      requireEarly(`The switch "${switchName}"`)
      joinSwitch(engineSwitches, switchName, value)
    },
    whenReady: () => (ready ??= dependencies.startEngine()),
    on(event: keyof ApplicationNotices, listener: (...details: never[]) => void) {
      if (event === 'all-windows-closed') watchesWindows = true
      return notices.on(event, listener as () => void)
    },
    quit() {
      const isCancelled = raiseCancelable((event) => notices.raise('before-quit', event))
      if (!isCancelled) host.exit(Number(dependencies.process.exitCode ?? 0))
    },
    exit(code) {
      dependencies.close()
      dependencies.process.exit(code)
    },
  }

  return {
    host,
    name: () => name,
    userDataPath: () => userDataPath ?? join(host.getPath('appData'), name),
    engineSwitches,
    requireEarly,
    raise: (event, commandLine) => notices.raise(event, commandLine),
    allWindowsClosed() {
      if (watchesWindows) notices.raise('all-windows-closed')
      else host.quit()
    },
  }
}

/** Of a repeated switch the engine keeps only the last: lists go into one. */
export function joinSwitch(switches: Map<string, string>, name: string, value: string): void {
  const earlier = LIST_SWITCHES.includes(name) ? switches.get(name) : undefined
  switches.set(name, earlier ? `${earlier},${value}` : value)
}

const LIST_SWITCHES = ['host-resolver-rules', 'ip-address-space-overrides']

function applicationDataPath(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string {
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  if (platform === 'win32') return env.APPDATA ?? join(homedir(), 'AppData', 'Roaming')
  return env.XDG_CONFIG_HOME || join(homedir(), '.config')
}
