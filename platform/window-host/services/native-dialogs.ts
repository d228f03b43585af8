import { resolve } from 'node:path'
import type { HostDialogs, HostWindow } from '../../../shell/host/desktop-host.ts'
import { ProgramError, type RunProgram } from './child-processes.ts'
import { ANSWER_SEPARATOR, dialogPrograms, type DialogProgram, type DialogQuestion } from './dialog-programs.ts'

export type { DialogQuestion } from './dialog-programs.ts'

/** Folders and save paths, which the page engine cannot ask for. Null and []: cancelled, or the owner was closed. */
export interface NativeDialogs {
  chooseFolders(owner: HostWindow | null, options: { many?: boolean }): Promise<string[]>
  chooseSavePath: HostDialogs['save']
}

export interface NativeDialogsDependencies {
  run: RunProgram
  /** Without a display there is nobody to ask. */
  hasDisplay: boolean
  /** A small window of the host's own, for systems without a dialog program. Answers [] when cancelled. */
  askInWindow(owner: HostWindow | null, question: DialogQuestion): Promise<string[]>
  name(): string
  /** The X11 window that has the keyboard, if it is known. */
  activeWindow(): Promise<number | null>
  log(message: string): void
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
}

export function createNativeDialogs(dependencies: NativeDialogsDependencies): NativeDialogs {
  const {
    run,
    hasDisplay,
    askInWindow,
    name,
    activeWindow,
    log,
    platform = process.platform,
    env = process.env,
  } = dependencies

  async function ask(owner: HostWindow | null, question: DialogQuestion): Promise<string[]> {
    if (owner?.isDestroyed()) return []
    if (!hasDisplay) {
      log('There is no display for a dialog: it counts as cancelled')
      return []
    }
    const ownerClosed = new AbortController()
    const off = owner?.on('closed', () => ownerClosed.abort())
    try {
      // Whoever asks for a dialog has just used the window.
      const place = { name: name(), window: await activeWindow() }
      if (ownerClosed.signal.aborted) return []
      for (const program of dialogPrograms(platform, env)) {
        const answer = await askProgram(program, program.args(question, place), question, ownerClosed.signal)
        if (answer) return answer
      }
      return await askInWindow(owner, question)
    } finally {
      off?.()
    }
  }

  /** Null when this program can't show the dialog. */
  async function askProgram(
    program: DialogProgram,
    args: string[],
    question: DialogQuestion,
    signal: AbortSignal,
  ): Promise<string[] | null> {
    try {
      const options = { env: { ...env, ...program.env?.(question) }, signal }
      const { stdout } = await run(program.file, args, options)
      const answers = stdout.replace(/\r?\n$/, '').split(ANSWER_SEPARATOR)
      return answers.filter((answer) => answer !== '').map((answer) => resolve(answer))
    } catch (error) {
      if (signal.aborted) return []
      if (error instanceof ProgramError && (error.code === 'PROGRAM_STOPPED' || error.exitCode === CANCELLED)) return []
      if (!isMissing(error)) log(`${program.file} shows no dialog: ${String(error)}`)
      return null
    }
  }

  return {
    chooseFolders: async (owner, { many = false }) => ask(owner, { kind: 'folders', many }),
    async chooseSavePath(owner, { defaultPath = '', filters = [] }) {
      const [path] = await ask(owner, { kind: 'save', defaultPath, filters })
      return path ?? null
    },
  }
}

/** The exit code of the dialog programs on Linux; the scripts for the other systems print nothing instead. */
const CANCELLED = 1

function isMissing(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT'
}
