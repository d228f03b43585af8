import { accessSync, constants } from 'node:fs'
import { hasSharedMemory } from './shared-memory.ts'

const PROGRAM = '/usr/lib/chromium/chromium'

/**
 * What Debian starts as its Chromium is a script, which looks at the system first: a fifth of a second for each of some
 * hundred starts. Tests can do without, unless it would find too little memory for the engine's processes to share.
 */
export function engineProgram(): { QUILLSTEAD_ENGINE?: string } {
  try {
    accessSync(PROGRAM, constants.X_OK)
    return hasSharedMemory() ? { QUILLSTEAD_ENGINE: PROGRAM } : {}
  } catch {
    return {}
  }
}
