import { accessSync, constants, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'

/** The page engine puts a socket there, and the system allows its path some 100 bytes. */
const MAX_PATH = process.platform === 'win32' ? Infinity : 60

/**
 * Names another temporary folder in the environment when the system's is of no use: neither the page engine nor the
 * agent's device starts without one.
 */
export function ensureTemporaryFolder(env: NodeJS.ProcessEnv, ownFolder: string, systemFolder = tmpdir()): void {
  if (isUsable(systemFolder)) return
  const other = ['/tmp', '/var/tmp'].find(isUsable) ?? ownFolder
  if (other === ownFolder) mkdirSync(ownFolder, { recursive: true })
  for (const name of ['TMPDIR', 'TMP', 'TEMP']) env[name] = other
}

function isUsable(folder: string): boolean {
  if (Buffer.byteLength(folder) > MAX_PATH) return false
  try {
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}
