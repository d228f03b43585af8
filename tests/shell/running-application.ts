import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import { ROOT } from '../../scripts/setup/own-node.mjs'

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
  // The page engine may still be writing while it ends.
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }))
  return folder
}

/** The built application in a process of its own, without a display. */
export function launchApplication(
  userDataRoot: string,
  { env = {}, args = [] }: { env?: NodeJS.ProcessEnv; args?: string[] } = {},
): RunningApplication {
  const child = spawn(process.execPath, [path.join(ROOT, 'dist/shell/main.js'), ...args], {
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
  onTestFinished(async () => {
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
