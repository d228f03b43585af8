import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { ROOT } from './own-node.mjs'

/** Skills are told to the agent as they stand. */
const IRRELEVANT = /^(node_modules|gen)$|\.(test|fixture|bench)\.ts$|(?<!^SKILL)\.md$/

/**
 * Stands for the contents of files and folders. Made of sizes and times: reading everything would take longer than
 * the start of the application.
 *
 * @param {string[]} sources Paths from the repository's root.
 * @param {RegExp} [irrelevant] Names of files and folders in them that don't count.
 */
export function fingerprint(sources, irrelevant = IRRELEVANT) {
  const hash = createHash('sha256')
  /** @param {string} file */
  const add = (file) => {
    const stat = statSync(file, { throwIfNoEntry: false })
    if (stat?.isDirectory()) {
      for (const name of readdirSync(file).sort()) if (!irrelevant.test(name)) add(`${file}/${name}`)
    } else if (stat) {
      hash.update(`${file} ${stat.size} ${stat.mtimeMs}\n`)
    }
  }
  for (const source of sources) add(path.join(ROOT, source))
  return hash.digest('hex')
}

/**
 * A stamp is the file that says of which sources something was made.
 *
 * @param {string} stamp
 */
export function readStamp(stamp) {
  try {
    return readFileSync(stamp, 'utf8')
  } catch {
    return null
  }
}

/**
 * @param {string} stamp
 * @param {string} text
 */
export function writeStamp(stamp, text) {
  mkdirSync(path.dirname(stamp), { recursive: true })
  writeFileSync(stamp, text)
}
