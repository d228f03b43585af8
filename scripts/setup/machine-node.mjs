import { readFileSync } from 'node:fs'
import path from 'node:path'
import { ROOT } from './own-node.mjs'

/**
 * What to tell whoever has a Node on which not even the set-up runs, or null.
 *
 * @param {string} version
 * @returns {string | null}
 */
export function objectionToNode(version = process.versions.node) {
  /** @type {{ engines: { node: string } }} */
  const { engines } = JSON.parse(readFileSync(path.join(ROOT, 'package.json'), 'utf8'))
  const needed = engines.node.replace('>=', '')
  const isEnough = version.localeCompare(needed, 'en', { numeric: true }) >= 0
  return isEnough ? null : `Node ${needed} or newer is needed, this is ${version}.`
}
