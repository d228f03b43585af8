import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { onTestFinished } from 'vitest'
import { bundleForNode } from '../../scripts/build/node-bundle.ts'

/** By their modules. */
const bundles = new Map<string, Promise<string>>()

/**
 * Runs a module in a process of its own, and kills it some milliseconds after it has printed its first line. Answers
 * false when the process had ended by itself before that.
 */
export async function killWhileRunning(module: URL, args: readonly string[], delayMs: number): Promise<boolean> {
  const program = await programOf(module)
  const child = spawn(process.execPath, [program, ...args], { stdio: ['ignore', 'pipe', 'pipe'] })
  // Some would work for ever, should the test end early.
  onTestFinished(() => void child.kill('SIGKILL'))
  const exit = once(child, 'exit')
  let complaint = ''
  child.stderr.on('data', (chunk) => (complaint += chunk))
  await Promise.race([once(child.stdout, 'data'), exit])
  await sleep(delayMs)
  child.kill('SIGKILL')
  const [code, signal] = await exit
  if (code) throw new Error(`The process failed before it was killed: ${complaint}`)
  return signal !== null
}

/**
 * A module's bundle, for tests that start it again and again: that takes a third of the time that its sources take. It
 * lasts as long as the test.
 */
export function programOf({ href }: URL): Promise<string> {
  const module = fileURLToPath(href)
  const known = bundles.get(module)
  if (known) return known
  const bundle = makeBundle(module)
  bundles.set(module, bundle)
  onTestFinished(() => void bundles.delete(module))
  return bundle
}

async function makeBundle(module: string): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'killed-process-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  await writeFile(path.join(folder, 'package.json'), '{ "type": "module" }')
  await bundleForNode({ program: module }, folder)
  return path.join(folder, 'program.js')
}
