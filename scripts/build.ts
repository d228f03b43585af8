import { readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { buildApplication } from './build/application.ts'
import { DEVICE_PROGRAM } from './build/device-bundle.ts'
import { describeScripts } from './build/output-size.ts'
import { stampBuild } from './setup/build.mjs'
import { ROOT } from './setup/own-node.mjs'

const DAY = 24 * 60 * 60 * 1000
const dist = path.join(ROOT, 'dist')

await stampBuild(async () => {
  const { shell, page, device } = await buildApplication(dist, path.join(ROOT, 'resources'))
  await removeLeftovers(dist)
  console.log(`Shell: ${describeScripts(shell.output, 'main')}`)
  console.log(`Page: ${describeScripts(page.output, 'index')}`)
  console.log(`Device: ${describeScripts(device.output, DEVICE_PROGRAM)}`)
})

/**
 * An application that runs while it is built anew still loads files of the build that it was started from, so these
 * stay for a day.
 */
async function removeLeftovers(folder: string): Promise<void> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).map((entry) => path.join(entry.parentPath, entry.name))
  await Promise.all(
    files.map(async (file) => {
      // Such an application also puts compiled code here, by way of files that are gone at once.
      const status = await stat(file, { throwIfNoEntry: false })
      if (status && Date.now() - status.mtimeMs > DAY) await rm(file)
    }),
  )
}
