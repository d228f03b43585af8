import { once } from 'node:events'
import { lstatSync, mkdirSync, realpathSync, rmSync, truncateSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { text } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'

export interface InstanceLock {
  /** Command lines of later launches. Those that come before anybody listens are kept. */
  onLaunch(listener: (commandLine: string[]) => void): void
  /** For an application that is ending: a later launch waits for the lock instead of handing over to it. */
  refuseLaunches(): void
  release(): void
}

export interface InstanceLockOptions {
  /** One process at a time holds the lock of a folder. Created when missing. */
  folder: string
  /** What the holder learns when this launch is refused. */
  commandLine: string[]
  /** How long a holder may leave this launch without an answer, or take to end. */
  patienceMs?: number
  log(message: string): void
}

/**
 * Answers null when another process holds the lock and has taken over the command line.
 *
 * The lock itself is the system's lock on a file, taken through SQLite: the system drops it with its holder, however
 * that ends, so there is nothing stale to judge and no moment for two holders. The socket beside it only carries the
 * command lines.
 */
export async function acquireInstanceLock(options: InstanceLockOptions): Promise<InstanceLock | null> {
  const { folder, patienceMs = 30_000 } = options
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const address = launchAddress(realpathSync.native(folder))
  const patience = AbortSignal.timeout(patienceMs)

  while (!patience.aborted) {
    const lock = lockFile(join(folder, 'instance.lock'))
    if (lock) return holdLock(lock, address, options.log)
    if (await handOver(address, options.commandLine, patience)) return null
    // The holder is about to listen or to end, or another launch tried in the same moment.
    await sleep(10 + Math.random() * 20)
  }
  throw Object.assign(new Error('The application is running already but does not answer'), {
    code: 'INSTANCE_NOT_RESPONDING',
  })
}

async function holdLock(lock: DatabaseSync, address: string, log: (message: string) => void): Promise<InstanceLock> {
  const waiting: string[][] = []
  let listener: ((commandLine: string[]) => void) | null = null

  const server = receiveLaunches((commandLine) => {
    if (listener) listener(commandLine)
    else waiting.push(commandLine)
  })
  try {
    if (process.platform !== 'win32') rmSync(address, { force: true, recursive: true })
    server.listen(address)
    await once(server, 'listening')
  } catch (error) {
    log(`Later launches cannot be taken over: ${String(error)}`)
  }

  return {
    onLaunch(next) {
      listener = next
      for (const commandLine of waiting.splice(0)) next(commandLine)
    },
    refuseLaunches: () => void server.close(),
    release() {
      server.close()
      lock.close()
    },
  }
}

/** Null when another process has it. */
function lockFile(path: string): DatabaseSync | null {
  let database: DatabaseSync | null = null
  try {
    database = new DatabaseSync(path, { timeout: 0 })
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE')
    return database
  } catch (error) {
    database?.close()
    const code = error instanceof Error && 'errcode' in error ? error.errcode : null
    if (code === SQLITE_BUSY) return null
    if (code !== SQLITE_NOTADB) throw new Error(`${path} cannot be locked: ${String(error)}`, { cause: error })
    // Nothing is ever written to it, so this is damage.
    truncateSync(path)
    return lockFile(path)
  }
}

const SQLITE_BUSY = 5
const SQLITE_NOTADB = 26

function receiveLaunches(take: (commandLine: string[]) => void): Server {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let message = ''
    socket.setEncoding('utf8')
    socket.on('data', (part: string) => (message += part))
    socket.on('error', () => socket.destroy())
    socket.on('end', () => {
      const commandLine = parseCommandLine(message)
      if (!commandLine) return socket.destroy()
      socket.end(TAKEN)
      take(commandLine)
    })
  })
  return server.unref()
}

function parseCommandLine(message: string): string[] | null {
  try {
    const value: unknown = JSON.parse(message)
    return Array.isArray(value) ? value.map(String) : null
  } catch {
    return null
  }
}

async function handOver(address: string, commandLine: string[], patience: AbortSignal): Promise<boolean> {
  try {
    if (process.platform !== 'win32' && lstatSync(address).uid !== process.getuid?.()) return false
    const socket = connect({ path: address, signal: patience })
    socket.end(JSON.stringify(commandLine))
    return (await text(socket)) === TAKEN
  } catch {
    return false
  }
}

const TAKEN = 'taken'

/** The system cuts longer socket paths off without a word: at 107 bytes on Linux, at 103 on macOS. */
const MAX_SOCKET_PATH = 100

function launchAddress(folder: string): string {
  const inside = join(folder, 'launches.sock')
  if (process.platform !== 'win32' && Buffer.byteLength(inside) <= MAX_SOCKET_PATH) return inside
  // Most starts do without this module, which takes 5 ms to load.
  const { createHash } = process.getBuiltinModule('node:crypto')
  const name = `quillstead-${createHash('sha256').update(folder).digest('hex').slice(0, 32)}`
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `/tmp/${name}`
}
