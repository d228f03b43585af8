import { spawn } from 'node:child_process'
import { constants } from 'node:os'
import { objectionToNode } from './machine-node.mjs'
import { ROOT } from './own-node.mjs'

/** Something that the person at the keyboard can mend: shown without a stack. */
export class SetupError extends Error {}

/**
 * Runs the main function of a program. A `SetupError` ends it with the message alone.
 *
 * @param {() => Promise<void>} main
 */
export async function asProgram(main) {
  try {
    const objection = objectionToNode()
    if (objection) throw new SetupError(objection)
    await main()
  } catch (error) {
    if (!(error instanceof SetupError)) throw error
    console.error(error.message)
    process.exitCode = 1
  }
}

/** @type {Set<import('node:child_process').ChildProcess>} */
const running = new Set()
/** @type {NodeJS.Signals | null} */
let stopSignal = null

/**
 * Runs a program in the project's folder and answers its exit code. A signal that asks this process to stop goes to
 * the programs that it runs; it ends after them.
 *
 * @param {string} program
 * @param {string[]} args
 * @param {import('node:child_process').SpawnOptions} [options]
 * @param {(output: string) => void} [keepOutput] Gets what the program printed, instead of the terminal.
 * @returns {Promise<number>}
 */
export function run(program, args, options, keepOutput) {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { cwd: ROOT, stdio: keepOutput ? 'pipe' : 'inherit', ...options })
    child.stdin?.end()
    /** @type {Buffer[]} */
    const output = []
    const keep = (/** @type {Buffer} */ chunk) => void output.push(chunk)
    child.stdout?.on('data', keep)
    child.stderr?.on('data', keep)
    child.once('error', (error) => {
      forget(child)
      reject(error)
    })
    child.once('close', (exitCode, signal) => {
      const code = exitCode ?? 128 + (signal ? constants.signals[signal] : 0)
      forget(child)
      if (!stopSignal) {
        keepOutput?.(Buffer.concat(output).toString())
        resolve(code)
      } else if (running.size === 0) {
        process.exit(code || 128 + constants.signals[stopSignal])
      }
    })
    if (running.size === 0) for (const name of STOP_SIGNALS) process.on(name, stopAll)
    running.add(child)
  })
}

/**
 * Runs a program whose output matters only when it fails.
 *
 * @param {string} what Names the work in the message of a failure.
 * @param {string} program
 * @param {string[]} args
 * @param {import('node:child_process').SpawnOptions} [options]
 */
export async function runQuietly(what, program, args, options) {
  let output = ''
  const code = await run(program, args, options, (text) => (output = text))
  if (code !== 0) throw new SetupError(`${what} failed.\n${output.trimEnd()}`)
}

/** Asks this process to stop, as a signal would, when the one that started it has gone without a word. */
export function endWithParent() {
  const parent = process.ppid
  const watch = setInterval(() => {
    if (process.ppid === parent && isAlive(parent)) return
    clearInterval(watch)
    if (!process.emit('SIGTERM', 'SIGTERM')) process.exit(128 + constants.signals.SIGTERM)
  }, 1000)
  watch.unref()
}

/** @type {NodeJS.Signals[]} */
const STOP_SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP']

/** @param {NodeJS.Signals} signal */
function stopAll(signal) {
  stopSignal ??= signal
  for (const child of running) child.kill(signal)
}

/** @param {import('node:child_process').ChildProcess} child */
function forget(child) {
  running.delete(child)
  if (running.size === 0) for (const name of STOP_SIGNALS) process.off(name, stopAll)
}

/** @param {number} pid */
function isAlive(pid) {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    // The parent may belong to another user.
    return error instanceof Error && 'code' in error && error.code === 'EPERM'
  }
}
