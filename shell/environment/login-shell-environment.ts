import { type ChildProcess, spawn } from 'node:child_process'
import path from 'node:path'
import {
  inspectLoginShell,
  type LoginShellState,
  readLoginShellPath,
  writeLoginShellPath,
} from './login-shell-path-cache.ts'
import { compactError } from './shared-helpers.ts'

export interface LoginShellEnvironmentOptions extends LoginShellQuestion {
  platform?: NodeJS.Platform
  logger?: Pick<Console, 'info' | 'warn'>
  /** The process was started from a terminal and has the user's PATH already. */
  trustInheritedPath?: boolean
  nowMs?: number
  /** Without it nothing is remembered. */
  cachePath?: string
  cacheMaxAgeMs?: number
  /** Asks the shell even if its last answer still holds. */
  refreshCache?: boolean
  /** Applies once more, although this process has done so. */
  force?: boolean
}

export interface LoginShellQuestion {
  /** The user's own unless given. */
  shell?: string
  /** What the shell starts with. Its PATH is the one that is replaced. */
  env?: NodeJS.ProcessEnv
  spawnProcess?: (file: string, args: string[], options: object) => ChildProcess
  timeoutMs?: number
}

export interface LoginShellEnvironmentResult {
  applied: boolean
  source: 'skipped-win32' | 'inherited' | 'login-shell-failed' | 'login-shell-cache' | 'login-shell'
  /** The PATH now in force. */
  path: string
}

let application: Promise<LoginShellEnvironmentResult> | undefined

/**
 * Adopts the PATH of the user's login shell for the whole process, once. An application that was started from a dock
 * or a menu inherits only the system's short one, and programs started by their bare names would not be found.
 */
export function applyLoginShellEnvironment(
  options: LoginShellEnvironmentOptions = {},
): Promise<LoginShellEnvironmentResult> {
  if (!application || options.force) application = applyOnce(options)
  return application
}

/** Asks a shell for its PATH. Null when it cannot be started, gives none or takes too long; never fails. */
export function resolveLoginShellPath({
  env = process.env,
  shell = defaultShell(env, process.platform),
  spawnProcess = spawn,
  timeoutMs = 5000,
}: LoginShellQuestion = {}): Promise<string | null> {
  const { promise, resolve } = Promise.withResolvers<string | null>()
  let child: ChildProcess
  try {
    // A session of its own: an interactive shell would take the terminal away from the job that started us.
    child = spawnProcess(shell, ['-l', '-i', '-c', PRINT_ENVIRONMENT], {
      detached: true,
      env,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
  } catch {
    return Promise.resolve(null)
  }

  let output = ''
  let hasExited = false
  const timer = setTimeout(() => {
    killSession(child)
    finish(null)
  }, timeoutMs)

  function finish(loginPath: string | null): void {
    clearTimeout(timer)
    child.stdout?.destroy()
    resolve(loginPath)
  }

  // A program that a start-up file left in the background may hold the output open, so "close" can be late.
  function finishWhenComplete(): void {
    const loginPath = hasExited ? parseLoginShellPath(output) : null
    if (loginPath) finish(loginPath)
  }

  child.stdout?.setEncoding('utf8').on('data', (chunk: string) => {
    output += chunk
    finishWhenComplete()
  })
  child.on('exit', () => {
    hasExited = true
    finishWhenComplete()
  })
  child.on('error', () => finish(null))
  child.on('close', () => finish(parseLoginShellPath(output)))
  return promise
}

/** Reads the PATH out of what `PRINT_ENVIRONMENT` and the user's start-up files have printed. */
export function parseLoginShellPath(output: string): string | null {
  const begin = output.indexOf(BEGIN_MARKER)
  const end = output.lastIndexOf(END_MARKER)
  if (begin < 0 || end < begin) return null
  const lines = output.slice(begin, end).split(/\r?\n/)
  const last = lines.findLast((line) => line.startsWith('PATH='))
  return last?.slice('PATH='.length).trim() || null
}

/** The login shell's order comes first; nothing of the inherited PATH is lost. */
export function mergePathValue(loginPath: string, currentPath: string, delimiter: string = path.delimiter): string {
  const entries = [loginPath, currentPath].flatMap((value) => value.split(delimiter)).map((entry) => entry.trim())
  return [...new Set(entries)].filter(Boolean).join(delimiter)
}

const BEGIN_MARKER = '__QUILLSTEAD_LOGIN_ENV_BEGIN__'
const END_MARKER = '__QUILLSTEAD_LOGIN_ENV_END__'
// A listing looks the same from every shell, which the expansion of PATH does not.
const PRINT_ENVIRONMENT = `echo ${BEGIN_MARKER}; /usr/bin/env; echo ${END_MARKER}`
const ONE_DAY_MS = 24 * 60 * 60 * 1000

async function applyOnce({
  env = process.env,
  platform = process.platform,
  logger = console,
  trustInheritedPath = false,
  shell = defaultShell(env, platform),
  nowMs = Date.now(),
  cachePath,
  cacheMaxAgeMs = ONE_DAY_MS,
  refreshCache = false,
  ...question
}: LoginShellEnvironmentOptions): Promise<LoginShellEnvironmentResult> {
  const currentPath = env.PATH ?? ''
  if (platform === 'win32') return { applied: false, source: 'skipped-win32', path: currentPath }
  if (trustInheritedPath) return { applied: false, source: 'inherited', path: currentPath }

  const state = cachePath ? await inspectOrWarn(shell, env, logger) : null
  const remembered =
    cachePath && state && !refreshCache
      ? await readLoginShellPath(cachePath, state, { nowMs, maxAgeMs: cacheMaxAgeMs })
      : null
  const loginPath = remembered ?? (await resolveLoginShellPath({ ...question, env, shell }))
  if (!loginPath) {
    logger.warn('[env] login shell PATH resolution failed; keeping process PATH', { shell, path: currentPath })
    return { applied: false, source: 'login-shell-failed', path: currentPath }
  }

  const merged = mergePathValue(loginPath, currentPath)
  env.PATH = merged
  if (cachePath && state && !remembered) {
    await writeLoginShellPath(cachePath, state, loginPath, nowMs).catch((error: Error) => {
      logger.warn('[env] login shell PATH cache write failed', { cachePath, error: error.message })
    })
  }
  const entries = merged.split(path.delimiter).length
  logger.info('[env] adopted login shell PATH', { shell, source: remembered ? 'cache' : 'probe', entries })
  return { applied: true, source: remembered ? 'login-shell-cache' : 'login-shell', path: merged }
}

/** A start-up file that cannot be examined only means that no remembered answer can be trusted. */
async function inspectOrWarn(
  shell: string,
  env: NodeJS.ProcessEnv,
  logger: Pick<Console, 'warn'>,
): Promise<LoginShellState | null> {
  try {
    return await inspectLoginShell(shell, env)
  } catch (error) {
    const complaint = '[env] login shell start-up files cannot be inspected; asking the shell'
    logger.warn(complaint, { shell, error: compactError(error) })
    return null
  }
}

function defaultShell(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string {
  return env.SHELL?.trim() || (platform === 'darwin' ? '/bin/zsh' : '/bin/bash')
}

function killSession({ pid }: ChildProcess): void {
  if (!pid) return
  try {
    process.kill(-pid, 'SIGKILL')
  } catch {
    // It ended by itself a moment ago.
  }
}
