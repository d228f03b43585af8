import { spawn, type ChildProcess } from 'node:child_process'
import type { ChildProcesses } from '../../../shell/host/desktop-host.ts'

export interface RunOptions {
  /** Without one the program may take as long as it likes. */
  timeoutMs?: number
  /** Limit for each of the two output streams; 16 MiB when absent. */
  maxBytes?: number
  input?: string
  env?: Record<string, string | undefined>
  /** Ends the program early. */
  signal?: AbortSignal
}

export interface ProgramOutput {
  stdout: string
  stderr: string
}

export type RunProgram = (file: string, args: string[], options?: RunOptions) => Promise<ProgramOutput>

/** A program that ended badly or had to be ended. One that can't be started rejects with the system's error. */
export class ProgramError extends Error {
  override name = 'ProgramError'
  readonly code: 'PROGRAM_FAILED' | 'PROGRAM_TIMED_OUT' | 'PROGRAM_OUTPUT_TOO_LARGE' | 'PROGRAM_STOPPED'
  /** Null when a signal ended it. */
  readonly exitCode: number | null
  readonly stdout: string
  readonly stderr: string

  constructor(code: ProgramError['code'], message: string, exitCode: number | null, output: ProgramOutput) {
    super(message)
    this.code = code
    this.exitCode = exitCode
    this.stdout = output.stdout
    this.stderr = output.stderr
  }
}

export interface HostProcesses extends ChildProcesses {
  run: RunProgram
  /** Ends every `run` that is still under way. Spawned processes belong to whoever spawned them. */
  close(): void
}

export function createChildProcesses(): HostProcesses {
  const running = new Set<() => void>()

  return {
    run: (file, args, options = {}) =>
      new Promise((resolve, reject) => {
        // A process group of its own, so that what the program starts ends with it.
        const child = spawn(file, args, { detached: process.platform !== 'win32', windowsHide: true, env: options.env })
        const stdout: Buffer[] = []
        const stderr: Buffer[] = []
        const output = () => ({
          stdout: Buffer.concat(stdout).toString('utf8'),
          stderr: Buffer.concat(stderr).toString('utf8'),
        })

        function settle(): void {
          clearTimeout(timer)
          running.delete(stop)
          signal?.removeEventListener('abort', stop)
        }

        function end(code: ProgramError['code'], what: string): void {
          settle()
          killTree(child)
          // A descendant that left the group may still hold the other ends.
          child.stdout.destroy()
          child.stderr.destroy()
          reject(new ProgramError(code, `${file} ${what}`, null, output()))
        }

        const stop = () => end('PROGRAM_STOPPED', 'was stopped')
        const { timeoutMs, signal, maxBytes = DEFAULT_MAX_BYTES } = options
        const timer = timeoutMs
          ? setTimeout(() => end('PROGRAM_TIMED_OUT', `did not end within ${timeoutMs} ms`), timeoutMs)
          : undefined
        running.add(stop)
        signal?.addEventListener('abort', stop)

        for (const [stream, chunks] of [
          [child.stdout, stdout],
          [child.stderr, stderr],
        ] as const) {
          let size = 0
          stream.on('data', (chunk: Buffer) => {
            size += chunk.length
            if (size > maxBytes) end('PROGRAM_OUTPUT_TOO_LARGE', `printed more than ${maxBytes} bytes`)
            else chunks.push(chunk)
          })
        }
        child.on('error', (error) => {
          settle()
          reject(error)
        })
        child.on('close', (exitCode, endedBy) => {
          settle()
          if (exitCode === 0) return resolve(output())
          const { stderr: complaint } = output()
          const reason = complaint.trim() || `ended with ${endedBy ?? `exit code ${exitCode}`}`
          reject(new ProgramError('PROGRAM_FAILED', `${file}: ${reason}`, exitCode, output()))
        })
        // A program that doesn't read its input closes it early.
        child.stdin.on('error', () => {})
        child.stdin.end(options.input)
      }),
    spawn: (file, args, options) => spawn(file, args, { windowsHide: true, ...options, shell: false }),
    close() {
      for (const stop of running) stop()
    },
  }
}

const DEFAULT_MAX_BYTES = 16 * 1024 * 1024

function killTree(child: ChildProcess): void {
  if (!child.pid) return
  if (process.platform === 'win32') {
    spawn('taskkill', ['/pid', String(child.pid), '/t', '/f'], { stdio: 'ignore', windowsHide: true }).on('error', () =>
      child.kill(),
    )
    return
  }
  try {
    process.kill(-child.pid, 'SIGKILL')
  } catch {
    // The whole group has ended already.
  }
}
