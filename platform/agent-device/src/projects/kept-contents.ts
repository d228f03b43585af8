import { createHash, randomUUID } from 'node:crypto'
import { type FileHandle, mkdir, open, readdir, rm, statfs } from 'node:fs/promises'
import path from 'node:path'
import { syncDirectory, writeNewFile } from '@quillstead/desktop-host-storage/durable-files'
import { DeviceFailure } from '../failure.ts'
import type { SharedContentRow } from '../ledger/tables/shared-projects.ts'
import type { Store } from '../storage/store.ts'

/**
 * The contents of one project or replica, by their SHA-256 digests. Nobody finds here what belongs to another one,
 * however well they know its digest.
 */
export interface KeptContents {
  lengthOf(sha256: Uint8Array): number | undefined
  /** Up to `length` bytes from there on. */
  read(sha256: Uint8Array, start: number, length: number): Promise<Uint8Array>
  /** For what fits into memory, such as trees and receipts. Answers the digest. Fails before the disk is full. */
  add(content: Uint8Array): Promise<Uint8Array>
  /** For what comes in pieces. Nothing is there before its end. Fails likewise. */
  receive(sha256: Uint8Array, byteLength: number): Promise<ContentReceiver>
  /** Where a thread may write many contents behind one another. It belongs to the contents once they are adopted. */
  newFile(): Promise<string>
  adopt(file: string, contents: readonly WrittenContent[]): Promise<void>
  /** Where each of them lies, for a thread that reads them. */
  places(): ContentPlace[]
  usage(): { contents: number; bytes: number }
  /** Lets go of all others. Answers what that was. */
  keepOnly(digests: Iterable<Uint8Array>): Promise<{ contents: number; bytes: number }>
  /** Lets go of everything. */
  remove(): Promise<void>
}

export interface ContentReceiver {
  readonly written: number
  /** Strictly in order. */
  write(start: number, bytes: Uint8Array): Promise<void>
  /** Fails when length or digest are others. */
  finish(): Promise<void>
  discard(): Promise<void>
}

export interface WrittenContent {
  sha256: Uint8Array
  byteLength: number
  start: number
}

export interface ContentPlace extends WrittenContent {
  /** The whole path. */
  file: string
}

export function createKeptContents(store: Store, folder: string, owner: string): KeptContents {
  function find(sha256: Uint8Array): SharedContentRow | undefined {
    return store.first<SharedContentRow>('SELECT * FROM shared_content WHERE owner = ? AND sha256 = ?', owner, sha256)
  }

  function insert(file: string, { sha256, byteLength, start }: WrittenContent): void {
    const insertion =
      'INSERT OR IGNORE INTO shared_content (owner, sha256, byte_length, file, start) VALUES (?, ?, ?, ?, ?)'
    store.run(insertion, owner, sha256, byteLength, path.basename(file), start)
  }

  async function removeUnused(file: string): Promise<void> {
    const used = store.first('SELECT 1 FROM shared_content WHERE owner = ? AND file = ? LIMIT 1', owner, file)
    if (!used) await rm(path.join(folder, file), { force: true })
  }

  const contents: KeptContents = {
    lengthOf: (sha256) => find(sha256)?.byte_length,

    async read(sha256, start, length) {
      const row = find(sha256)
      if (!row) throw new Error('This content is not part of the project')
      const bytes = new Uint8Array(Math.max(0, Math.min(length, row.byte_length - start)))
      if (bytes.length === 0) return bytes
      const file = await open(path.join(folder, row.file))
      try {
        await readAll(file, bytes, row.start + start)
        return bytes
      } finally {
        await file.close()
      }
    },

    async add(content) {
      const sha256 = createHash('sha256').update(content).digest()
      if (find(sha256)) return sha256
      const file = await contents.newFile()
      await requireRoomOn(folder, content.length)
      await writeNewFile(file, content, { mode: 0o600, flushesName: true })
      insert(file, { sha256, byteLength: content.length, start: 0 })
      // Somebody else may have added the same one meanwhile.
      await removeUnused(path.basename(file))
      return sha256
    },

    async receive(sha256, byteLength) {
      const file = await contents.newFile()
      const requireRoom = (bytes: number) => requireRoomOn(folder, bytes)
      await requireRoom(byteLength)
      const handle = await open(file, 'wx', 0o600)
      return createReceiver({ handle, sha256, byteLength, requireRoom }, async (isWhole) => {
        if (isWhole) await contents.adopt(file, [{ sha256, byteLength, start: 0 }])
        else await rm(file, { force: true })
      })
    },

    async newFile() {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      return path.join(folder, randomUUID())
    },

    async adopt(file, written) {
      await syncDirectory(folder)
      store.transaction(() => written.forEach((content) => insert(file, content)))
      await removeUnused(path.basename(file))
    },

    places() {
      const rows = store.all<SharedContentRow>('SELECT * FROM shared_content WHERE owner = ?', owner)
      return rows.map(({ sha256, byte_length, file, start }) => ({
        sha256,
        byteLength: byte_length,
        file: path.join(folder, file),
        start,
      }))
    },

    usage() {
      const sums =
        'SELECT count(*) AS contents, ifnull(sum(byte_length), 0) AS bytes FROM shared_content WHERE owner = ?'
      return store.first<{ contents: number; bytes: number }>(sums, owner)!
    },

    async keepOnly(digests) {
      const kept = new Set(Array.from(digests, keyOf))
      const gone = store
        .all<SharedContentRow>('SELECT * FROM shared_content WHERE owner = ?', owner)
        .filter(({ sha256 }) => !kept.has(keyOf(sha256)))
      store.transaction(() => {
        for (const { sha256 } of gone) {
          store.run('DELETE FROM shared_content WHERE owner = ? AND sha256 = ?', owner, sha256)
        }
      })
      for (const file of new Set(gone.map((row) => row.file))) await removeUnused(file)
      return { contents: gone.length, bytes: gone.reduce((sum, { byte_length }) => sum + byte_length, 0) }
    },

    async remove() {
      store.run('DELETE FROM shared_content WHERE owner = ?', owner)
      await rm(folder, { recursive: true, force: true })
    },
  }
  return contents
}

/** What a killed process was writing belongs to nobody. Runs before anything else is written there. */
export async function removeLeftContents(store: Store, folder: string, owner: string): Promise<void> {
  const rows = store.all<{ file: string }>('SELECT DISTINCT file FROM shared_content WHERE owner = ?', owner)
  const used = new Set(rows.map(({ file }) => file))
  const left = (await readdir(folder)).filter((file) => !used.has(file))
  await Promise.all(left.map((file) => rm(path.join(folder, file), { force: true })))
}

/** Others fill projects and replicas, and the computer must go on working for whoever sits at it. */
const MIN_FREE_BYTES = 1024 ** 3
/** Several contents may arrive at once, so the disk is looked at again after so many bytes. */
const LOOK_EVERY_BYTES = 16 * 1024 * 1024

async function requireRoomOn(folder: string, bytes: number): Promise<void> {
  const { bavail, bsize } = await statfs(folder)
  if (bavail * bsize - bytes >= MIN_FREE_BYTES) return
  throw new DeviceFailure('QUOTA_EXCEEDED', 'There is too little room on the disk')
}

interface Reception {
  handle: FileHandle
  requireRoom(bytes: number): Promise<void>
  sha256: Uint8Array
  byteLength: number
}

function createReceiver(
  { handle, sha256, byteLength, requireRoom }: Reception,
  settle: (isWhole: boolean) => Promise<void>,
): ContentReceiver {
  const hash = createHash('sha256')
  let written = 0
  let looked = 0
  let writing = Promise.resolve()
  let isOpen = true

  /** Answers whether all that was written is on the disk. */
  async function closeFile(): Promise<boolean> {
    isOpen = false
    try {
      await writing
      await handle.sync()
      return true
    } catch {
      return false
    } finally {
      await handle.close()
    }
  }

  return {
    get written() {
      return written
    },

    write(start, bytes) {
      if (!isOpen || start !== written || start + bytes.length > byteLength) {
        return Promise.reject(new Error('The piece does not follow the last one'))
      }
      written += bytes.length
      hash.update(bytes)
      if (written - looked >= LOOK_EVERY_BYTES) {
        looked = written
        writing = writing.then(() => requireRoom(bytes.length))
      }
      return (writing = writing.then(() => handle.writeFile(bytes)))
    },

    async finish() {
      if (!isOpen) throw new Error('The content has ended')
      const isWhole = (await closeFile()) && written === byteLength && hash.digest().equals(sha256)
      await settle(isWhole)
      if (!isWhole) throw new Error('The content is not what was announced')
    },

    async discard() {
      if (!isOpen) return
      await closeFile()
      await settle(false)
    },
  }
}

async function readAll(file: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  for (let done = 0; done < bytes.length;) {
    const { bytesRead } = await file.read(bytes, done, bytes.length - done, position + done)
    if (bytesRead === 0) throw new Error('A content of the project has been cut off')
    done += bytesRead
  }
}

export function keyOf(sha256: Uint8Array): string {
  return Buffer.from(sha256.buffer, sha256.byteOffset, sha256.length).toString('hex')
}
