import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { OWN_NODE, ROOT } from './own-node.mjs'
import { runQuietly } from './processes.mjs'
import { withSetupLock } from './setup-lock.mjs'

const STAMP = path.join(ROOT, 'dist/build.stamp')
const SOURCES = ['shell', 'renderer', 'packages', 'platform', 'protocol', 'resources', 'scripts/build', 'scripts/build.ts', 'package-lock.json']
const IRRELEVANT = /^(node_modules|gen|dist)$|\.(test|bench)\.ts$|\.md$/

/** Builds the application when its sources have changed since. */
export async function prepareBuild() {
  if (readStamp() === sourcesDigest()) return
  await withSetupLock(async () => {
    // Taken first: what changes during the build is built next time.
    const digest = sourcesDigest()
    if (readStamp() === digest) return
    console.log('Building the application …')
    await runQuietly('The build', OWN_NODE, [path.join(ROOT, 'scripts/build.ts')])
    writeFileSync(STAMP, digest)
  })
}

/** Sizes and times stand for the contents: reading everything would take longer than the start. */
function sourcesDigest() {
  const digest = createHash('sha256')
  /** @param {string} file */
  const add = (file) => {
    const stat = statSync(file, { throwIfNoEntry: false })
    if (!stat) return
    if (!stat.isDirectory()) return void digest.update(`${file} ${stat.size} ${stat.mtimeMs}\n`)
    for (const name of readdirSync(file).sort()) if (!IRRELEVANT.test(name)) add(`${file}/${name}`)
  }
  for (const source of SOURCES) add(path.join(ROOT, source))
  return digest.digest('hex')
}

function readStamp() {
  try {
    return readFileSync(STAMP, 'utf8')
  } catch {
    return null
  }
}
