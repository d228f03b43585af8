import { existsSync, readFileSync } from 'node:fs'
import { ENGINE_SETTING, findEngine } from '../../platform/window-host/engine-location.mjs'
import { runQuietly, SetupError } from './processes.mjs'
import { withSetupLock } from './setup-lock.mjs'

/** What a browser engine wants beside it on Debian. Without the last two, Chinese and emoji show as boxes. */
export const DEBIAN_RECOMMENDS = ['chromium-sandbox', 'fonts-liberation', 'fonts-noto-cjk', 'fonts-noto-color-emoji']
const DEBIAN_PACKAGES = ['chromium', ...DEBIAN_RECOMMENDS]

/** Makes sure that there is a browser engine to draw the windows: installs one where that needs no question. */
export async function prepareEngine() {
  if (hasEngine()) return
  if (!isDebian()) {
    throw new SetupError(
      'No browser engine was found to draw the windows. Install Chromium, Google Chrome or Microsoft Edge, ' +
        `or name an executable of one in the environment variable ${ENGINE_SETTING}.`,
    )
  }
  if (process.getuid?.() !== 0) {
    throw new SetupError(
      'No browser engine was found to draw the windows. Install one with ' +
        `"sudo apt-get install ${DEBIAN_PACKAGES.join(' ')}", or name an executable in the environment variable ` +
        `${ENGINE_SETTING}.`,
    )
  }
  await withSetupLock(async () => {
    if (hasEngine()) return
    console.log('Installing a browser engine …')
    const options = { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } }
    await runQuietly('Reading the package lists', 'apt-get', ['update'], options)
    const install = ['install', '--yes', '--no-install-recommends', '-o', 'DPkg::Lock::Timeout=300', ...DEBIAN_PACKAGES]
    await runQuietly('Installing a browser engine', 'apt-get', install, options)
  })
}

function hasEngine() {
  try {
    return findEngine() !== null
  } catch (error) {
    throw new SetupError(error instanceof Error ? error.message : String(error))
  }
}

function isDebian() {
  return existsSync('/etc/os-release') && /^ID=debian$/m.test(readFileSync('/etc/os-release', 'utf8'))
}
