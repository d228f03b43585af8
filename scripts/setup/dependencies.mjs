import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { readStamp, writeStamp } from './fingerprint.mjs'
import { pathOfMachine } from './npm-environment.mjs'
import { OWN_NODE, ROOT } from './own-node.mjs'
import { runQuietly, SetupError } from './processes.mjs'
import { withSetupLock } from './setup-lock.mjs'

const LOCK_FILE = path.join(ROOT, 'package-lock.json')
const INSTALLED_LOCK_FILE = path.join(ROOT, 'node_modules/.package-lock.json')
const STAMP = path.join(ROOT, 'node_modules/.cache/dependencies.stamp')

/**
 * Installs the dependencies when the lock file has changed since.
 *
 * @returns {Promise<boolean>} Whether anything was installed.
 */
export async function prepareDependencies() {
  if (areInstalled()) return false
  return withSetupLock(async () => {
    if (areInstalled()) return false
    console.log('Installing the dependencies …')
    const install = [installCommand(), '--include=dev', '--no-audit', '--no-fund']
    await runQuietly('Installing the dependencies', 'npm', install, {
      env: { ...process.env, PATH: pathForNpm() },
      shell: process.platform === 'win32',
    })
    if (!existsSync(OWN_NODE)) {
      throw new SetupError(`The application's runtime doesn't exist for ${process.platform} on ${process.arch}.`)
    }
    writeStamp(STAMP, lockFileDigest())
    return true
  })
}

function areInstalled() {
  if (!existsSync(OWN_NODE)) return false
  const digest = lockFileDigest()
  if (readStamp(STAMP) === digest) return true
  if (!matchesInstalledPackages()) return false
  writeStamp(STAMP, digest)
  return true
}

/** Whoever installs a package by hand changes the lock file, but has everything already. */
function matchesInstalledPackages() {
  if (!existsSync(INSTALLED_LOCK_FILE)) return false
  const installed = readPackages(INSTALLED_LOCK_FILE)
  const { '': _project, ...wanted } = readPackages(LOCK_FILE)
  return Object.entries(wanted).every(([folder, { version, integrity, optional }]) => {
    const found = installed[folder]
    return found ? found.version === version && found.integrity === integrity : optional
  })
}

/**
 * @typedef {{ packages: Record<string, { version?: string, integrity?: string, optional?: boolean }> }} LockFile
 * @param {string} file
 */
function readPackages(file) {
  return /** @type {LockFile} */ (JSON.parse(readFileSync(file, 'utf8'))).packages
}

function lockFileDigest() {
  return createHash('sha256').update(readFileSync(LOCK_FILE)).digest('hex')
}

/**
 * npm scripts find the project's own Node first, which is about to be replaced. npm itself wants the Node that runs here:
 * it leaves out packages that another one couldn't use.
 */
function pathForNpm() {
  const isOwn = process.execPath.startsWith(path.join(ROOT, 'node_modules'))
  return [...(isOwn ? [] : [path.dirname(process.execPath)]), pathOfMachine()].join(path.delimiter)
}

/** A clean install removes everything first, this process's own executable too, which Windows refuses. */
function installCommand() {
  return process.platform === 'win32' ? 'install' : 'ci'
}
