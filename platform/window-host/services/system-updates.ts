import { readFileSync, watchFile } from 'node:fs'
import { join } from 'node:path'
import { doAfterTheEnd } from './after-the-end.ts'
import { createNotices } from './notices.ts'
import type { InstallingClient, UpdateClientDependencies } from './update-client.ts'
import { UpdateError, type UpdateInfo } from './update-feed.ts'

type SystemUpdateDependencies = Pick<
  UpdateClientDependencies,
  'version' | 'applicationFolder' | 'relaunch' | 'quit' | 'processId'
>

const LOOK_EVERY_MS = 5000

/**
 * For an application whose new versions come with those of the operating system. It notices that its files are another
 * version's, which then only needs a restart.
 */
export function createSystemUpdates(dependencies: SystemUpdateDependencies): InstallingClient {
  const { version, applicationFolder, relaunch, quit, processId = process.pid } = dependencies
  const manifest = join(applicationFolder, 'package.json')
  const notices = createNotices<{ none: [UpdateInfo]; downloaded: [UpdateInfo]; error: [Error] }>()
  let told = version

  function look(): UpdateInfo {
    const info = { version: installedVersion(manifest) ?? told, notes: '' }
    if (info.version === told) return info
    told = info.version
    notices.raise('downloaded', info)
    return info
  }

  return {
    isKeptBySystem: true,
    on: notices.on,
    configure: () => void watchFile(manifest, { interval: LOOK_EVERY_MS, persistent: false }, look),
    async check() {
      const info = look()
      if (info.version === version) notices.raise('none', info)
      return info
    },
    async download() {
      throw new UpdateError('UPDATE_BY_SYSTEM', 'New versions come with those of the operating system')
    },
    quitAndInstall(options) {
      if (!options.relaunch) return quit()
      doAfterTheEnd(processId, 'exec "$@"', [relaunch.file, ...relaunch.args], relaunch.env)
        .on('error', (error) => notices.raise('error', error))
        .on('spawn', quit)
    },
    async confirmVersion() {},
  }
}

/** Null while the package is being replaced. */
function installedVersion(manifest: string): string | null {
  try {
    return (JSON.parse(readFileSync(manifest, 'utf8')) as { version: string }).version
  } catch {
    return null
  }
}
