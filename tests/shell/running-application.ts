import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, vi } from 'vitest'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { afterUse } from './end-of-use.ts'

export interface RunningApplication {
  process: ChildProcess
  /** Resolves when the application has printed this text. */
  printed(text: string): Promise<void>
  output(): string
  /** The exit code; null after a signal that the application didn't catch. */
  ended: Promise<number | null>
}

export async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'quillstead-application-'))
  afterUse(async () => {
    // The page engine writes until it has ended, and would make the folder anew.
    await vi.waitFor(() => expect(processesOf(folder)).toEqual([]))
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  })
  return folder
}

export interface LaunchOptions {
  env?: NodeJS.ProcessEnv
  args?: string[]
  /** What starts it: by default the build of this folder. */
  command?: [program: string, ...args: string[]]
  /** Another user than the one who runs the tests. */
  uid?: number
}

/** The built application in a process of its own, without a display. */
export function launchApplication(
  userDataRoot: string,
  { env = {}, args = [], command = BUILT, uid }: LaunchOptions = {},
): RunningApplication {
  const [program, ...programArgs] = command
  const child = spawn(program, [...programArgs, ...args], {
    ...(uid !== undefined && { uid, gid: uid }),
    env: { ...process.env, DISPLAY: '', WAYLAND_DISPLAY: '', QUILLSTEAD_USER_DATA_DIR: userDataRoot, ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text
      child.emit('printed')
    })
  }
  const ended = once(child, 'close').then(([code]) => code as number | null)
  afterUse(async () => {
    child.kill('SIGKILL')
    await ended
  })
  return {
    process: child,
    ended,
    output: () => output,
    async printed(text) {
      while (!output.includes(text)) {
        const isOver = await Promise.race([once(child, 'printed').then(() => false), ended.then(() => true)])
        if (isOver && !output.includes(text)) throw new Error(`The application ended without "${text}":\n${output}`)
      }
    },
  }
}

const BUILT: [string, string] = [process.execPath, path.join(ROOT, 'dist/shell/main.js')]

/** The processes of the page engine that work in this folder. */
export function processesOf(folder: string): number[] {
  return processLines(folder).map((line) => parseInt(line, 10))
}

/** The one that has started the others. */
export function enginesOf(folder: string): number[] {
  return processLines(folder)
    .filter((line) => !line.includes(' --type='))
    .map((line) => parseInt(line, 10))
}

function processLines(folder: string): string[] {
  const lines = execFileSync('ps', ['-A', '-ww', '-o', 'pid=,args='], { encoding: 'utf8' }).split('\n')
  return lines.filter((line) => line.includes(`--user-data-dir=${folder}`))
}
