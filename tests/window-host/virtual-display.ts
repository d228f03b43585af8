import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { onTestFinished } from 'vitest'

/** A display that nobody sees, until the test ends; null on a machine without Xvfb. */
export async function openVirtualDisplay(): Promise<string | null> {
  const server = spawn('Xvfb', ['-displayfd', '3', '-nolisten', 'tcp', '-screen', '0', '1280x900x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  onTestFinished(() => void server.kill())
  try {
    await once(server, 'spawn')
  } catch {
    return null
  }
  const [number] = await once(server.stdio[3] as Readable, 'data')
  return `:${String(number).trim()}`
}
