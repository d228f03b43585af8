import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** Linux desktops let people choose it, and name it in their language. */
export function userDownloadsFolder(platform = process.platform, env = process.env, home = homedir()): string {
  const configured = platform === 'linux' ? env.XDG_DOWNLOAD_DIR || readUserFolder(env, home) : null
  return configured?.replace(/^\$HOME(?=\/|$)/, home) || join(home, 'Downloads')
}

function readUserFolder(env: NodeJS.ProcessEnv, home: string): string | null {
  try {
    const settings = readFileSync(join(env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs'), 'utf8')
    return /^\s*XDG_DOWNLOAD_DIR="([^"]+)"/m.exec(settings)?.[1] ?? null
  } catch {
    return null
  }
}
