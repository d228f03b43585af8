import { existsSync, globSync } from 'node:fs'
import { readdir, rm, stat, utimes } from 'node:fs/promises'
import path from 'node:path'
import { fingerprint } from '../../scripts/setup/fingerprint.mjs'
import { OWN_NODE, ROOT } from '../../scripts/setup/own-node.mjs'
import { runQuietly } from '../../scripts/setup/processes.mjs'
import { withSetupLock } from '../../scripts/setup/setup-lock.mjs'

const BUILDS = path.join(ROOT, '.cache/sample-pages')
const BUILDER = 'tests/kit-gallery/build-pages.ts'
const SOURCES = ['renderer', 'packages', 'protocol', 'scripts/build', 'package-lock.json', 'tests/*/page', BUILDER]
/** Pages use fixtures, too. */
const IRRELEVANT = /^(node_modules|gen)$|\.(test|bench)\.ts$|\.md$/
const LONGEST_RUN_MS = 60 * 60 * 1000

/** Answers the folder in which all sample pages are built, each below the path of its sources. */
export async function buildSamplePages(): Promise<string> {
  // A folder of its own for each state of the sources: others may still be looking at the pages from before.
  const folder = path.join(BUILDS, fingerprint(globSync(SOURCES, { cwd: ROOT }).sort(), IRRELEVANT).slice(0, 16))
  if (!existsSync(folder)) {
    await withSetupLock(async () => {
      if (existsSync(folder)) return
      await removeOldBuilds()
      await runQuietly('The build of the sample pages', OWN_NODE, [path.join(ROOT, BUILDER), folder])
    })
  }
  const now = new Date()
  await utimes(folder, now, now)
  return folder
}

async function removeOldBuilds(): Promise<void> {
  for (const name of await readdir(BUILDS).catch(() => [])) {
    const build = path.join(BUILDS, name)
    const { mtimeMs } = await stat(build)
    if (Date.now() - mtimeMs > LONGEST_RUN_MS) await rm(build, { recursive: true })
  }
}
