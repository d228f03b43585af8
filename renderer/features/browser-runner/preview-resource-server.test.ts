/*
 * Tests how the resource server answers requests, shares out its reads and ends. `serve` builds a
 * server around a given list of files and a fake reader, and collects the replies; `ask` sends a
 * request, and `statuses` maps request ids to the answers. The three tests cover the status for
 * each kind of outcome, the limits on reads and open requests, and the two timers for a slow read
 * and for the end of the preview.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { newPreviewSession, type PreviewBundle, type PreviewFile, type ReadPreviewFile } from './preview-bundle.ts'
import { PreviewResourceServer, type PreviewResourceReply } from './preview-resource-server.ts'
import { fileOf } from './runner-job.fixture.ts'

const MIB = 1024 * 1024
const small = await fileOf('small', 'hello')
/**
 * Whatever the path and size, the digest stays that of `hello`, so with the default size a read
 * passes if it gives those five bytes.
 */
const lazy = (path: string, byteLength = small.byteLength): PreviewFile => ({
  ...small,
  path,
  byteLength,
  bytes: undefined,
})

afterEach(() => vi.useRealTimers())

function serve(files: PreviewFile[], read: ReadPreviewFile, lifetimeMillis = 60_000) {
  const bundle: PreviewBundle = {
    ...newPreviewSession(lifetimeMillis),
    entrypoint: 'small',
    sourceRevisionHash: '',
    previewProfile: 'static-safe',
    routing: { mode: 'multi-page' },
    files,
  }
  const replies: PreviewResourceReply[] = []
  // The transfer detaches the server's buffer, so its view has length 0 afterwards, while the
  // clone kept here still has the bytes.
  const server = new PreviewResourceServer(bundle, read, (reply) => {
    // As if they had been handed over.
    replies.push(structuredClone(reply, { transfer: reply.bytes ? [reply.bytes.buffer] : [] }))
  })
  // With the path as the default id, `statuses` can be read by path. Another id is needed to ask
  // twice for one file.
  const ask = (path: string, requestId = path) => server.accept({ requestId, path, sessionId: bundle.sessionId })
  const statuses = () => Object.fromEntries(replies.map(({ requestId, status }) => [requestId, status]))
  return { server, ask, replies, statuses }
}

test('gives out what is as it was described, and says what is wrong with the rest', async () => {
  // As long as `hello`, so it passes the length check and fails at the digest.
  const changed = new TextEncoder().encode('HELLO')
  const answers: Record<string, () => Uint8Array<ArrayBuffer>> = {
    good: () => small.bytes.slice(),
    changed: () => changed,
    short: () => new Uint8Array(1),
    denied: () => {
      throw Object.assign(new Error('No'), { code: 'file_access_denied' })
    },
    gone: () => {
      throw Object.assign(new Error('No'), { status: 404 })
    },
    broken: () => {
      throw new Error('No')
    },
  }
  // `small` has its bytes in the bundle and so isn't served here; `large` is one byte over the
  // limit. Both are refused without a read.
  const files = [...Object.keys(answers).map((path) => lazy(path)), small, lazy('large', 64 * MIB + 1)]
  const { ask, replies, statuses, server } = serve(files, async (path) => answers[path]!())
  for (const path of [...Object.keys(answers), 'small', 'large', 'unknown']) ask(path)
  await vi.waitFor(() => expect(replies).toHaveLength(9))
  expect(statuses()).toEqual({
    good: 200,
    changed: 409,
    short: 409,
    denied: 403,
    gone: 404,
    broken: 503,
    small: 404,
    large: 413,
    unknown: 404,
  })
  expect(replies.find(({ status }) => status === 200)?.bytes).toEqual(small.bytes)
  // Bytes that fail the check are not handed over, so the server wipes the reader's own array.
  expect(changed.every((byte) => byte === 0)).toBe(true)
  server.close()
})

test('two are read at once, and small ones pass a large one that has to wait', async () => {
  const reads = new Map<string, () => void>()
  const read = (path: string) =>
    new Promise<Uint8Array<ArrayBuffer>>((resolve) => reads.set(path, () => resolve(new Uint8Array(1))))
  const { ask, replies, server } = serve([lazy('a', 40 * MIB), lazy('b', 40 * MIB), lazy('c'), lazy('d')], read)
  for (const path of ['a', 'b', 'c', 'd']) ask(path)
  // `b` would bring the bytes being read to 80 MiB, over the 64 MiB limit, so `c` takes the second
  // place. `d` would fit by size but finds both places taken.
  expect([...reads.keys()]).toEqual(['a', 'c'])
  reads.get('c')!()
  await vi.waitFor(() => expect(reads.has('d')).toBe(true))
  reads.get('a')!()
  await vi.waitFor(() => expect(reads.has('b')).toBe(true))

  // `b` is still open, so a second request with its id gets no reply.
  ask('b')
  // `b` and `d` are open, which leaves room for 62 of these 64 requests; the other two get 429.
  for (let index = 0; index < 64; index++) ask('a', `${index}`)
  expect(replies.filter(({ status }) => status === 429)).toHaveLength(2)
  server.close()
  expect(replies.filter(({ status }) => status === 410)).toHaveLength(64)
  ask('a', 'late')
  expect(replies.at(-1)).toMatchObject({ requestId: 'late', status: 410 })
})

test('what takes too long is given up, and the end of the preview ends all', async () => {
  vi.useFakeTimers()
  const late = Promise.withResolvers<Uint8Array<ArrayBuffer>>()
  const { ask, replies, statuses } = serve([lazy('a'), lazy('b')], () => late.promise)
  ask('a')
  await vi.advanceTimersByTimeAsync(30_000)
  expect(statuses()).toEqual({ a: 504 })
  ask('b')
  await vi.advanceTimersByTimeAsync(29_999)
  expect(replies).toHaveLength(1)
  // Both the deadline of `b` and the end of the preview fall at 60 seconds. The expiry timer was
  // set first, in the constructor, so it runs first and the answer is 410.
  await vi.advanceTimersByTimeAsync(1)
  expect(statuses()).toEqual({ a: 504, b: 410 })
  // Both reads now succeed, but their requests have been answered, so no further reply may follow.
  late.resolve(small.bytes.slice())
  await vi.advanceTimersByTimeAsync(1)
  expect(replies).toHaveLength(2)
})
