import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { onTestFinished } from 'vitest'

/**
 * Runs a module in a process of its own, and kills it some milliseconds after it has printed its first line. Answers
 * false when the process had ended by itself before that.
 */
export async function killWhileRunning(module: URL, args: readonly string[], delayMs: number): Promise<boolean> {
  const child = spawn(process.execPath, [fileURLToPath(module), ...args], { stdio: ['ignore', 'pipe', 'pipe'] })
  // Some would work for ever, should the test end early.
  onTestFinished(() => void child.kill('SIGKILL'))
  const exit = once(child, 'exit')
  let complaint = ''
  child.stderr.on('data', (chunk) => (complaint += chunk))
  await Promise.race([once(child.stdout, 'data'), exit])
  await sleep(delayMs)
  const wasRunning = child.kill('SIGKILL')
  const [code] = await exit
  if (code) throw new Error(`The process failed before it was killed: ${complaint}`)
  return wasRunning
}
