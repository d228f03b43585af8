import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'

/** A display that nobody sees, until what is handed to `atEnd` is called; null on a machine without Xvfb. */
export async function openVirtualDisplay(
  atEnd: (close: () => void) => void,
  size = '1280x900',
): Promise<string | null> {
  const server = spawn('Xvfb', ['-displayfd', '3', '-nolisten', 'tcp', '-noreset', '-screen', '0', `${size}x24`], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  atEnd(() => void server.kill())
  try {
    await once(server, 'spawn')
  } catch {
    return null
  }
  const [number] = await once(server.stdio[3] as Readable, 'data')
  return `:${String(number).trim()}`
}
