/*
 * Packs entries with the writer, reads them back with the reader, and then checks each side alone.
 * `pack` joins the two: it gathers what the writer sends to a sink into a Blob that the reader
 * takes. `assemble` goes round the writer, so that foreign and broken archives reach the reader.
 * Refused input shows as a `TarArchiveError`, an abort as the signal's own reason.
 */
import { expect, test, vi } from 'vitest'
import { buildTarHeader, parsePaxRecords, TAR_IO_CHUNK_BYTES, TarArchiveError } from './tar-format.ts'
import { readTarArchive } from './tar-reader.ts'
import { writeTarArchive, type TarFileWriter } from './tar-writer.ts'

type Entries = Parameters<typeof writeTarArchive>[0]

const text = (value: string) => new TextEncoder().encode(value)
/**
 * The size is only declared here. `pack` writes the same content into every file, so the two must
 * agree in bytes or the writer fails the archive.
 */
const file = (relativePath: string, size: number, executable = false) =>
  ({ relativePath, node: { case: 'file', value: { byteLength: BigInt(size), executable } } }) as const
const directory = (relativePath: string) => ({ relativePath, node: { case: 'directory', value: {} } }) as const
const link = (relativePath: string, targetPath: string) =>
  ({ relativePath, node: { case: 'link', value: { targetPath } } }) as const

function createSink() {
  const chunks: Uint8Array[] = []
  let length = 0n
  return {
    chunks,
    write: vi.fn(async (offset: bigint, bytes: Uint8Array) => {
      // Offsets must follow on without gaps or repeats: each is the sum of the lengths before it.
      expect(offset).toBe(length)
      length += BigInt(bytes.length)
      chunks.push(bytes.slice())
    }),
    commit: vi.fn(async () => {}),
    abort: vi.fn(async () => {}),
  }
}

async function pack(entries: Entries, content = 'abc'): Promise<Blob> {
  const sink = createSink()
  await writeTarArchive(
    entries,
    async (_, target) => {
      await target.write(0n, text(content))
      await target.commit()
    },
    sink,
  )
  return new Blob(sink.chunks as BlobPart[])
}

test('what is packed comes out again', async () => {
  // Sixty times seven UTF-8 bytes and eight more make 428, too many for a header's name field of
  // 100 and prefix of 155. With "=" and a line break in the name, a record can only be cut by its
  // length.
  const long = `${'目录/'.repeat(60)}a=b\n.txt`
  const content = 'x'.repeat(TAR_IO_CHUNK_BYTES + 1)
  const archive = await pack(
    [
      directory('docs'),
      file('docs/run.sh', content.length, true),
      file(long, content.length),
      link('docs/deep/link', 'docs/run.sh'),
      link('docs/self', 'docs'),
    ],
    content,
  )
  const { files, structure, byteLength } = await readTarArchive(archive)
  expect(files.map(({ path, executable }) => [path, executable])).toEqual([
    ['docs/run.sh', true],
    [long, false],
  ])
  expect(structure).toEqual([
    { path: 'docs', kind: 'directory' },
    { path: 'docs/deep/link', kind: 'link', target: 'docs/run.sh' },
    { path: 'docs/self', kind: 'link', target: 'docs' },
  ])
  expect(byteLength).toBe(BigInt(2 * content.length))
  const source = files[0]?.source
  expect(await source?.read(BigInt(content.length - 1), 1)).toEqual(text('x'))
  // Refused are a start before the file, a read longer than one chunk, and a start at the end,
  // where no byte is left.
  for (const [offset, length] of [
    [-1n, 1],
    [0n, TAR_IO_CHUNK_BYTES + 1],
    [BigInt(content.length), 1],
  ] as const) {
    await expect(source?.read(offset, length)).rejects.toThrow(TarArchiveError)
  }
})

test('the bytes are those of the format', async () => {
  const archive = await pack([directory('a'), file('a/b', 3)])
  // Nine blocks of 512 bytes: three for the directory (pax header, records, own header), four for
  // the file, whose content is padded to a block, and two of zeros as the end.
  expect(archive.size).toBe(4608)
  const bytes = new Uint8Array(await archive.arrayBuffer())
  const field = (start: number, width: number) => new TextDecoder().decode(bytes.subarray(start, start + width))
  // A record's length counts its own digits: 2 for "11", then 1 + 5 + 2 + 1 for the space,
  // "path=", "a/" and the line break.
  expect(field(512, 10)).toBe('11 path=a/')
  expect([field(1024, 5), field(1124, 8), field(1180, 1)]).toEqual(['entry', '0000755\0', '5'])
  expect([field(2048, 21), field(2684, 12)]).toEqual(['12 path=a/b\n9 size=3\n', '00000000003\0'])
})

test('a file of eight gibibytes has its size in the pax record only', async () => {
  const sink = createSink()
  // Eleven octal digits end at 8^11 - 1, and this is 8^11, the first size that doesn't fit.
  const size = 8n * 1024n ** 3n
  const entry = { relativePath: 'a', node: { case: 'file', value: { byteLength: size } } } as const
  // Small pieces leave together.
  const begin: TarFileWriter = (_, target) => target.write(0n, new Uint8Array(TAR_IO_CHUNK_BYTES))
  // One chunk without a commit is enough: the headers are in the sink before the writing fails.
  await expect(writeTarArchive([entry], begin, sink)).rejects.toThrow('a file was not finished')
  const written = new TextDecoder().decode(sink.chunks[0])
  expect(written).toContain(`size=${size}\n`)
  expect(written.slice(1024 + 124, 1024 + 136)).toBe('00000000000\0')
})

// Three bytes are declared: the first case leaves a gap at offset 1, the second brings four bytes,
// the third commits after none.
test.each<[string, TarFileWriter]>([
  [
    'out of order',
    async (_, target) => {
      await target.write(0n, text('a'))
      await target.write(2n, text('c'))
    },
  ],
  ['too much', (_, target) => target.write(0n, text('abcd'))],
  ['too little', (_, target) => target.commit()],
])('a file written %s fails the archive', async (_, writeFile) => {
  const sink = createSink()
  await expect(writeTarArchive([file('a', 3)], writeFile, sink)).rejects.toThrow(TarArchiveError)
  expect([sink.abort.mock.calls.length, sink.commit.mock.calls.length]).toEqual([1, 0])
})

test('an abort ends the writing, and a failed clean-up is told as well', async () => {
  const sink = createSink()
  const signal = AbortSignal.abort(new Error('enough'))
  await expect(writeTarArchive([directory('a')], async () => {}, sink, { signal })).rejects.toThrow('enough')
  sink.abort.mockRejectedValueOnce(new Error('stuck'))
  const failure = writeTarArchive([{ relativePath: 'a' }], async () => {}, sink)
  await expect(failure).rejects.toMatchObject({ errors: [expect.any(TarArchiveError), new Error('stuck')] })
  await expect(readTarArchive(await pack([]), signal)).rejects.toThrow('enough')
})

// The writer is stricter than the reader: `./a` and `a//b` are refused here, while the reader
// takes `./a//b/` for `a/b`.
test.each(['/a', '../a', 'a/../../b', 'a\\b', 'C:/a', '', 'a//b', './a', 'a\0b'])(
  'nothing is packed under %j',
  async (path) => {
    await expect(pack([directory(path)])).rejects.toThrow(TarArchiveError)
  },
)

test.each(['/etc/passwd', '../a', 'C:/a', ''])('no link is packed that leads to %j', async (target) => {
  await expect(pack([link('x/y', target)])).rejects.toThrow(TarArchiveError)
})

/** An archive by hand: headers and contents, each padded, and an end. */
function assemble(...parts: (Uint8Array | string)[]): Blob {
  const padded = parts.map((part) => {
    const bytes = typeof part === 'string' ? text(part) : part
    return [bytes, new Uint8Array((512 - (bytes.length % 512)) % 512)]
  })
  return new Blob([...padded.flat(), new Uint8Array(1024)] as BlobPart[])
}
const pax = (records: string) => [buildTarHeader('p', 'x', text(records).length, 0o644), records] as const
const plain = buildTarHeader('a', '0', 0, 0o644)

test('archives of others are read, too', async () => {
  const own = await readTarArchive(
    assemble(
      buildTarHeader('./', '5', 0, 0o755),
      ...pax('20 mtime=1234567890\n'),
      buildTarHeader('./a//b/', '5', 0, 0o755),
      buildTarHeader('c', '0', 3, 0o644),
      'abc',
    ),
  )
  // `./` is the root and yields no entry, and the parent `a`, which has no header, isn't made up.
  expect([own.structure, own.files.map(({ path }) => path)]).toEqual([[{ path: 'a/b', kind: 'directory' }], ['c']])
})

// The casts admit type flags that `buildTarHeader` doesn't declare. The checksum breaks because
// the name turns from "a" to "b" under the old sum. Even plain zeros after the end are refused
// when they fill a mebibyte.
test.each<[string, Blob]>([
  ['a directory with content', assemble(buildTarHeader('a', '5', 3, 0o755), 'abc')],
  ['a name extension', assemble(buildTarHeader('a', 'L' as '0', 3, 0), 'abc')],
  ['a hard link', assemble(buildTarHeader('a', '1' as '0', 0, 0))],
  ['a broken checksum', assemble(plain.with(0, 0x62))],
  ['a path twice', assemble(plain, plain)],
  ['a way out', assemble(buildTarHeader('../a', '0', 0, 0))],
  ['a link out', assemble(...pax('23 linkpath=../../etc/a\n'), buildTarHeader('b/a', '2', 0, 0))],
  ['a file longer than the archive', assemble(buildTarHeader('a', '0', 5000, 0))],
  ['a pax header without an entry', assemble(...pax('8 uid=0\n'))],
  ['two pax headers', assemble(...pax('8 uid=0\n'), ...pax('8 gid=0\n'), plain)],
  ['something after the end', new Blob([assemble(plain), plain])],
  ['too much after the end', new Blob([assemble(plain), new Uint8Array(1024 ** 2)])],
  ['no end', new Blob([plain, buildTarHeader('b', '0', 0, 0)])],
  ['half a block', new Blob([assemble(plain), 'a'])],
  ['a single block at the end', new Blob([plain, new Uint8Array(512)])],
])('%s is refused', async (_, archive) => {
  await expect(readTarArchive(archive)).rejects.toThrow(TarArchiveError)
})

// Several of these have the right length and fail by content: an empty value, `path` twice, a zero
// byte, the key `note`, no key at all. Others fail by length: 99 runs past the end, and `9 path=a`
// lacks its ninth byte, the line break.
test.each([
  '000000011 path=a\n',
  '9 path=a',
  '5 a=\n',
  '10 path=a\n10 path=b\n',
  '11 path=a\0\n',
  '10 note=a\n',
  '6 =ab\n',
  '99 path=a\n',
  'path=a\n',
])('the records %j are refused', (records) => {
  expect(() => parsePaxRecords(text(records))).toThrow(TarArchiveError)
})
