import { spawn, type ChildProcess } from 'node:child_process'
import type { PowerSaveBlocker } from '../../../shell/host/desktop-host.ts'
import type { RunProgram } from './child-processes.ts'

export interface PowerSaveDependencies {
  run: RunProgram
  log(message: string): void
  /** By default the system's own; it keeps the computer awake until its input ends. */
  program?: { file: string; args: string[] }
}

/**
 * Each blocker is a child process, whose input ends with the shell, however that ends. On a system that can't be kept
 * awake the child ends at once, but a moment too late for whoever asks `isStarted` right after `start`. So one is tried
 * out beforehand.
 */
export interface TriedPowerSaveBlocker extends PowerSaveBlocker {
  tryOut(): void
  close(): void
}

export function createPowerSaveBlocker(dependencies: PowerSaveDependencies): TriedPowerSaveBlocker {
  const { run, log, program = wakefulProgram(process.platform) } = dependencies
  const blockers = new Map<number, ChildProcess>()
  /** Why the computer can't be kept awake. */
  let refusal = ''
  let lastId = 0

  function stop(id: number): void {
    blockers.get(id)?.stdin?.end()
    blockers.delete(id)
  }

  return {
    tryOut() {
      run(program.file, program.args, { timeoutMs: 10_000 }).catch((error: unknown) => {
        refusal = `The computer cannot be kept awake here: ${String(error)}`
        // Whoever doesn't want it needn't hear of it.
        if (lastId > 0) log(refusal)
      })
    },
    start() {
      const id = ++lastId
      if (refusal) {
        log(refusal)
        return id
      }
      const child = spawn(program.file, program.args, { stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true })
      blockers.set(id, child)
      child.on('error', (error) => log(`The computer is not kept awake: ${error.message}`))
      child.on('close', () => blockers.delete(id))
      child.stdin.on('error', () => {})
      return id
    },
    stop,
    isStarted: (id) => blockers.has(id),
    close() {
      for (const id of blockers.keys()) stop(id)
    },
  }
}

function wakefulProgram(platform: NodeJS.Platform): { file: string; args: string[] } {
  if (platform === 'darwin') return { file: 'caffeinate', args: ['-i', 'cat'] }
  if (platform === 'win32') return { file: 'powershell.exe', args: ['-NoProfile', '-Command', STAY_AWAKE] }
  return { file: 'systemd-inhibit', args: ['--what=idle:sleep', '--who=Quillstead', '--why=Tasks are running', 'cat'] }
}

/** ES_CONTINUOUS | ES_SYSTEM_REQUIRED holds as long as the thread that asked for it. */
const STAY_AWAKE = `
  $signature = '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'
  $power = Add-Type -MemberDefinition $signature -Name Power -Namespace Quillstead -PassThru
  if ($power::SetThreadExecutionState([uint32]2147483649) -eq 0) { exit 1 }
  [Console]::In.ReadToEnd() | Out-Null`
