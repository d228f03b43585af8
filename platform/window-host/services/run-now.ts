import { execFileSync } from 'node:child_process'

/**
 * Runs a program to its end, while everything else waits, and answers what it printed. For the few calls of the host
 * that must answer at once.
 */
export type RunNow = (file: string, args: string[], input?: string) => string

export function createRunNow(options: { timeoutMs: number; env?: NodeJS.ProcessEnv }): RunNow {
  return (file, args, input = '') =>
    execFileSync(file, args, {
      input,
      encoding: 'utf8',
      timeout: options.timeoutMs,
      env: options.env,
      stdio: 'pipe',
      windowsHide: true,
    })
}
