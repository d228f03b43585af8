import path from 'node:path'
import { bundleForNode } from '../build/node-bundle.ts'
import { fingerprint, readStamp, writeStamp } from '../setup/fingerprint.mjs'
import { ROOT } from '../setup/own-node.mjs'
import { withSetupLock } from '../setup/setup-lock.mjs'
import { BUNDLED_APPLICATION } from './source-loading.mjs'

const STAMP = path.join(BUNDLED_APPLICATION, 'sources.stamp')
const ENTRY = 'tests/shell/application-modules.ts'
const SOURCES = [ENTRY, 'shell', 'packages', 'platform', 'protocol', 'scripts/build', 'package-lock.json']
/** The cloud service, and both know each other's errors by their classes. */
const OUTLIVES_IT = /^@quillstead\/cloud\//

/**
 * Bundles the application that tests start in their own process: each start loads it anew, and its sources are a thousand
 * files.
 */
export async function setup(): Promise<void> {
  if (readStamp(STAMP) === fingerprint(SOURCES)) return
  await withSetupLock(async () => {
    const sources = fingerprint(SOURCES)
    if (readStamp(STAMP) === sources) return
    // Node would read the map of each file when it loads it.
    const options = { external: OUTLIVES_IT, sourcemap: false }
    await bundleForNode({ 'application-modules': path.join(ROOT, ENTRY) }, BUNDLED_APPLICATION, options)
    writeStamp(STAMP, sources)
  })
}
