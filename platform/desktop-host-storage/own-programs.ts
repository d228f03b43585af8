import { closeSync, openSync, readSync } from 'node:fs'

/**
 * The command that starts a program of the application's own. Scripts for Node run on the one that runs already: nobody
 * else has to have one.
 */
export function ownProgramCommand(path: string): [file: string, ...args: string[]] {
  return isForNode(path) ? [process.execPath, path] : [path]
}

function isForNode(path: string): boolean {
  const start = Buffer.alloc(40)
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
  return /^#!.*\bnode\b/.test(start.toString())
}
