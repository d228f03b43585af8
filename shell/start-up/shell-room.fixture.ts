import { EventEmitter } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { DesktopBridge } from '@quillstead/types/desktop-bridge'
import { onTestFinished, vi } from 'vitest'
import { createMemoryHost, type MemoryHostOptions } from '../../platform/memory-host/memory-host.ts'
import type { MemoryWindow } from '../../platform/memory-host/memory-windows.ts'
import { QUILLSTEAD_STARTUP_PHASE_DEFINITIONS } from './phase-table.ts'
import type { ShellProcess } from './shell-start.ts'
import { startShell } from './start-shell.ts'

/** Checks again until it holds. */
export function eventually<T>(check: () => T): Promise<T> {
  return vi.waitFor(check, { interval: 10 })
}

export type ShellRoom = Awaited<ReturnType<typeof createShellRoom>>

/** The whole shell over a host in memory, in a folder of its own. Nothing leaves the process or ends it. */
export async function createShellRoom({
  env = {},
  platform = 'linux',
  argv = [],
  ...hostOptions
}: MemoryHostOptions & { platform?: NodeJS.Platform; argv?: string[] } = {}) {
  const folder = await mkdtemp(path.join(tmpdir(), 'quillstead-shell-'))
  // The start must find a device, but none of these tests needs one that runs.
  const deviceProgram = path.join(folder, 'quillstead-agent-device')
  await writeFile(deviceProgram, 'process.exit(1)', { mode: 0o755 })
  const shellEnv: NodeJS.ProcessEnv = { QUILLSTEAD_AGENT_DEVICE_BIN: deviceProgram, ...env }
  const host = createMemoryHost({ ...hostOptions, folder, platform, env: shellEnv })
  const lines: unknown[][] = []
  const log = (...line: unknown[]) => void lines.push(line)
  const exitCodes: number[] = []
  const shellProcess: ShellProcess = Object.assign(new EventEmitter(), {
    env: shellEnv,
    platform,
    arch: 'x64' as const,
    execPath: '/opt/quillstead/runtime',
    argv,
    exitCode: undefined,
    reallyExit: (code: number) => void exitCodes.push(code),
  })

  const room = {
    host,
    folder,
    lines,
    exitCodes,
    process: shellProcess,
    start: () =>
      startShell(
        host,
        async () => host,
        async () => ({ resolverRules: [] }),
        {
          process: shellProcess,
          logger: { log, info: log, warn: log, error: log },
        },
      ),
    /** What was logged under this text, without it. */
    logged: (text: string) => lines.filter(([first]) => first === text).map((line) => line.slice(1)),
    /** How the phases ended that have ended. */
    phases() {
      const named = (text: string) => room.logged(text).map(([line]) => (line as { phase: string }).phase)
      return { done: named('[startup:phase] done'), failed: named('[startup:phase] failed') }
    },
    async startUp() {
      await room.start()
      await eventually(() => {
        const { done, failed } = room.phases()
        if (done.length + failed.length < QUILLSTEAD_STARTUP_PHASE_DEFINITIONS.length) throw new Error('Still starting')
      })
    },
    bridge: (window: MemoryWindow | undefined = host.windows.all()[0]) => {
      if (!window) throw new Error('No window is open')
      return window.page.exposed<DesktopBridge>('__QUILLSTEAD_DESKTOP__')
    },
    async quit() {
      await eventually(() => {
        host.app.quit()
        if (exitCodes.length === 0) throw new Error('Still running')
      })
    },
  }
  onTestFinished(async () => {
    if (exitCodes.length === 0 && room.logged('[startup:phase] start').length > 0) await room.quit()
    // Phases that the end of a real process would have cut off may still be writing.
    await rm(folder, { recursive: true, maxRetries: 20, retryDelay: 20 })
  })
  return room
}
