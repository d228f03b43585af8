import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { OWN_NODE, ROOT } from './own-node.mjs'
import { runQuietly } from './processes.mjs'
import { withSetupLock } from './setup-lock.mjs'

const STAMP = path.join(ROOT, 'dist/build.stamp')
const SOURCES = ['shell', 'renderer', 'packages', 'platform', 'protocol', 'scripts/build', 'package-lock.json']
const IRRELEVANT = /^(node_modules|gen)$|\.(test|fixture|bench)\.ts$|\.md$/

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
 * Stands for the contents of all sources. Made of sizes and times: reading everything would take longer than the
 * start.
 */
export function fingerprintSources() {
  const fingerprint = createHash('sha256')
  /** @param {string} file */
  const add = (file) => {
    const stat = statSync(file, { throwIfNoEntry: false })
    if (stat?.isDirectory()) {
      for (const name of readdirSync(file).sort()) if (!IRRELEVANT.test(name)) add(`${file}/${name}`)
    } else if (stat) {
      fingerprint.update(`${file} ${stat.size} ${stat.mtimeMs}\n`)
    }
  }
  for (const source of SOURCES) add(path.join(ROOT, source))
  return fingerprint.digest('hex')
}

/** @param {string} fingerprint Taken before the build: what changes meanwhile is built next time. */
export function markAsBuilt(fingerprint) {
  writeFileSync(STAMP, fingerprint)
}

function isBuilt() {
  try {
    return readFileSync(STAMP, 'utf8') === fingerprintSources()
  } catch {
    return false
  }
}
