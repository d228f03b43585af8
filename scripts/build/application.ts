import path from 'node:path'
import type { RolldownOutput } from 'rolldown'
import { ROOT } from '../setup/own-node.mjs'
import { bundleComputerUseHelper } from './computer-use-helper.ts'
import { bundleDevice, bundleFeishuConnector } from './device-bundle.ts'
import { bundleForNode } from './node-bundle.ts'
import { bundlePage } from './page-bundle.ts'
import { PRODUCT_MAPPING } from './product-mapping.ts'
import { generateProtocol } from './protocol.ts'

export interface BuiltApplication {
  shell: RolldownOutput
  page: RolldownOutput
  device: RolldownOutput
}

/** Builds all that runs: the programs and the page into `dist`, what belongs to the resources into these. */
export async function buildApplication(dist: string, resources: string): Promise<BuiltApplication> {
  // Tests that build the application have a mode of their own, but it has to be the one that users get.
  process.env['NODE_ENV'] = 'production'
  await generateProtocol()
  const [shell, page, device] = await Promise.all([
    bundleForNode({ main: path.join(ROOT, 'shell/main.ts'), ...PRODUCT_MAPPING }, path.join(dist, 'shell')),
    bundlePage(ROOT, path.join(dist, 'page')),
    bundleDevice(path.join(dist, 'device')),
    bundleFeishuConnector(path.join(dist, 'connector')),
    bundleComputerUseHelper(path.join(resources, 'computer-use-helper')),
  ])
  return { shell, page, device }
}
