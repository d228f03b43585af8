// Plain JavaScript, since the bootstrap reads it before anything is installed.
import { accessSync, constants, realpathSync, statSync } from 'node:fs'
import path from 'node:path'

/** Names the executable to use instead of an installed browser. */
export const ENGINE_SETTING = 'QUILLSTEAD_ENGINE'

/**
 * The executable of the browser engine that draws the windows, or null when this machine has none.
 *
 * @param {NodeJS.ProcessEnv} env
 * @param {NodeJS.Platform} platform
 * @returns {string | null}
 */
export function findEngine(env = process.env, platform = process.platform) {
  const chosen = env[ENGINE_SETTING]?.trim()
  if (chosen) {
    const found = chosen.includes(path.sep) ? path.resolve(chosen) : onPath(chosen, env)
    if (found && isExecutable(found)) return found
    throw new Error(`${ENGINE_SETTING} names no program that can be run: ${chosen}`)
  }
  return candidates(env, platform).find(isExecutable) ?? null
}

/**
 * An engine that this machine has, and that can't be used since it may not open the profile's folder.
 *
 * @returns {string | null}
 */
export function findConfinedEngine(env = process.env, platform = process.platform) {
  return platform === 'linux' ? (programs(env).find(isConfined) ?? null) : null
}

/**
 * @param {NodeJS.ProcessEnv} env
 * @param {NodeJS.Platform} platform
 * @returns {string[]}
 */
function candidates(env, platform) {
  if (platform === 'darwin') {
    const folders = ['/Applications', path.join(env.HOME ?? '/', 'Applications')]
    return ['Google Chrome', 'Chromium', 'Microsoft Edge'].flatMap((name) =>
      folders.map((folder) => path.join(folder, `${name}.app/Contents/MacOS/${name}`)),
    )
  }
  if (platform === 'win32') {
    const folders = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter((folder) => folder != null)
    return [
      'Google/Chrome/Application/chrome',
      'Chromium/Application/chrome',
      'Microsoft/Edge/Application/msedge',
    ].flatMap((name) => folders.map((folder) => path.join(folder, `${name}.exe`)))
  }
  return programs(env).filter((program) => !isConfined(program))
}

/** @param {NodeJS.ProcessEnv} env */
function programs(env) {
  const names = ['chromium', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable', 'microsoft-edge']
  return names.flatMap((name) => onPath(name, env) ?? [])
}

/**
 * @param {string} name
 * @param {NodeJS.ProcessEnv} env
 */
function onPath(name, env) {
  const folders = (env.PATH ?? '').split(path.delimiter).filter(Boolean)
  return folders.map((folder) => path.join(folder, name)).find(isExecutable) ?? null
}

/**
 * A snap may not write to the hidden folders of a home, where the profile lies.
 *
 * @param {string} program
 */
function isConfined(program) {
  return program.startsWith('/snap/') || path.basename(realpathSync(program)) === 'snap'
}

/** @param {string} file */
function isExecutable(file) {
  try {
    accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false
  }
}
