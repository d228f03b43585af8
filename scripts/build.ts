import { readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { bundleComputerUseHelper } from './build/computer-use-helper.ts'
import { bundleDevice, bundleFeishuConnector, DEVICE_PROGRAM } from './build/device-bundle.ts'
import { bundleForNode } from './build/node-bundle.ts'
import { describeScripts } from './build/output-size.ts'
import { bundlePage } from './build/page-bundle.ts'
import { PRODUCT_MAPPING } from './build/product-mapping.ts'
import { generateProtocol } from './build/protocol.ts'
import { stampBuild } from './setup/build.mjs'
import { ROOT } from './setup/own-node.mjs'

const DAY = 24 * 60 * 60 * 1000
const dist = path.join(ROOT, 'dist')

// Tests that build the application have a mode of their own, but it has to be the one that users get.
process.env['NODE_ENV'] = 'production'

await stampBuild(async () => {
  await generateProtocol()
  const [shell, page, device] = await Promise.all([
    bundleForNode({ main: path.join(ROOT, 'shell/main.ts'), ...PRODUCT_MAPPING }, path.join(dist, 'shell')),
    bundlePage(ROOT, path.join(dist, 'page')),
    bundleDevice(path.join(dist, 'device')),
    bundleFeishuConnector(path.join(dist, 'connector')),
    bundleComputerUseHelper(path.join(ROOT, 'resources/computer-use-helper')),
  ])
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
