import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'

/** Where a process of this user can listen, and nobody else can look. */
export interface SocketPlace {
  /** Answers the address of one of its sockets. The name is a single letter: the system cuts longer paths off. */
  socketPath(name: string): string
  /** Whether it is still there: people and programs clean up folders of temporary files. */
  isThere(): boolean
  remove(): Promise<void>
}

const MAX_SOCKET_PATH = 100

export async function createSocketPlace(prefix: string): Promise<SocketPlace> {
  if (process.platform === 'win32') {
    const pipe = `\\\\.\\pipe\\${prefix}-${randomUUID()}`
    return { socketPath: (name) => `${pipe}-${name}`, isThere: () => true, remove: async () => {} }
  }
  const parent = tmpdir().length < MAX_SOCKET_PATH - `${prefix}-XXXXXX/s`.length ? tmpdir() : '/tmp'
  const folder = await mkdtemp(path.join(parent, `${prefix}-`))
  return {
    socketPath: (name) => path.join(folder, name),
    isThere: () => existsSync(folder),
    remove: () => rm(folder, { recursive: true, force: true }),
  }
}
