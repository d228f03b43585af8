import { accessSync, constants } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isDiskFull } from '@quillstead/desktop-host-storage/damaged-files'
import gt from 'semver/functions/gt.js'
import type { UpdateClient } from '../../../shell/host/desktop-host.ts'
import { doAfterTheEnd } from './after-the-end.ts'
import { ProgramError, type RunProgram } from './child-processes.ts'
import { createNotices } from './notices.ts'
import { damagedFeed, readLatestRelease, UpdateError, type UpdateInfo, type UpdatePackage } from './update-feed.ts'
import { downloadPackage, type DownloadProgress } from './update-package.ts'

export interface UpdateClientDependencies {
  isPackaged: boolean
  /** What runs now. */
  version: string
  /** Replaced as a whole by an update. */
  applicationFolder: string
  /** In PEM format. A build without one gets no updates, since it could take anybody's. */
  publicKey: string | null
  /** How the application is started again. */
  relaunch: { file: string; args: string[]; env: NodeJS.ProcessEnv }
  fetch: typeof fetch
  run: RunProgram
  quit(): void
  platform?: NodeJS.Platform
  /** The installation waits for the end of this process. */
  processId?: number
}

export interface InstallingClient extends UpdateClient {
  /** Removes the version before this one. For when a window stands: until then the user may need it again. */
  confirmVersion(): Promise<void>
}

/**
 * Null where nothing can be replaced: unpackaged, without a key, and on Windows, where nobody has made an installer yet.
 *
 * A failed `check` or `download` rejects; 'error' tells only of what fails outside of them.
 */
export function createUpdateClient(dependencies: UpdateClientDependencies): InstallingClient | null {
  const { isPackaged, version, applicationFolder, publicKey, relaunch, fetch, run, quit } = dependencies
  const { platform = process.platform, processId = process.pid } = dependencies
  if (!isPackaged || !publicKey || platform === 'win32') return null

  const notices = createNotices<{
    checking: []
    available: [UpdateInfo]
    none: [UpdateInfo]
    progress: [DownloadProgress]
    downloaded: [UpdateInfo]
    error: [Error]
  }>()
  // Beside the application, so that moving it there is one step.
  const stagingFolder = `${applicationFolder}.update`
  const packageFile = join(stagingFolder, 'package.tar.gz')
  const contentFolder = join(stagingFolder, 'content')
  let feedUrl = ''
  let found: Update | null = null
  let staged: Update | null = null
  let downloading: Promise<string[]> | null = null
  let confirmed: Promise<void> | null = null

  async function stage(update: Update): Promise<string[]> {
    staged = null
    await rm(stagingFolder, { recursive: true, force: true })
    await mkdir(contentFolder, { recursive: true })
    try {
      await downloadPackage(fetch, update.package, packageFile, (progress) => notices.raise('progress', progress))
      // What it says is read below.
      const env = { ...process.env, LC_ALL: 'C' }
      await run('tar', ['-xzf', packageFile, '-C', contentFolder, '--strip-components=1'], { env })
    } catch (error) {
      await rm(stagingFolder, { recursive: true, force: true })
      if (!isWithoutRoom(error)) throw error
      const fullFolder = dirname(applicationFolder)
      throw new UpdateError('UPDATE_WITHOUT_ROOM', 'The disk is full', { cause: error, fullFolder })
    }
    staged = update
    notices.raise('downloaded', update.info)
    return [packageFile]
  }

  return {
    configure: (options) => void (feedUrl = options.feedUrl),
    on: notices.on,
    async check() {
      notices.raise('checking')
      const target = `${platform}-${process.arch}`
      const { info, package: file } = await readLatestRelease({ fetch, feedUrl, target, publicKey })
      const isNewer = gt(info.version, version)
      if (isNewer && !file) throw damagedFeed()
      found = isNewer && file ? { info, package: file } : null
      notices.raise(found ? 'available' : 'none', info)
      return info
    },
    async download() {
      if (!found) throw new UpdateError('UPDATE_NOT_FOUND', 'No update has been found yet')
      downloading ??= stage(found).finally(() => (downloading = null))
      return downloading
    },
    quitAndInstall(options) {
      if (!staged) throw new UpdateError('UPDATE_NOT_DOWNLOADED', 'No update has been downloaded yet')
      const restart = options.relaunch ? [relaunch.file, ...relaunch.args] : []
      doAfterTheEnd(processId, INSTALL, [applicationFolder, stagingFolder, ...restart], relaunch.env)
        .on('error', (error) => notices.raise('error', error))
        .on('spawn', quit)
    },
    confirmVersion: () => (confirmed ??= rm(stagingFolder, { recursive: true, force: true })),
  }
}

function isWithoutRoom(error: unknown): boolean {
  const said = error instanceof ProgramError ? error.stderr : ''
  return isDiskFull(error) || /No space left on device|Disk quota exceeded/.test(said)
}

/** Whether this user could put another folder in the application's place. */
export function canReplace(applicationFolder: string): boolean {
  try {
    for (const folder of [applicationFolder, dirname(applicationFolder)]) accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}

interface Update {
  info: UpdateInfo
  package: UpdatePackage
}

/**
 * Arguments: application folder, staging folder, command that starts the application again. The user goes on with the
 * old version when the new one fails before it has removed the old one.
 */
const INSTALL = `
  application=$1 staging=$2
  shift 2
  if mv "$application" "$staging/old"; then
    mv "$staging/content" "$application" || mv "$staging/old" "$application"
  fi
  [ "$#" -gt 0 ] || exit 0
  "$@" &
  new=$!
  while [ -e "$staging/old" ] && kill -0 "$new" 2>/dev/null; do sleep 0.5; done
  [ -e "$staging/old" ] || exit 0
  wait "$new" && exit 0
  mv "$application" "$staging/failed" && mv "$staging/old" "$application" && exec "$@"`
