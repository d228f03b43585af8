import { prepareDependencies } from './dependencies.mjs'
import { OWN_NODE, runsOnOwnNode } from './own-node.mjs'
import { run } from './processes.mjs'

/**
 * Installs the dependencies if need be. Answers true on the application's own Node; else the script runs to its end
 * in another process, on that Node, and nothing is left to do here.
 *
 * @param {string} script
 */
export async function reachOwnNode(script) {
  const hasNewRuntime = await prepareDependencies()
  if (!hasNewRuntime && runsOnOwnNode()) return true
  process.exitCode = await run(OWN_NODE, [script, ...process.argv.slice(2)])
  return false
}
