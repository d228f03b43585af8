import { readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { describeScripts } from './build/output-size.ts'
import { bundlePage } from './build/page-bundle.ts'
import { bundleShell } from './build/shell-bundle.ts'

const DAY = 24 * 60 * 60 * 1000

const root = path.resolve(import.meta.dirname, '..')
const dist = path.join(root, 'dist')

const [shell, page] = await Promise.all([
  bundleShell(root, path.join(dist, 'shell')),
  bundlePage(root, path.join(dist, 'page')),
])
await removeLeftovers(dist)
console.log(`Shell: ${describeScripts(shell.output)}`)
console.log(`Page: ${describeScripts(page.output)}`)

/**
 * An application that runs while it is built anew still loads files of the build that it was started from, so these
 * stay for a day.
 */
async function removeLeftovers(folder: string): Promise<void> {
  const files = await readdir(folder, { recursive: true, withFileTypes: true })
  await Promise.all(
    files.map(async (entry) => {
      const file = path.join(entry.parentPath, entry.name)
      if (entry.isFile() && Date.now() - (await stat(file)).mtimeMs > DAY) await rm(file)
    }),
  )
}
