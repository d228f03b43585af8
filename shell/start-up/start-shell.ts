import path from 'node:path'
import {
  applyQuillsteadRuntimeEnvironmentToApp,
  createQuillsteadRuntimeEnvironment,
} from '../environment/runtime-environment.ts'
import { ensureTemporaryFolder } from '../environment/temporary-folder.ts'
import type { DesktopHost, HostApp, HostLaunch } from '../host/desktop-host.ts'
import { windowHostVariable } from '../host/host-name.ts'
import { QUILLSTEAD_PRIVILEGED_SCHEMES } from '../protocols/privileged-schemes.ts'
import { holdLaunches } from './second-launch.ts'
import type { ShellStart } from './shell-start.ts'

/** Answers what the page engine has to know of them when it starts. */
export type StartLocalServices = (userDataRoot: string) => Promise<{
  resolverRules: readonly string[]
  /** Host and port of what pages may call on this machine: the engine keeps them from everything else there. */
  publicEndpoints?: readonly string[]
  answerFromDevice?: ShellStart['answerFromDevice']
  cloudOrigin?: string
}>

/**
 * The start up to the moment at which the page engine is starting. It takes its time, so the rest of the shell and
 * of its host is loaded only then: what this file imports delays every start.
 */
export async function startShell(
  launch: HostLaunch,
  loadHost: () => Promise<DesktopHost>,
  startLocalServices: StartLocalServices,
  { process: shellProcess = process, logger = console }: Partial<Pick<ShellStart, 'process' | 'logger'>> = {},
): Promise<void> {
  const processStartedAtMs = Date.now()
  const { env, stdout, stderr } = shellProcess
  const { app } = launch
  // Whoever reads the log may leave. Later the lifecycle looks after these streams.
  for (const stream of [stdout, stderr]) stream?.on?.('error', () => {})
  // Pages and child processes read this.
  env[windowHostVariable('IS_PACKAGED')] = app.isPackaged ? '1' : '0'

  const resourcePath = (...segments: string[]) =>
    path.join(app.isPackaged ? app.resourcesRoot : app.appRoot, ...segments)
  const runtimeEnv = createQuillsteadRuntimeEnvironment({ app, isPackaged: app.isPackaged, resourcePath, env })
  applyQuillsteadRuntimeEnvironmentToApp(app, runtimeEnv)

  if (!(await app.acquireSingleInstance({ appNamespace: runtimeEnv.appNamespace }))) {
    logger.log('Quillstead is already open.')
    app.exit(0)
    return
  }
  const launches = holdLaunches(app, shellProcess.argv)
  ensureTemporaryFolder(env, runtimeEnv.tempRoot)

  const localServices = await startLocalServices(runtimeEnv.userDataRoot)
  const { resolverRules, publicEndpoints = [], answerFromDevice = () => {}, cloudOrigin } = localServices
  for (const rule of resolverRules) app.setEngineSwitch('host-resolver-rules', rule)
  for (const endpoint of publicEndpoints) app.setEngineSwitch('ip-address-space-overrides', `${endpoint}=public`)
  setEngineLimits(app, shellProcess.platform)
  if (env.QUILLSTEAD_CONVERSATION_PERFORMANCE_PROBE === '1') exposeMemory(app)
  launch.schemes.grantPrivileges(QUILLSTEAD_PRIVILEGED_SCHEMES)
  const ready = app.whenReady()
  // Loading the rest would hold up the engine's start. The phase that waits for it too tells of a failure.
  await ready.catch(() => {})

  const { beginStartTrace } = await import('./start-trace.ts')
  const startTrace = beginStartTrace(env, logger, processStartedAtMs)
  const host = await loadHost()
  const { startShellOwners } = await import('./shell-owners.ts')
  startShellOwners({
    host,
    process: shellProcess,
    logger,
    isDev: !app.isPackaged,
    resourcePath,
    runtimeEnv,
    processStartedAtMs,
    ...startTrace,
    launches,
    answerFromDevice,
    cloudOrigin,
    ready,
  })
}

/** For measurements: pages can have their garbage collected, and read how much memory they use to the byte. */
function exposeMemory(app: Pick<HostApp, 'setEngineSwitch'>): void {
  app.setEngineSwitch('js-flags', '--expose-gc')
  app.setEngineSwitch('enable-precise-memory-info', '')
}

/** The engine would let its caches grow with the free space of the disk. */
function setEngineLimits(app: Pick<HostApp, 'setEngineSwitch'>, platform: NodeJS.Platform): void {
  if (platform === 'darwin') app.setEngineSwitch('high-dpi-support', '1')
  app.setEngineSwitch('disk-cache-size', String(256 * 1024 * 1024))
  app.setEngineSwitch('media-cache-size', String(64 * 1024 * 1024))
}
