import path from 'node:path'
import { ROOT } from './own-node.mjs'

/**
 * Takes out of an environment what npm sets for its scripts, in place. The application's own tools would otherwise be
 * the first that its user's programs find.
 *
 * @param {NodeJS.ProcessEnv} env
 */
export function leaveNpm(env) {
  env.PATH = pathOfMachine(env.PATH)
  // Without npm these are the user's own.
  if (env.npm_lifecycle_event === undefined) return
  for (const name of Object.keys(env)) {
    if (/^npm_/i.test(name) || NPM_NAMES.includes(name)) delete env[name]
  }
}

/** npm puts its folders before those of the machine. */
export function pathOfMachine(searchPath = process.env.PATH ?? '') {
  const folders = searchPath.split(path.delimiter)
  const lastOfNpm = folders.findLastIndex((folder) => path.basename(folder) === 'node-gyp-bin')
  const own = path.join(ROOT, 'node_modules')
  return folders
    .slice(lastOfNpm + 1)
    .filter((folder) => !folder.startsWith(own))
    .join(path.delimiter)
}

const NPM_NAMES = ['NODE', 'INIT_CWD', 'COLOR']
