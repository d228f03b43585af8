import { spawn } from 'node:child_process'
import { createRequire } from 'node:module'
import path from 'node:path'
import { quietPort } from '../shell/quiet-port.ts'

/** The program of the protocol's own example server. It takes its transport as an argument. */
export const EXAMPLE_SERVER = path.join(
  path.dirname(createRequire(import.meta.url).resolve('@modelcontextprotocol/server-everything/package.json')),
  'dist/index.js',
)

/** Answers where it listens, until what is handed to `atEnd` is called. */
export async function startExampleServer(atEnd: (close: () => void) => void): Promise<string> {
  const port = quietPort()
  const example = spawn(process.execPath, [EXAMPLE_SERVER, 'streamableHttp'], {
    env: { ...process.env, PORT: String(port) },
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  atEnd(() => void example.kill())
  // Its first word there is that it listens.
  await new Promise((resolve) => example.stderr.once('data', resolve))
  return `http://127.0.0.1:${port}/mcp`
}
