/*
 * Keeps what people share in two tables, one row for a copy and one for each part of its bytes. A
 * copy begins incomplete, its parts arrive in whatever order, then check compares them with what
 * was announced and complete stamps the row. The last two are separate because check waits between
 * parts while complete is a single statement that fits into a transaction. Reading goes through
 * the parts in the order of their numbers and cuts out the range asked for.
 */
import { createHash, randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { Refusal } from '../reply.ts'
import type { Store } from '../store.ts'
import { readBundle, type SharedContent } from './bundle.ts'

/** What somebody shares, as it was when they did. */
export interface Copy {
  id: string
  title: string
  size: number
  /** The first one is what the link shows. Of a bundle they are known once it is complete. */
  contents: SharedContent[] | null
  /** The copy whose links lead to this one as soon as it is complete. */
  replaces: string | null
  /** Of a bundle, like the digest. */
  artifactId: string | null
  sha256: string | null
  isComplete: boolean
}

export type NewCopy = Omit<Copy, 'id' | 'isComplete'> & { uploadKey: string | null }

export interface CopyPart {
  number: number
  size: number
  sha256: string
}

export interface Copies {
  begin(accountId: string, copy: NewCopy): Copy
  find(accountId: string, id: string): Copy
  findByUploadKey(accountId: string, uploadKey: string): Copy | null
  parts(copy: Copy): CopyPart[]
  /** A part that has arrived already can come again, also after the end. */
  addPart(copy: Copy, number: number, bytes: Uint8Array, sha256?: string): CopyPart
  /** Refuses a copy that isn't what was announced. */
  check(copy: Copy): Promise<SharedContent[]>
  complete(copy: Copy, contents: SharedContent[]): void
  remove(id: string): void
  read(copy: Copy, content: SharedContent): Generator<Uint8Array>
}

/** Pages send their files in parts of this size, or of less. */
export const MAX_PART_BYTES = 8 * 1024 * 1024

export function createCopies(store: Store, now: () => number): Copies {
  // The column goes into the SQL as text, so only fixed names may be passed. A copy of another
  // account looks the same as none.
  function select(accountId: string, column: string, value: string): Copy | null {
    const row = store.get<CopyRow>(
      `SELECT id, title, size, contents, replaces, artifact_id AS artifactId, sha256, completed_at AS completedAt
        FROM copies WHERE account_id = ? AND ${column} = ?`,
      accountId,
      value,
    )
    if (!row) return null
    const { completedAt, contents, ...copy } = row
    return {
      ...copy,
      contents: contents === null ? null : (JSON.parse(contents) as SharedContent[]),
      isComplete: completedAt !== null,
    }
  }

  function find(accountId: string, id: string): Copy {
    const copy = select(accountId, 'id', id)
    if (!copy) throw new Refusal('share_over')
    return copy
  }

  function parts({ id }: Copy): CopyPart[] {
    // The check, the digest and reading all rely on this order. Only lengths are fetched here, not
    // the bytes.
    return store.all<CopyPart>(
      'SELECT number, length(bytes) AS size, sha256 FROM copy_parts WHERE copy_id = ? ORDER BY number',
      id,
    )
  }

  function bytesOf({ id }: Copy, number: number): Uint8Array {
    const sql = 'SELECT bytes FROM copy_parts WHERE copy_id = ? AND number = ?'
    const part = store.get<{ bytes: Uint8Array }>(sql, id, number)
    // The copy may be removed while digestOf or read is between two parts, so a listed part can be
    // gone by now.
    if (!part) throw new Refusal('share_over')
    return part.bytes
  }

  async function digestOf(copy: Copy): Promise<string> {
    const digest = createHash('sha256')
    for (const { number } of parts(copy)) {
      digest.update(bytesOf(copy, number))
      // Hashing blocks the thread. This lets other requests run between parts, so the copy may
      // have changed when the digest is ready.
      await nextTurn()
    }
    return digest.digest('hex')
  }

  return {
    begin(accountId, copy) {
      const id = randomUUID()
      // The values follow the order of the table's columns, and the last NULL is completed_at. A
      // key used twice by one account breaks the UNIQUE rule, but rows without a key don't
      // collide.
      store.run(
        'INSERT INTO copies VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, NULL)',
        id,
        accountId,
        copy.title,
        copy.size,
        copy.contents && JSON.stringify(copy.contents),
        copy.replaces,
        copy.artifactId,
        copy.sha256,
        copy.uploadKey,
        now(),
      )
      return { ...copy, id, isComplete: false }
    },

    find,
    findByUploadKey: (accountId, uploadKey) => select(accountId, 'upload_key', uploadKey),
    parts,

    addPart(copy, number, bytes, announced) {
      const sha256 = createHash('sha256').update(bytes).digest('hex')
      const part = { number, size: bytes.length, sha256 }
      // This comes before the refusals, so a part that is repeated after the end still gets its
      // answer.
      if (parts(copy).some((known) => known.number === number && known.sha256 === sha256)) return part
      // Exact part lengths are demanded only where a digest was announced for the whole.
      const isExpected = copy.sha256 === null || bytes.length === partLength(copy.size, number)
      if (copy.isComplete || !isExpected || (announced ?? sha256) !== sha256) throw new Refusal('upload_damaged')
      store.run('INSERT OR REPLACE INTO copy_parts VALUES (?, ?, ?, ?)', copy.id, number, sha256, bytes)
      return part
    },

    async check(copy) {
      const arrived = parts(copy)
      const size = arrived.reduce((sum, part) => sum + part.size, 0)
      // Numbers must run from 1 without a gap: with parts 1 and 3, the second fails. An empty file
      // is whole without parts.
      const isWhole = size === copy.size && arrived.every(({ number }, index) => number === index + 1)
      const isSame = isWhole && (copy.sha256 === null || copy.sha256 === (await digestOf(copy)))
      // Only the first part is read for the header, so a bundle's header has to fit into it.
      const contents = isSame ? (copy.contents ?? readBundle(bytesOf(copy, 1), copy.size)) : null
      if (!contents) throw new Refusal('upload_damaged')
      return contents
    },

    complete({ id }, contents) {
      store.run('UPDATE copies SET contents = ?, completed_at = ? WHERE id = ?', JSON.stringify(contents), now(), id)
    },

    // No account is checked here, so the caller must have found the copy for its owner.
    remove: (id) => store.run('DELETE FROM copies WHERE id = ?', id),

    /** One part at a time, since the whole may be larger than what a computer wants to hold. */
    *read(copy, { offset, length }) {
      let start = 0
      for (const { number, size } of parts(copy)) {
        // Both are positions within this part. With parts of 4 bytes, offset 6 and length 5, the
        // first gives nothing, the second its bytes 2 to 4 and the third 0 to 3.
        const from = Math.max(offset - start, 0)
        const to = Math.min(offset + length - start, size)
        if (from < to) yield bytesOf(copy, number).subarray(from, to)
        start += size
      }
    },
  }
}

type CopyRow = Omit<Copy, 'contents' | 'isComplete'> & { contents: string | null; completedAt: number | null }

/**
 * For 20 MiB the parts are 8, 8 and 4 MiB. A fourth would come out negative, which no body can
 * match.
 */
function partLength(size: number, number: number): number {
  return Math.min(size - (number - 1) * MAX_PART_BYTES, MAX_PART_BYTES)
}
