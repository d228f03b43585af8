import path from 'node:path'
import { fingerprint, readStamp, writeStamp } from './fingerprint.mjs'
import { OWN_NODE, ROOT } from './own-node.mjs'
import { runQuietly } from './processes.mjs'
import { withSetupLock } from './setup-lock.mjs'

const STAMP = path.join(ROOT, 'dist/build.stamp')
const SOURCES = [
  'shell',
  'renderer',
  'packages',
  'platform',
  'protocol',
  'resources/presentations',
  'scripts/build',
  'scripts/build.ts',
  'package-lock.json',
]

/** Builds the application when its sources have changed since. */
export async function prepareBuild() {
  if (isBuilt()) return
  await withSetupLock(async () => {
    if (isBuilt()) return
    console.log('Building the application …')
    await runQuietly('The build', OWN_NODE, [path.join(ROOT, 'scripts/build.ts')])
  })
}

/**
 * Remembers of which sources the build is made; what changes during the build is built next time.
 *
 * @param {() => Promise<void>} build
 */
export async function stampBuild(build) {
  const sources = fingerprint(SOURCES)
  await build()
  writeStamp(STAMP, sources)
}

function isBuilt() {
  return readStamp(STAMP) === fingerprint(SOURCES)
}
