import path from 'node:path'
import { quillsteadStateDbPath } from './product-storage-layout.ts'

export type ReleaseChannel = 'development' | 'staging' | 'production'

/**
 * The one record from which the shell takes its channel, its names and every storage location. Built once, before
 * the single-instance lock is taken, and frozen.
 */
export interface QuillsteadRuntimeEnvironment {
  readonly channel: ReleaseChannel
  readonly appNamespace: string
  readonly appName: string
  readonly userDataRoot: string
  readonly stateDbPath: string
  readonly legacyUserDataRoots: readonly string[]
  readonly legacyWorkspaceRoots: readonly string[]
  readonly runtimeRoot: string
  /** Empty without packaged runtime resources. */
  readonly packagedRuntimeRoot: string
  readonly workspaceRoot: string
  /** The user has named that folder, in place of the usual one. */
  readonly isWorkspaceRootChosen: boolean
  readonly attachmentRoot: string
  readonly tempRoot: string
  readonly logRoot: string
  /** Always equal to `appNamespace`. */
  readonly portNamespace: string
}

export interface RuntimeEnvironmentSources {
  app: { getPath(kind: 'appData' | 'home'): string }
  isPackaged: boolean
  /** Joins segments below the application's resources. */
  resourcePath?: (...segments: string[]) => string
  env?: NodeJS.ProcessEnv
}

export function createQuillsteadRuntimeEnvironment({
  app,
  isPackaged,
  resourcePath,
  env = process.env,
}: RuntimeEnvironmentSources): QuillsteadRuntimeEnvironment {
  if (!app) throw new Error('createQuillsteadRuntimeEnvironment requires app')
  const channel = releaseChannel(env, isPackaged)
  const names = CHANNELS[channel]
  const appData = app.getPath('appData')
  const home = app.getPath('home') || process.cwd()
  const userDataRoot = absolutePath(env.QUILLSTEAD_USER_DATA_DIR) || path.join(appData, names.appNamespace)
  const runtimeRoot = path.join(userDataRoot, 'runtime')
  const chosenWorkspaceRoot = absolutePath(env.QUILLSTEAD_WORKSPACE_ROOT || env.TAVEL_WORKSPACE_ROOT)

  return Object.freeze({
    channel,
    appNamespace: names.appNamespace,
    appName: names.appName,
    userDataRoot,
    stateDbPath: quillsteadStateDbPath(userDataRoot),
    legacyUserDataRoots: distinct([
      absolutePath(env.TAVEL_USER_DATA_DIR),
      path.join(path.resolve(appData), names.legacyNamespace),
    ]),
    legacyWorkspaceRoots: distinct([
      path.join(home, names.legacyWorkspaceParent, 'workspace'),
      path.join(home, CHANNELS.production.legacyWorkspaceParent, 'workspace'),
    ]),
    runtimeRoot,
    packagedRuntimeRoot: resourcePath?.('resources', 'packaged-runtime') ?? '',
    workspaceRoot: chosenWorkspaceRoot || path.join(home, names.workspaceParent, 'workspace'),
    isWorkspaceRootChosen: Boolean(chosenWorkspaceRoot),
    attachmentRoot: path.join(userDataRoot, 'attachments'),
    tempRoot: path.join(runtimeRoot, 'tmp'),
    logRoot: path.join(userDataRoot, 'logs'),
    portNamespace: names.appNamespace,
  })
}

/** From here on the host keeps its own data of the user below the user data root. */
export function applyQuillsteadRuntimeEnvironmentToApp(
  app: { setName(name: string): void; setUserDataPath(path: string): void },
  runtimeEnv: QuillsteadRuntimeEnvironment,
): void {
  if (!app || !runtimeEnv) throw new Error('applyQuillsteadRuntimeEnvironmentToApp requires app and runtimeEnv')
  app.setName(runtimeEnv.appName)
  app.setUserDataPath(runtimeEnv.userDataRoot)
}

export interface StoragePreparation<Migration, Logger> {
  logger: Logger
  migrateLegacyNamespace: (input: { runtimeEnv: QuillsteadRuntimeEnvironment; logger: Logger }) => Promise<Migration>
}

/** The migration runs first: it may move a whole legacy directory to the user data root while that is missing. */
export async function prepareQuillsteadRuntimeEnvironmentStorage<Migration, Logger>(
  runtimeEnv: QuillsteadRuntimeEnvironment,
  { logger, migrateLegacyNamespace }: StoragePreparation<Migration, Logger>,
): Promise<{ readonly namespaceMigration: Migration; readonly prepared: readonly string[] }> {
  if (!runtimeEnv?.userDataRoot) throw new Error('runtime environment is not initialized')
  const namespaceMigration = await migrateLegacyNamespace({ runtimeEnv, logger })
  const { userDataRoot, runtimeRoot, tempRoot, logRoot, attachmentRoot } = runtimeEnv
  const prepared = [userDataRoot, runtimeRoot, tempRoot, logRoot, attachmentRoot]
  // This file is loaded before the page engine starts, which shall not wait for that module.
  const { mkdir } = process.getBuiltinModule('node:fs/promises')
  await Promise.all(prepared.map((directory) => mkdir(directory, { recursive: true })))
  return Object.freeze({ namespaceMigration, prepared: Object.freeze(prepared) })
}

interface ChannelNames {
  appNamespace: string
  legacyNamespace: string
  appName: string
  workspaceParent: string
  legacyWorkspaceParent: string
}

const CHANNELS: Readonly<Record<ReleaseChannel, ChannelNames>> = {
  development: {
    appNamespace: 'com.quillstead.client.dev',
    legacyNamespace: 'com.tavel.client.dev',
    appName: 'Quillstead Dev',
    workspaceParent: 'Quillstead-dev',
    legacyWorkspaceParent: 'Tavel-dev',
  },
  staging: {
    appNamespace: 'com.quillstead.client.staging',
    legacyNamespace: 'com.tavel.client.staging',
    appName: 'Quillstead Staging',
    workspaceParent: 'Quillstead-staging',
    legacyWorkspaceParent: 'Tavel-staging',
  },
  production: {
    appNamespace: 'com.quillstead.client',
    legacyNamespace: 'com.tavel.client',
    appName: 'Quillstead',
    workspaceParent: 'Quillstead',
    legacyWorkspaceParent: 'Tavel',
  },
}

function releaseChannel(env: NodeJS.ProcessEnv, isPackaged: boolean): ReleaseChannel {
  // A value made of blanks counts as none, but still hides the legacy variable.
  const given = env.QUILLSTEAD_ENV_CHANNEL || env.TAVEL_ENV_CHANNEL || ''
  const channel = given.trim().toLowerCase()
  if (!channel) return isPackaged ? 'production' : 'development'
  if (!isReleaseChannel(channel)) throw new Error(`Unsupported QUILLSTEAD_ENV_CHANNEL: ${given}`)
  return channel
}

function isReleaseChannel(value: string): value is ReleaseChannel {
  return Object.hasOwn(CHANNELS, value)
}

function absolutePath(value: string | undefined): string {
  const trimmed = value?.trim()
  return trimmed ? path.resolve(trimmed) : ''
}

function distinct(paths: string[]): readonly string[] {
  return Object.freeze([...new Set(paths)].filter(Boolean))
}
