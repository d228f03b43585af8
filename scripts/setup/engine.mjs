import { existsSync, readFileSync } from 'node:fs'
import { ENGINE_SETTING, findConfinedEngine, findEngine } from '../../platform/window-host/engine-location.mjs'
import { runQuietly, SetupError } from './processes.mjs'
import { withSetupLock } from './setup-lock.mjs'

/**
 * What a browser engine wants beside it on Debian. Without its package of languages it speaks English only, and without
 * these fonts Chinese, emoji and signs show as boxes.
 */
export const DEBIAN_RECOMMENDS = [
  'chromium-sandbox',
  'fonts-liberation',
  'fonts-dejavu-core',
  'fonts-noto-cjk',
  'fonts-noto-color-emoji',
  'fonts-lohit-deva',
]
const DEBIAN_PACKAGES = ['chromium', 'chromium-l10n', ...DEBIAN_RECOMMENDS]

/** Makes sure that there is a browser engine to draw the windows: installs one where that needs no question. */
export async function prepareEngine() {
  if (hasEngine()) return
  if (!isDebian()) {
    const confined = findConfinedEngine()
    throw new SetupError(
      confined
        ? `${confined} is a snap, which can't open the application's own folder. Install Google Chrome or ` +
            'Microsoft Edge as a package.'
        : 'A browser is needed to draw the windows. Install Chromium, Google Chrome or Microsoft Edge, or name the ' +
            `program of one in the environment variable ${ENGINE_SETTING}.`,
    )
  }
  if (process.getuid?.() !== 0) {
    throw new SetupError(`A browser is needed to draw the windows: sudo apt-get install ${DEBIAN_PACKAGES.join(' ')}`)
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
