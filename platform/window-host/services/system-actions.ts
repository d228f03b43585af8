import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { access } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { createTurns } from '@quillstead/desktop-host-storage/turns'
import type { HostSystem } from '../../../shell/host/desktop-host.ts'

export interface SystemActionsDependencies {
  /** For systems without a clipboard program. */
  writeClipboardInWindow(text: string): Promise<void>
  log(message: string): void
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
}

export function createSystemActions(dependencies: SystemActionsDependencies): HostSystem {
  const { writeClipboardInWindow, log, platform = process.platform, env = process.env } = dependencies
  // Each copy starts a program, and the latest one is to stay.
  const takeTurn = createTurns()

  async function open(target: string): Promise<void> {
    if (platform === 'darwin') return launch('open', [target], { env })
    if (platform === 'win32') return runPowerShell('Invoke-Item -LiteralPath $env:TARGET', target)
    return launch('xdg-open', [target], { env, complaints: XDG_OPEN_COMPLAINTS })
  }

  async function showInFolder(path: string): Promise<void> {
    if (platform === 'darwin') return launch('open', ['-R', path], { env })
    if (platform === 'win32') return runPowerShell('Start-Process explorer.exe "/select,`"$env:TARGET`""', path)
    try {
      await launch('dbus-send', showItemsCall(path), { env })
    } catch {
      // No file manager that knows how to select a file.
      await open(dirname(path))
    }
  }

  async function writeClipboard(text: string): Promise<void> {
    if (platform === 'darwin') return launch('pbcopy', [], { env: { ...env, LC_CTYPE: 'UTF-8' }, input: text })
    if (platform === 'win32') return runPowerShell('Set-Clipboard -Value $env:TARGET', text)
    if (env.WAYLAND_DISPLAY) return launch('wl-copy', [], { env, input: text })
    return launch('xclip', ['-selection', 'clipboard'], { env, input: text })
  }

  /** The text goes in by the environment, where no character has a meaning. */
  async function runPowerShell(script: string, target: string): Promise<void> {
    const command = `$ErrorActionPreference = 'Stop'; ${script}`
    await launch('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', command], {
      env: { ...env, TARGET: target },
    })
  }

  return {
    async openExternal(url) {
      const { protocol, href } = new URL(url)
      // Opening a file can mean running it; for files there is `openPath`.
      if (protocol === 'file:') throw new Error('A file is no external link')
      await (platform === 'win32' ? runPowerShell('Start-Process -FilePath $env:TARGET', href) : open(href))
    },
    async openPath(path) {
      try {
        await access(path)
        await open(resolve(path))
        return ''
      } catch (error) {
        return error instanceof Error ? error.message : String(error)
      }
    },
    showInFolder(path) {
      showInFolder(resolve(path)).catch((error: unknown) => log(`The folder cannot be shown: ${String(error)}`))
    },
    writeClipboardText: (text) => takeTurn(() => writeClipboard(text).catch(() => writeClipboardInWindow(text))),
  }
}

const XDG_OPEN_COMPLAINTS: Record<number, string> = {
  2: 'The file does not exist',
  3: 'No application was found that can open it',
  4: 'The application for it could not be started',
}

/** dbus-send takes a comma for the end of a list's item. */
function showItemsCall(path: string): string[] {
  const url = pathToFileURL(path).href.replaceAll(',', '%2C')
  const address = ['--session', '--print-reply', '--dest=org.freedesktop.FileManager1', '/org/freedesktop/FileManager1']
  return [...address, 'org.freedesktop.FileManager1.ShowItems', `array:string:${url}`, 'string:']
}

/** Some openers stay as long as the application that they start. */
const TIME_TO_FAIL_MS = 3000

interface LaunchOptions {
  env: NodeJS.ProcessEnv
  input?: string
  /** What the program's exit codes mean. */
  complaints?: Record<number, string>
}

/** Starts a program that may go on, or leave others behind, after the shell has ended; fails when it fails early. */
async function launch(file: string, args: string[], { env, input, complaints }: LaunchOptions): Promise<void> {
  const child = spawn(file, args, { env, detached: true, stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true })
  child.stdin.on('error', () => {})
  child.stdin.end(input)
  child.unref()
  const [outcome] = await Promise.race([
    once(child, 'exit') as Promise<[code: number | null]>,
    sleep(TIME_TO_FAIL_MS, [0] as const, { ref: false }),
  ])
  if (outcome !== 0) throw new Error(complaints?.[outcome ?? 0] ?? `${file} ended with exit code ${outcome}`)
}
