import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { ROOT } from './own-node.mjs'

const LOCK = path.join(ROOT, '.cache/setup.lock')

/**
 * Two launches at once must not install or build into the same folders.
 *
 * @template T
 * @param {() => Promise<T>} work
 * @returns {Promise<T>}
 */
export async function withSetupLock(work) {
  mkdirSync(path.dirname(LOCK), { recursive: true })
  if (!take()) {
    console.log(`Waiting for another start, which holds ${LOCK} …`)
    while (!take()) await delay(200)
  }
  const release = () => rmSync(LOCK, { force: true })
  process.once('exit', release)
  try {
    return await work()
  } finally {
    process.off('exit', release)
    release()
  }
}

function take() {
  try {
    writeFileSync(LOCK, String(process.pid), { flag: 'wx' })
    return true
  } catch (error) {
    const isThere = hasCode(error, 'EEXIST')
    // On a full disk an empty file is left, which would look like one that is just being written.
    if (!isThere || !isHeld()) rmSync(LOCK, { force: true })
    if (!isThere) throw error
    return false
  }
}

function isHeld() {
  try {
    const owner = Number(readFileSync(LOCK, 'utf8'))
    // Empty for the instant between its creation and the first byte.
    return owner === 0 || process.kill(owner, 0)
  } catch (error) {
    return hasCode(error, 'EPERM')
  }
}

/**
 * @param {unknown} error
 * @param {string} code
 */
function hasCode(error, code) {
  return error instanceof Error && 'code' in error && error.code === code
}
