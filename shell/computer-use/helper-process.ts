import { spawn } from 'node:child_process'
import { access } from 'node:fs/promises'
import { buffer } from 'node:stream/consumers'
import { ownProgramCommand } from '@quillstead/desktop-host-storage/own-programs'

const MAX_TIME_MS = 60_000
/** It gives itself one second. */
const MAX_GOODBYE_MS = 3000

/** Where the build puts the program, below the application's resources. */
export function computerUseHelperPath(
  resourcePath: (...segments: string[]) => string,
  { platform, arch }: Pick<NodeJS.Process, 'platform' | 'arch'>,
): string {
  const program = `quillstead-computer-use-helper${platform === 'win32' ? '.exe' : ''}`
  return resourcePath('resources/computer-use-helper', `${platform}-${arch}`, program)
}

/** Asks the helper program one thing: each question has a process of its own. */
export async function runComputerUseHelper(
  path: string,
  method: string,
  payload: unknown,
  { timeoutMs = MAX_TIME_MS, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
): Promise<unknown> {
  await access(path)
  signal?.throwIfAborted()
  const [command, ...args] = ownProgramCommand(path)
  const helper = spawn(command, args, { stdio: 'pipe' })
  const { promise: failed, reject } = Promise.withResolvers<never>()
  // It lets go of keys and buttons before it ends. Node can hang while it exits, and then hears no request any more.
  const end = () => {
    helper.kill()
    setTimeout(() => helper.kill('SIGKILL'), MAX_GOODBYE_MS).unref()
  }
  const timer = setTimeout(() => {
    end()
    reject(new Error(`COMPUTER_USE_HELPER_TIMEOUT: ${method}`))
  }, timeoutMs)
  const stop = () => {
    end()
    reject(signal!.reason)
  }
  signal?.addEventListener('abort', stop)
  helper.on('error', reject)
  helper.stdin.on('error', reject)
  const ended = new Promise<number | null>((resolve) => helper.on('close', resolve))
  const output = Promise.all([ended, buffer(helper.stdout), buffer(helper.stderr)])
  // After a failure nobody waits for the rest.
  output.catch(() => {})
  helper.stdin.end(JSON.stringify({ method, payload }))
  try {
    const [code, stdout, stderr] = await Promise.race([output, failed])
    if (code !== 0) {
      const words = stderr.toString().trim() || stdout.toString().trim()
      throw new Error(words || `COMPUTER_USE_HELPER_EXIT_${code}`)
    }
    return readReply(stdout.toString(), method)
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', stop)
  }
}

function readReply(text: string, method: string): unknown {
  let reply: { ok?: unknown; error?: unknown; result?: unknown }
  try {
    reply = JSON.parse(text) as typeof reply
    if (reply === null) throw new TypeError('The answer is null')
  } catch (error) {
    throw new Error(`COMPUTER_USE_HELPER_BAD_JSON: ${(error as Error).message}`, { cause: error })
  }
  if (reply.ok === false) throw new Error(String(reply.error || `COMPUTER_USE_HELPER_FAILED: ${method}`))
  return reply.result
}
