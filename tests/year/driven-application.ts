import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { chmod, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import { ENGINE_SETTING, findEngine } from '../../platform/window-host/engine-location.mjs'
import { ROOT } from '../../scripts/setup/own-node.mjs'

/** The built application in processes of its own, as people start it. */
export interface DrivenApplication {
  /** Of the shell, from which all others descend. */
  pid: number
  /** Its first page, whose engine somebody listens to from now on. */
  page(): Promise<Page>
  quit(): Promise<void>
}

/** Comes back when people could use it. Everything of it lies in `folder`. */
export async function startDriven(folder: string, env: NodeJS.ProcessEnv): Promise<DrivenApplication> {
  const data = dataOf(folder)
  const portFile = path.join(data, 'page-engine/DevToolsActivePort')
  await mkdir(data, { recursive: true, mode: 0o700 })
  await rm(portFile, { force: true })
  const shell = spawn(process.execPath, [path.join(ROOT, 'dist/shell/main.js')], {
    env: {
      ...process.env,
      WAYLAND_DISPLAY: '',
      QUILLSTEAD_USER_DATA_DIR: data,
      QUILLSTEAD_WORKSPACE_ROOT: path.join(folder, 'default'),
      [ENGINE_SETTING]: await engineWithPort(folder),
      ...env,
    },
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const ended = once(shell, 'exit')
  let output = ''
  await new Promise<void>((resolve, reject) => {
    shell.stdout.on('data', (text) => {
      output += String(text)
      if (output.includes('Quillstead is open.')) resolve()
    })
    shell.once('exit', () => reject(new Error(`The application ended before anybody could use it:\n${output}`)))
  })
  return {
    pid: shell.pid!,
    async page() {
      const [port] = (await readFile(portFile, 'utf8')).split('\n')
      return firstPage(`http://127.0.0.1:${port}`)
    },
    async quit() {
      shell.kill('SIGTERM')
      await ended
    },
  }
}

export const dataOf = (folder: string): string => path.join(folder, 'data')

/** The shell speaks with its engine over a pipe, which nobody can share. */
async function engineWithPort(folder: string): Promise<string> {
  const program = path.join(folder, 'engine.sh')
  await writeFile(program, `#!/bin/sh\nexec "${findEngine()}" --remote-debugging-port=0 "$@"\n`)
  await chmod(program, 0o700)
  return program
}

async function firstPage(address: string): Promise<Page> {
  const [context] = (await chromium.connectOverCDP(address)).contexts()
  for (;;) {
    const page = context?.pages().find((each) => each.url().startsWith('https:'))
    if (page) return page
    await delay(20)
  }
}
