import { homedir } from 'node:os'
import path from 'node:path'

export interface CompiledCodeSources {
  appRoot: string
  isPackaged: boolean
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
  home?: string
}

/**
 * Where Node keeps compiled code, which saves a tenth of each start. An installed application's own folder belongs to
 * the package manager or somebody else, so there it is the user's folder for what can be made anew.
 */
export function compiledCodeFolder(sources: CompiledCodeSources): string {
  const { appRoot, isPackaged, platform = process.platform, env = process.env, home = homedir() } = sources
  if (!isPackaged) return path.join(appRoot, 'dist/compiled')
  return path.join(cacheFolder(platform, env, home), 'quillstead/compiled')
}

function cacheFolder(platform: NodeJS.Platform, env: NodeJS.ProcessEnv, home: string): string {
  if (platform === 'darwin') return path.join(home, 'Library/Caches')
  if (platform === 'win32') return env.LOCALAPPDATA || path.join(home, 'AppData/Local')
  // A relative one doesn't count.
  return path.isAbsolute(env.XDG_CACHE_HOME ?? '') ? env.XDG_CACHE_HOME! : path.join(home, '.cache')
}
