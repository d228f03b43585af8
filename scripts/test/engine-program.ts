import { accessSync, constants, statfsSync } from 'node:fs'

const PROGRAM = '/usr/lib/chromium/chromium'
const SHARED_MEMORY = '/dev/shm'
const ENOUGH_BYTES = 4 * 1024 ** 3

/**
 * What Debian starts as its Chromium is a script, which looks at the system first: a fifth of a second for each of some
 * hundred starts. Tests can do without, unless it would find too little memory for the engine's processes to share.
 */
export function engineProgram(): { QUILLSTEAD_ENGINE?: string } {
  try {
    accessSync(PROGRAM, constants.X_OK)
    const { bavail, bsize } = statfsSync(SHARED_MEMORY)
    return bavail * bsize < ENOUGH_BYTES ? {} : { QUILLSTEAD_ENGINE: PROGRAM }
  } catch {
    return {}
  }
}
