import { accessSync, constants, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'

/**
 * Names another temporary folder in the environment when the system's can't be written: neither the page engine nor
 * the agent's device starts without one.
 */
export function ensureTemporaryFolder(env: NodeJS.ProcessEnv, ownFolder: string, systemFolder = tmpdir()): void {
  if (isWritable(systemFolder)) return
  const other = ['/tmp', '/var/tmp'].find(isWritable) ?? ownFolder
  if (other === ownFolder) mkdirSync(ownFolder, { recursive: true })
  for (const name of ['TMPDIR', 'TMP', 'TEMP']) env[name] = other
}

function isWritable(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}
