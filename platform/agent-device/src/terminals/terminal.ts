import { execFile } from 'node:child_process'
import { access, constants, stat } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { IPty } from '@lydell/node-pty'
import { DeviceFailure } from '../failure.ts'
import { closeFilesFrom, programEnvironment, SHELL } from './program-start.ts'
import { createTerminalOutput, type TerminalOutput } from './terminal-output.ts'
import { countTyped } from './typed-input.ts'

/** A program with a screen and a keyboard that lie with us. */
export interface Terminal {
  /** Where it began. */
  readonly folder: string
  readonly program: string
  readonly processId: number
  readonly output: TerminalOutput
  readonly size: TerminalSize
  readonly state: TerminalState
  /** Once it has ended. */
  readonly exitCode: number | undefined
  readonly hasUnsubmittedInput: boolean
  /** Types. Nothing happens once the program has ended. */
  write(data: Uint8Array): void
  resize(size: TerminalSize): void
  /** Resolves with the next output, with the end of the program, or when nobody waits any more. */
  news(signal: AbortSignal): Promise<void>
  /** Whether a program that was started from the shell is on the screen. Where nobody can tell, it may be. */
  isBusy(): Promise<boolean>
  /** Hangs up, as when the window of a terminal is closed. Who stays on the screen after that is killed. */
  close(patienceMs: number): Promise<void>
}

export type TerminalState = 'running' | 'exited' | 'closing' | 'closed'

export interface TerminalSize {
  rows: number
  cols: number
}

export interface TerminalOrder {
  folder: string
  /** The user's own shell unless named. */
  program?: string
  arguments?: readonly string[]
  environment?: Readonly<Record<string, string>>
  /** Whether the shell takes what is typed as it stands, and puts no earlier command in the place of "!!". */
  isLiteral?: boolean
  /** Where programs are found. */
  commandPath: string
  size: TerminalSize
}

export async function openTerminal(order: TerminalOrder): Promise<Terminal> {
  const { folder, commandPath, size } = order
  const [shell, ...shellOptions] = ownShell()
  const shellArguments = [...shellOptions, ...(order.isLiteral && /\bzsh$/.test(shell) ? ['-o', 'nobanghist'] : [])]
  const environment: Record<string, string | undefined> = {
    ...programEnvironment(commandPath),
    TERM: 'xterm-256color',
    ...CHARACTERS,
    ...(order.isLiteral && NO_HISTORY),
    ...order.environment,
  }
  const program = await findProgram(order.program ?? shell, folder, environment.PATH ?? '')
  const programArguments = [...(order.program === undefined ? shellArguments : []), ...(order.arguments ?? [])]
  // Loaded for the first terminal only.
  const { spawn } = await import('@lydell/node-pty')
  const screen = spawn(...startOf(program, programArguments), {
    cwd: folder,
    env: environment,
    encoding: null,
    ...size,
  }) as unknown as Screen
  // It would throw where nobody can catch it.
  screen.on('error', () => {})

  const output = createTerminalOutput()
  const waiting = new Set<() => void>()
  let typed = 0
  const terminal = {
    folder,
    program,
    processId: screen.pid,
    output,
    size,
    state: 'running' as TerminalState,
    exitCode: undefined as number | undefined,

    get hasUnsubmittedInput() {
      return terminal.state === 'running' && typed > 0
    },

    write(data: Uint8Array) {
      if (terminal.state !== 'running') return
      typed = countTyped(typed, data)
      screen.write(Buffer.from(data))
    },

    resize(next: TerminalSize) {
      terminal.size = next
      if (terminal.state === 'running') screen.resize(next.cols, next.rows)
    },

    news(signal: AbortSignal) {
      return new Promise<void>((resolve) => {
        if (signal.aborted || terminal.state !== 'running') return resolve()
        function done(): void {
          waiting.delete(done)
          signal.removeEventListener('abort', done)
          resolve()
        }
        waiting.add(done)
        signal.addEventListener('abort', done)
      })
    },

    isBusy: async () => process.platform === 'win32' || (await foregroundGroup(screen.pid)) !== screen.pid,

    async close(patienceMs: number) {
      const wasRunning = terminal.state === 'running'
      terminal.state = 'closing'
      if (wasRunning) await hangUp(screen, patienceMs)
      terminal.state = 'closed'
    },
  }

  screen.onData((data) => {
    output.add(Buffer.from(data))
    waiting.forEach((tell) => tell())
  })
  screen.onExit(({ exitCode, signal }) => {
    terminal.exitCode = signal ? 128 + signal : exitCode
    if (terminal.state === 'running') terminal.state = 'exited'
    waiting.forEach((tell) => tell())
  })
  return terminal
}

/** Applications on macOS have no language, and programs then take Chinese for noise. */
const CHARACTERS = process.platform === 'darwin' && !process.env.LANG ? { LC_CTYPE: 'UTF-8' } : {}

/** The user's own commands stay out of reach, too. */
const NO_HISTORY = { histchars: '', HISTFILE: '/dev/null' }

/** The library, as it is, with bytes. */
interface Screen extends Omit<IPty, 'write'> {
  write(data: Uint8Array): void
  on(event: 'error', listener: () => void): void
  destroy(): void
}

/** On macOS terminals begin as if the user had just logged in, and people set up their shells for that. */
function ownShell(): [program: string, ...options: string[]] {
  if (process.platform === 'win32') return [process.env.ComSpec ?? 'cmd.exe']
  const shell = process.env.SHELL || SHELL
  return process.platform === 'darwin' ? [shell, '-l'] : [shell]
}

/** What can't be started would only show as a terminal that ends at once. */
async function findProgram(name: string, folder: string, searchPath: string): Promise<string> {
  const isPath = path.basename(name) !== name
  const endings = process.platform === 'win32' ? ['', '.exe', '.cmd', '.bat'] : ['']
  for (const place of isPath ? [''] : searchPath.split(path.delimiter)) {
    for (const ending of endings) {
      const file = path.resolve(folder, place, name + ending)
      if (await isProgram(file)) return file
    }
  }
  throw new DeviceFailure('INVALID_REQUEST', `There is no program named ${name}`)
}

async function isProgram(file: string): Promise<boolean> {
  try {
    await access(file, constants.X_OK)
    return (await stat(file)).isFile()
  } catch {
    return false
  }
}

/** Backspace takes a whole character away, also a Chinese one, and the program has no files but its own. */
function startOf(program: string, programArguments: readonly string[]): [file: string, args: string[]] {
  if (process.platform === 'win32') return [program, [...programArguments]]
  const script = `stty iutf8; ${closeFilesFrom(3)} exec "$0" "$@"`
  return [SHELL, ['-c', script, program, ...programArguments]]
}

const LOOK_AGAIN_MS = 20

async function hangUp(screen: Screen, patienceMs: number): Promise<void> {
  if (process.platform === 'win32') return screen.kill()
  const group = await foregroundGroup(screen.pid)
  screen.destroy()
  const deadline = performance.now() + patienceMs
  while (isAlive(group)) {
    if (performance.now() > deadline) {
      signalGroup(group, 'SIGKILL')
      return
    }
    await delay(LOOK_AGAIN_MS)
  }
}

/** Whoever is on the screen: a program that was started from the shell, or else that one itself. */
async function foregroundGroup(shell: number): Promise<number> {
  const { stdout } = await promisify(execFile)('ps', ['-o', 'tpgid=', '-p', String(shell)]).catch(() => ({
    stdout: '',
  }))
  const group = Number(stdout)
  return group > 1 ? group : shell
}

function isAlive(group: number): boolean {
  return signalGroup(group, 0)
}

/** Answers whether there is anybody, and whether they are the user's. */
function signalGroup(group: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-group, signal)
  } catch {
    return false
  }
}
