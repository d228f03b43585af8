/*
 * Feeds literal environment variables and a fake app into the code that builds the runtime
 * environment, then compares the channel and paths that come out. The first two groups compare
 * path strings and create nothing on disk. The last group points the user data root into a fresh
 * temporary folder, because preparing storage creates real directories.
 */
import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import {
  createQuillsteadRuntimeEnvironment,
  prepareQuillsteadRuntimeEnvironmentStorage,
} from './runtime-environment.ts'

const APP_DATA = path.resolve('/people/ada/app-data')
const HOME = path.resolve('/people/ada')

/**
 * `env` is always handed in, so the variables of the machine running the tests have no influence.
 * An empty `home` gets through, since defaults replace only undefined.
 */
function resolve(env: NodeJS.ProcessEnv, { isPackaged = false, home = HOME } = {}) {
  const app = { getPath: (kind: 'appData' | 'home') => (kind === 'appData' ? APP_DATA : home) }
  return createQuillsteadRuntimeEnvironment({ app, isPackaged, env })
}

describe('release channel', () => {
  // ' Staging ' is trimmed and lowercased to 'staging' before the lookup. In the last two rows ''
  // is falsy and falls through to the TAVEL value, while '  ' is truthy, wins, trims to nothing
  // and leaves the choice to `isPackaged`.
  it.each([
    { env: {}, isPackaged: false, channel: 'development' },
    { env: {}, isPackaged: true, channel: 'production' },
    { env: { QUILLSTEAD_ENV_CHANNEL: ' Staging ' }, isPackaged: true, channel: 'staging' },
    { env: { TAVEL_ENV_CHANNEL: 'production' }, isPackaged: false, channel: 'production' },
    { env: { QUILLSTEAD_ENV_CHANNEL: '', TAVEL_ENV_CHANNEL: 'staging' }, isPackaged: false, channel: 'staging' },
    { env: { QUILLSTEAD_ENV_CHANNEL: '  ', TAVEL_ENV_CHANNEL: 'staging' }, isPackaged: false, channel: 'development' },
  ])('$env, packaged $isPackaged: $channel', ({ env, isPackaged, channel }) => {
    expect(resolve(env, { isPackaged }).channel).toBe(channel)
  })

  // Every plain object inherits 'constructor', so this value is refused only because the lookup
  // accepts own keys alone.
  it.each(['qa', 'constructor'])('refuses %s, naming the current variable', (value) => {
    expect(() => resolve({ TAVEL_ENV_CHANNEL: value })).toThrow(`Unsupported QUILLSTEAD_ENV_CHANNEL: ${value}`)
  })
})

describe('storage locations', () => {
  it('lie below the folders of the channel', () => {
    expect(resolve({})).toMatchObject({
      userDataRoot: path.join(APP_DATA, 'com.quillstead.client.dev'),
      workspaceRoot: path.join(HOME, 'Quillstead-dev', 'workspace'),
      legacyUserDataRoots: [path.join(APP_DATA, 'com.tavel.client.dev')],
      legacyWorkspaceRoots: [path.join(HOME, 'Tavel-dev', 'workspace'), path.join(HOME, 'Tavel', 'workspace')],
      packagedRuntimeRoot: '',
    })
    // In production both candidates are the same 'Tavel' path, and removing duplicates leaves one.
    expect(resolve({}, { isPackaged: true }).legacyWorkspaceRoots).toEqual([path.join(HOME, 'Tavel', 'workspace')])
    // Without a home folder the path starts at the current directory, which is also where
    // `path.resolve` starts.
    expect(resolve({}, { home: '' }).workspaceRoot).toBe(path.resolve('Quillstead-dev/workspace'))
  })

  it('follow a user data root that is set, but the legacy roots do not', () => {
    const root = path.resolve('data')
    expect(resolve({ QUILLSTEAD_USER_DATA_DIR: ' data ' })).toMatchObject({
      userDataRoot: root,
      stateDbPath: path.join(root, 'quillstead-state.db'),
      tempRoot: path.join(root, 'runtime', 'tmp'),
      logRoot: path.join(root, 'logs'),
      attachmentRoot: path.join(root, 'attachments'),
      legacyUserDataRoots: [path.join(APP_DATA, 'com.tavel.client.dev')],
    })
  })

  it('take the legacy user data folder as one more source, never as the root', () => {
    const legacy = path.join(APP_DATA, 'com.tavel.client.dev')
    expect(resolve({ TAVEL_USER_DATA_DIR: legacy }).legacyUserDataRoots).toEqual([legacy])
    // A relative value is made absolute and comes before the channel's own legacy folder.
    expect(resolve({ TAVEL_USER_DATA_DIR: 'old' })).toMatchObject({
      userDataRoot: path.join(APP_DATA, 'com.quillstead.client.dev'),
      legacyUserDataRoots: [path.resolve('old'), legacy],
    })
  })
})

describe('storage preparation', () => {
  let folder: string
  beforeEach(async () => {
    folder = await mkdtemp(path.join(tmpdir(), 'runtime-environment-'))
  })
  afterEach(() => rm(folder, { recursive: true, force: true }))

  it('migrates while the user data root may still be missing, then creates the directories', async () => {
    const runtimeEnv = resolve({ QUILLSTEAD_USER_DATA_DIR: path.join(folder, 'data') })
    // Stands in for the migration and reports whether the root exists at the moment it is called.
    // Creating directories first would turn the answer into 'there'.
    const rootBefore = () =>
      stat(runtimeEnv.userDataRoot).then(
        () => 'there',
        () => 'missing',
      )
    const result = await prepareQuillsteadRuntimeEnvironmentStorage(runtimeEnv, {
      logger: console,
      migrateLegacyNamespace: rootBefore,
    })
    expect(result.namespaceMigration).toBe('missing')
    expect(result.prepared).toHaveLength(5)
    for (const directory of result.prepared) expect((await stat(directory)).isDirectory()).toBe(true)
  })

  it('fails when a directory cannot be created', async () => {
    // The file occupies the root's own path: creating the root there gives EEXIST, creating a
    // folder below it ENOTDIR. The calls run in parallel, so either may arrive first.
    await writeFile(path.join(folder, 'data'), 'a file in the way')
    const runtimeEnv = resolve({ QUILLSTEAD_USER_DATA_DIR: path.join(folder, 'data') })
    const options = { logger: console, migrateLegacyNamespace: async () => null }
    await expect(prepareQuillsteadRuntimeEnvironmentStorage(runtimeEnv, options)).rejects.toThrow(/EEXIST|ENOTDIR/)
  })
})
