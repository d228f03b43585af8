/*
 * Turns workspace entries into one tar stream: a pax header with the real path, size or link
 * target, then a plain header, then the content of a file. Everything passes through one buffer,
 * which reaches the sink in full chunks and a shorter last one. The caller's `writeFile` supplies
 * content through a small sink of its own, which holds it to the announced size. After the last
 * entry come two zero blocks, the final flush and the commit; a failure anywhere before that is
 * done leads to `abort`.
 */
import { clone, create, type MessageInitShape } from '@bufbuild/protobuf'
import { WorkspaceTreeEntrySchema, type WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import {
  buildPaxRecords,
  buildTarHeader,
  paddingAfter,
  TAR_BLOCK_BYTES,
  TAR_IO_CHUNK_BYTES,
  TarArchiveError,
} from './tar-format.ts'
import { normalizeArchivePath, toLinkPath } from './tar-paths.ts'

/** Takes bytes strictly in order. */
export interface TarSink {
  write(offset: bigint, bytes: Uint8Array): Promise<void>
  commit(): Promise<void>
  abort(): Promise<void>
}

/** Writes the content of a file into the sink and commits it. */
export type TarFileWriter = (relativePath: string, sink: TarSink) => Promise<void>

export interface TarWriteOptions {
  signal?: AbortSignal
  progress?(done: number, total: number): void
}

/** Streams the entries into the sink. When it fails, the sink has been aborted. */
export async function writeTarArchive(
  entries: readonly MessageInitShape<typeof WorkspaceTreeEntrySchema>[],
  writeFile: TarFileWriter,
  sink: TarSink,
  { signal, progress }: TarWriteOptions = {},
): Promise<void> {
  let position = 0n
  // Every write may be a message to another process, and most files are smaller than one.
  const gathered = new Uint8Array(TAR_IO_CHUNK_BYTES)
  let length = 0

  // With 32,000 bytes gathered and 1,000 coming in, 768 fill the buffer and are flushed, and the
  // other 232 begin the next chunk.
  async function write(bytes: Uint8Array): Promise<void> {
    for (let start = 0; start < bytes.length;) {
      const part = bytes.subarray(start, start + gathered.length - length)
      gathered.set(part, length)
      length += part.length
      start += part.length
      if (length === gathered.length) await flush()
    }
  }

  async function flush(): Promise<void> {
    signal?.throwIfAborted()
    if (length === 0) return
    // A copy, because the buffer is overwritten by the next bytes while the sink may still hold
    // these.
    await sink.write(position, gathered.slice(0, length))
    position += BigInt(length)
    length = 0
  }

  async function writeEntry(entry: WorkspaceTreeEntry, index: number): Promise<void> {
    const { records, type, mode, size } = describeEntry(entry)
    const pax = buildPaxRecords(records)
    // The plain header names every entry "entry", as the path record counts instead. From 8 GiB on
    // its size field says 0, and the size record counts too.
    await write(
      join([
        buildTarHeader(`PaxHeaders/${index}`, 'x', pax.length, 0o644),
        pax,
        new Uint8Array(paddingAfter(pax.length)),
        buildTarHeader('entry', type, size < LARGE_FILE_BYTES ? size : 0n, mode),
      ]),
    )
    if (type !== '0') return
    const file = createFileSink(size, write)
    await writeFile(entry.relativePath, file)
    // Throws if `writeFile` came back without a commit; the header has already promised the bytes.
    file.close()
    // The remainder is taken first, so the conversion to a number is exact for any size: 1,000
    // bytes leave 488 and need 24 zeros.
    await write(new Uint8Array(paddingAfter(Number(size % BigInt(TAR_BLOCK_BYTES)))))
  }

  try {
    // Copied before the first await, so that changes the caller makes meanwhile don't reach the
    // archive.
    const copies = entries.map((entry) => clone(WorkspaceTreeEntrySchema, create(WorkspaceTreeEntrySchema, entry)))
    for (const [index, entry] of copies.entries()) {
      await writeEntry(entry, index)
      // The last report comes before the end blocks and the commit, so a full count doesn't yet
      // mean success.
      progress?.(index + 1, copies.length)
    }
    // Two zero blocks end an archive; without entries they are all of it.
    await write(new Uint8Array(2 * TAR_BLOCK_BYTES))
    await flush()
    await sink.commit()
  } catch (error) {
    // If aborting fails as well, both errors are reported; otherwise the first one goes on to the
    // caller.
    await sink.abort().catch((abortError: unknown) => {
      throw new AggregateError([error, abortError], 'The archive could not be written, nor its beginning removed')
    })
    throw error
  }
}

/** The header's size field ends here; the pax record has no limit. */
const LARGE_FILE_BYTES = 8n * 1024n ** 3n

function describeEntry({ relativePath, node }: WorkspaceTreeEntry) {
  const path = normalizeArchivePath(relativePath)
  // Refused rather than tidied: "a//b" would become "a/b" and so differs from what was given.
  if (path === '' || path !== relativePath) throw new TarArchiveError('an entry has no plain path')
  switch (node.case) {
    case 'file': {
      const { byteLength: size, executable } = node.value
      const records = [
        ['path', path],
        ['size', String(size)],
      ] as const
      return { records, type: '0', mode: executable ? 0o755 : 0o644, size } as const
    }
    case 'directory':
      return { records: [['path', `${path}/`]], type: '5', mode: 0o755, size: 0n } as const
    case 'link': {
      // A link "a/b/link" to "a/c" is stored as "../c".
      const target = toLinkPath(path, node.value.targetPath)
      return {
        records: [
          ['path', path],
          ['linkpath', target],
        ],
        type: '2',
        mode: 0o777,
        size: 0n,
      } as const
    }
    // An entry whose node isn't set ends up here too.
    default:
      throw new TarArchiveError('an entry is neither file, directory nor link')
  }
}

function join(parts: readonly Uint8Array[]): Uint8Array {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let offset = 0
  for (const part of parts) {
    whole.set(part, offset)
    offset += part.length
  }
  return whole
}

/** Makes sure that a file has exactly the announced bytes: all that follows depends on it. */
function createFileSink(size: bigint, write: (bytes: Uint8Array) => Promise<void>): TarSink & { close(): void } {
  let written = 0n
  let isCommitted = false
  return {
    async write(offset, bytes) {
      const end = offset + BigInt(bytes.length)
      // Offsets count from the start of the file, not of the archive, and leave neither gaps nor
      // overlaps.
      if (isCommitted || offset !== written || end > size) throw new TarArchiveError('a file is written out of order')
      await write(bytes)
      // Moves on only after the bytes were taken, so callers have to await one write before the
      // next.
      written = end
    },
    async commit() {
      if (written !== size) throw new TarArchiveError('a file has another size than announced')
      isCommitted = true
    },
    // Nothing to undo here: an uncommitted file makes `close` throw, and the archive's own sink is
    // aborted.
    async abort() {},
    close() {
      if (!isCommitted) throw new TarArchiveError('a file was not finished')
    },
  }
}
