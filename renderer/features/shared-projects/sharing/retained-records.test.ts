/*
 * Tests the archive and history readers against SampleSharingDevice with the real codec. Each test
 * starts a device in the closed phase, and the failing cases change its replies through tamper
 * just before they are sent. Archive output goes to an in-memory sink that also records whether it
 * was committed or aborted.
 */
import { id, SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { expect, test } from 'vitest'
import { readTarArchive } from '../../../shell/archive/tar-reader.ts'
import type { ByteSink } from '../hosted/ports.ts'
import { RetainedArchiveReader } from './retained-archive.ts'
import { RetainedHistoryChannel, RetainedHistoryReader } from './retained-history.ts'
import { SAMPLE_WORKSPACE, SampleSharingDevice } from './sharing-device.fixture.ts'

/**
 * The text has 100000 bytes, so its export needs several pieces and the reader asks ahead.
 */
const FILES = { docs: null, 'docs/plan.md': 'plan '.repeat(20_000), empty: '', start: '-> docs/plan.md' }
/**
 * The device starts with this same operation id. Another one would fail the reader's check of the
 * status.
 */
const OPERATION = id(31).value
const CLOSED = 7

type Reply = Parameters<SampleSharingDevice['tamper']>[0]

function openArchive(device = new SampleSharingDevice(FILES, CLOSED)) {
  return new RetainedArchiveReader(device.send, codec).open(SAMPLE_WORKSPACE, OPERATION)
}

/**
 * Copies each piece, since the exporter wipes its bytes after the write, and ignores offsets
 * because the pieces are joined in the order they arrive.
 */
class BlobSink implements ByteSink {
  readonly #pieces: Uint8Array<ArrayBuffer>[] = []
  end = ''

  async write(_offset: bigint, bytes: Uint8Array) {
    this.#pieces.push(Uint8Array.from(bytes))
  }

  async commit() {
    this.end = 'commit'
  }

  async abort() {
    this.end = 'abort'
  }

  blob() {
    return new Blob(this.#pieces)
  }
}

test('the kept files come as one archive', async () => {
  const archive = await openArchive()
  expect(archive.entries().map(({ path }) => path)).toEqual(['docs', 'docs/plan.md', 'empty', 'start'])
  const sink = new BlobSink()
  const exporting = archive.export(sink)
  // The first export is deliberately not awaited yet, so it still holds the busy flag.
  await expect(archive.export(new BlobSink())).rejects.toThrow('OWNER_ARCHIVE_EXPORT_BUSY')
  await exporting
  const { files, structure } = await readTarArchive(sink.blob())
  expect(files.map(({ path }) => path)).toEqual(['docs/plan.md', 'empty'])
  const text = new TextDecoder().decode(await files[0]!.source.read(0n, 10))
  // The folder and the link come back as structure, which makes two, and aren't among the files.
  expect([text, structure.length]).toEqual(['plan plan ', 2])
  archive.close()
  expect(() => archive.entries()).toThrow('OWNER_ARCHIVE_CLOSED')
})

test.each<[string, (reply: Reply) => object]>([
  ['a sharing that was cancelled', (reply) => ({ ...reply, status: { ...reply.status, phase: 6 } })],
  ['another project', (reply) => ({ ...reply, archive: { ...reply.archive, canonicalHomeBinding: OTHER } })],
  ['files that were changed', (reply) => ({ ...reply, archive: { ...reply.archive, tree: { schemaVersion: 1 } } })],
])('an archive of %s is refused', async (_name, tamper) => {
  const device = new SampleSharingDevice(FILES, CLOSED)
  device.tamper = (reply) => tamper(reply) as Reply
  // Names no message, since the three cases are refused by different checks.
  await expect(openArchive(device)).rejects.toThrow()
})

/**
 * May stand below the table that uses it, because the callback reads it when the test runs, after
 * the module has loaded.
 */
const OTHER = sampleBinding({ scope: { ...SAMPLE_SCOPE, projectId: id(9) } })

// The cases break one check each: 32767 bytes where 32768 are due, the right length with the wrong
// content, and offset 1 in answer to offset 0.
test.each<[string, object]>([
  ['a byte is missing', { data: new Uint8Array(32 * 1024 - 1) }],
  ['the bytes are others', { data: new Uint8Array(32 * 1024) }],
  ['they belong elsewhere', { offset: 1n }],
])('an export fails when %s', async (_name, change) => {
  const device = new SampleSharingDevice(FILES, CLOSED)
  const archive = await openArchive(device)
  // Counts file pieces alone, as other replies stop at the first condition. Just the first piece
  // is changed, and that must be enough to fail the export.
  let reads = 0
  device.tamper = (reply) =>
    reply.archiveFile && reads++ === 0 ? { ...reply, archiveFile: { ...reply.archiveFile, ...change } as never } : reply
  const sink = new BlobSink()
  await expect(archive.export(sink)).rejects.toThrow()
  expect(sink.end).toBe('abort')
})

test('kept conversations are listed in their order, page by page', async () => {
  const device = new SampleSharingDevice(FILES, CLOSED)
  const history = await new RetainedHistoryReader(device.send, codec).open(SAMPLE_WORKSPACE, OPERATION)
  expect(history.initialPage.conversations.map(({ title }) => title)).toEqual(device.conversations)
  // The device ignores the cursor and sends both conversations again. The first has the very id of
  // the cursor, so the page is refused.
  await expect(history.catalog(id(41).value)).rejects.toThrow('本机保留记录')
  history.close()
  await expect(history.catalog()).rejects.toThrow('OWNER_HISTORY_CLOSED')
})

test('questions about kept conversations come one after the other, and only so many', async () => {
  const device = new SampleSharingDevice(FILES, CLOSED)
  let atOnce = 0
  const channel = new RetainedHistoryChannel(
    async (request) => {
      // Fails if a second question is sent before the first has its answer.
      expect(++atOnce).toBe(1)
      const reply = await device.send(request)
      atOnce--
      return reply
    },
    codec,
    SAMPLE_WORKSPACE,
    OPERATION,
  )
  const ask = (options = {}) => channel.request({ case: 'catalog', value: { limit: 32 } }, options)
  await expect(ask({ timeoutMs: 0 })).rejects.toThrow('Invalid history read deadline')
  const abort = new AbortController()
  // One, one and 30 make 32, the most that may be pending. The calls run without a pause, so the
  // 33rd below finds all of them still counted.
  const asked = [ask(), ask({ signal: abort.signal }), ...Array.from({ length: 30 }, () => ask())]
  // Set up before the abort, so the rejection already has a handler when it comes.
  const givenUp = expect(asked[1]).rejects.toThrow('enough')
  await expect(ask()).rejects.toMatchObject({ code: 4 })
  abort.abort(new Error('enough'))
  await givenUp
  // All but the one given up succeed, which shows that an abort doesn't hold up the queue behind
  // it.
  expect((await Promise.allSettled(asked)).filter(({ status }) => status === 'fulfilled')).toHaveLength(31)

  device.tamper = (reply) => ({
    ...reply,
    archiveHistory: { ...reply.archiveHistory, canonicalHomeBinding: sampleBinding({ contextRevision: 2n }) },
  })
  // The earlier answers have fixed the binding, so one with another revision no longer matches.
  await expect(ask()).rejects.toThrow('本机保留记录')
})
