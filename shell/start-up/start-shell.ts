import path from 'node:path'
import {
  applyQuillsteadRuntimeEnvironmentToApp, createQuillsteadRuntimeEnvironment, type QuillsteadRuntimeEnvironment,
} from '../environment/runtime-environment.ts'
import { ensureTemporaryFolder } from '../environment/temporary-folder.ts'
import type { DesktopHost, HostApp } from '../host/desktop-host.ts'
import { WINDOW_HOST_NAME, windowHostVariable } from '../host/host-name.ts'
import { QUILLSTEAD_PRIVILEGED_SCHEMES } from '../protocols/privileged-schemes.ts'
import type { ProcessReference } from '../quit/app-lifecycle.ts'
import { resolveStartupTraceId, traceStartupMilestone, type StartupTraceFields } from '../tracing/startup-trace.ts'
import { holdLaunches, type HeldLaunches } from './second-launch.ts'

/** What the shell needs of Node's `process`. */
export type ShellProcess = ProcessReference & Pick<NodeJS.Process, 'env' | 'platform' | 'arch' | 'execPath'>

/** What is settled before the owners are built, and the same for all of them. */
export interface ShellStart {
  host: DesktopHost
  process: ShellProcess
  logger: Pick<Console, 'info' | 'warn' | 'error'>
  isDev: boolean
  /** Joins segments below the application's resources. */
  resourcePath(...segments: string[]): string
  runtimeEnv: QuillsteadRuntimeEnvironment
  processStartedAtMs: number
  startupTraceId: string
  trace(milestone: Omit<StartupTraceFields, 'startupTraceId'>): void
  launches: HeldLaunches
  /** The host's ready signal. */
  ready: Promise<void>
}

/** Answers what the page engine has to know of them when it starts. */
export type StartLocalServices = (userDataRoot: string) => Promise<{
  resolverRules: readonly string[]
  /** Host and port of what pages may call on this machine: the engine keeps them from everything else there. */
  publicEndpoints?: readonly string[]
}>

/**
 * The start up to the moment at which the page engine is starting. It takes its time, so the rest of the shell is
 * loaded only then: what this file imports delays every start.
 */
export async function startShell(
  host: DesktopHost,
  startLocalServices: StartLocalServices,
  { process: shellProcess = process, logger = console }: Partial<Pick<ShellStart, 'process' | 'logger'>> = {},
): Promise<void> {
  const processStartedAtMs = Date.now()
  const { env, stdout, stderr } = shellProcess
  const { app } = host
  // Whoever reads the log may leave. Later the lifecycle looks after these streams.
  for (const stream of [stdout, stderr]) stream?.on?.('error', () => {})
  const startupTraceId = resolveStartupTraceId(env)
  const trace: ShellStart['trace'] = (milestone) => {
    traceStartupMilestone(logger, { startupTraceId, ...milestone })
  }
  const entry = { generation: 1, blocking: true }
  const launchedAtMs = launchTime(env, processStartedAtMs)
  trace({ ...entry, component: `${WINDOW_HOST_NAME}-main-entry`, state: 'ready', startedAtMs: launchedAtMs })
  trace({ ...entry, component: 'desktop-main', state: 'starting', startedAtMs: processStartedAtMs })
  // Pages and child processes read these.
  env.QUILLSTEAD_STARTUP_TRACE_ID = startupTraceId
  env[windowHostVariable('IS_PACKAGED')] = app.isPackaged ? '1' : '0'

  const resourcePath = (...segments: string[]) =>
    path.join(app.isPackaged ? app.resourcesRoot : app.appRoot, ...segments)
  const runtimeEnv = createQuillsteadRuntimeEnvironment({ app, isPackaged: app.isPackaged, resourcePath, env })
  applyQuillsteadRuntimeEnvironmentToApp(app, runtimeEnv)

  if (!(await app.acquireSingleInstance({ appNamespace: runtimeEnv.appNamespace }))) {
    app.exit(0)
    return
  }
  const launches = holdLaunches(app)
  ensureTemporaryFolder(env, runtimeEnv.tempRoot)

  const { resolverRules, publicEndpoints = [] } = await startLocalServices(runtimeEnv.userDataRoot)
  for (const rule of resolverRules) app.setEngineSwitch('host-resolver-rules', rule)
  for (const endpoint of publicEndpoints) app.setEngineSwitch('ip-address-space-overrides', `${endpoint}=public`)
  setEngineLimits(app, shellProcess.platform)
  host.schemes.grantPrivileges(QUILLSTEAD_PRIVILEGED_SCHEMES)
  const ready = app.whenReady()
  // Loading the rest would hold up the engine's start. The phase that waits for it too tells of a failure.
  await ready.catch(() => {})

  const { startShellOwners } = await import('./shell-owners.ts')
  startShellOwners({
    host,
    process: shellProcess,
    logger,
    isDev: !app.isPackaged,
    resourcePath,
    runtimeEnv,
    processStartedAtMs,
    startupTraceId,
    trace,
    launches,
    ready,
  })
}

/** When the launcher started the window host, as far as it has told. */
function launchTime(env: NodeJS.ProcessEnv, processStartedAtMs: number): number {
  const told = env[windowHostVariable('LAUNCHED_AT_MS')] || env[windowHostVariable('LAUNCHED_AT_MS', 'TAVEL')]
  const launchedAtMs = Number(told?.trim() || NaN)
  const isPlausible = Number.isSafeInteger(launchedAtMs) && launchedAtMs >= 0 && launchedAtMs <= processStartedAtMs
  return isPlausible ? launchedAtMs : processStartedAtMs
}

/** The engine would let its caches grow with the free space of the disk. */
function setEngineLimits(app: HostApp, platform: NodeJS.Platform): void {
  if (platform === 'darwin') app.setEngineSwitch('high-dpi-support', '1')
  app.setEngineSwitch('disk-cache-size', String(256 * 1024 * 1024))
  app.setEngineSwitch('media-cache-size', String(64 * 1024 * 1024))
}
