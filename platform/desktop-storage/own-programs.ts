import { closeSync, openSync, readSync } from 'node:fs'

/**
 * The command that starts a program of the application's own. A script runs on the Node that runs already: nobody else
 * has to have one.
 */
export function ownProgramCommand(path: string): [file: string, ...args: string[]] {
  return isScript(path) ? [process.execPath, path] : [path]
}

function isScript(path: string): boolean {
  const start = Buffer.alloc(2)
  try {
    const file = openSync(path, 'r')
    try {
      readSync(file, start)
    } finally {
      closeSync(file)
    }
  } catch {
    // Starting it tells what is wrong.
  }
  return start.toString() === '#!'
}
