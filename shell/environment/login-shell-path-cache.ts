/** Remembers what a login shell answered, for as long as nothing that shapes its answer has changed. */
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { replaceCacheFile } from './cache-file.ts'

/** What the answer of a login shell depends on. */
export interface LoginShellState {
  shell: string
  home: string
  startupFiles: readonly StartupFileState[]
}

/**
 * An absent file is recorded too, so creating, say, a .zprofile later makes the state differ and
 * voids the remembered answer.
 */
export type StartupFileState =
  | { path: string; exists: true; mtimeMs: number; size: number }
  | { path: string; exists: false }

const SCHEMA = 'quillstead.login-shell-path-cache.v1'

/** Fails when a start-up file is there but cannot be examined. */
export async function inspectLoginShell(shell: string, env: NodeJS.ProcessEnv): Promise<LoginShellState> {
  // Without HOME the list stays empty, and a later comparison rests on the shell and the empty
  // home alone.
  const home = env.HOME?.trim() ?? ''
  const startupFiles = home ? await Promise.all(startupFilePaths(shell, home, env.ZDOTDIR).map(inspectFile)) : []
  return { shell, home, startupFiles }
}

/** Null when there is no answer that still holds. */
export async function readLoginShellPath(
  cachePath: string,
  state: LoginShellState,
  { nowMs, maxAgeMs }: { nowMs: number; maxAgeMs: number },
): Promise<string | null> {
  const record = await readRecord(cachePath)
  if (!record) return null
  const { schema, path: loginPath, createdAtMs, shell, home, startupFiles } = record
  // The comparison is strict and heeds the order of the files, which startupFilePaths keeps fixed
  // for a given shell.
  if (schema !== SCHEMA || !isDeepStrictEqual({ shell, home, startupFiles }, state)) return null
  // An answer exactly maxAgeMs old still holds; one dated after nowMs, as when the clock was set
  // back, does not.
  if (typeof createdAtMs !== 'number' || !(createdAtMs <= nowMs && nowMs - createdAtMs <= maxAgeMs)) return null
  return typeof loginPath === 'string' && loginPath.trim() && !/[\0\n]/.test(loginPath) ? loginPath : null
}

/**
 * Stores the PATH as the shell gave it, before merging, with the state inspected before the shell
 * was asked. A start-up file edited in between therefore fails the next comparison.
 */
export async function writeLoginShellPath(
  cachePath: string,
  { shell, home, startupFiles }: LoginShellState,
  loginPath: string,
  createdAtMs: number,
): Promise<void> {
  const record = { schema: SCHEMA, shell, home, path: loginPath, createdAtMs, startupFiles }
  await replaceCacheFile(cachePath, `${JSON.stringify(record)}\n`)
}

async function readRecord(cachePath: string): Promise<Record<string, unknown> | null> {
  try {
    const record: unknown = JSON.parse(await readFile(cachePath, 'utf8'))
    // An array passes here as an object with index keys, and is then turned down for having no
    // schema.
    return record !== null && typeof record === 'object' ? { ...record } : null
  } catch {
    // Missing or broken: the shell can be asked again.
    return null
  }
}

function startupFilePaths(shell: string, home: string, zdotdir: string | undefined): string[] {
  const name = path.basename(shell).toLowerCase()
  const inFolder = (folder: string, ...names: string[]) => names.map((file) => path.join(folder, file))
  if (name.includes('zsh')) {
    // An absolute ZDOTDIR replaces home, while a relative one is taken from home: "cfg" with
    // "/home/u" gives "/home/u/cfg".
    return inFolder(zdotdir ? path.resolve(home, zdotdir) : home, '.zshenv', '.zprofile', '.zshrc', '.zlogin')
  }
  if (name.includes('bash')) return inFolder(home, '.bash_profile', '.bash_login', '.profile', '.bashrc')
  if (name.includes('fish')) return inFolder(path.join(home, '.config', 'fish'), 'config.fish')
  return inFolder(home, '.profile')
}

async function inspectFile(filePath: string): Promise<StartupFileState> {
  try {
    const { mtimeMs, size } = await stat(filePath)
    // Whole milliseconds are kept: 1700.9 becomes 1700 both when stored and when compared.
    return { path: filePath, exists: true, mtimeMs: Math.trunc(mtimeMs), size }
  } catch (error) {
    // Only ENOENT counts as absent. Any other error rejects the whole inspection, and the caller
    // then goes without the cache.
    if (hasCode(error, 'ENOENT')) return { path: filePath, exists: false }
    throw error
  }
}
