/*
 * Checks how content is cut into pieces, put together again and compared with its reference. The
 * put tests use a small store that keeps one content, records the pieces it got and hands the
 * content back in up to two chunks. The read tests skip the store and feed the port hand-made
 * chunks, each list wrong in one way, to see which code comes out.
 */
import { createHash } from 'node:crypto'
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { content, id, uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { describe, expect, test } from 'vitest'
import { createTestPort } from './port.fixture.ts'

const SCHEMA = 'quillstead.product.agent.v1'
const digestOf = (bytes: Uint8Array | string) => createHash('sha256').update(bytes).digest()

/** A device that stores one content, and whatever it changes in its answer. */
function createStore(change: object = {}) {
  // Shared with the test, which reads from it how the port has cut the content.
  const chunks: { start: bigint; length: number; final: boolean }[] = []
  let stored = Buffer.alloc(0)
  let mediaType = ''
  const handlers: DeviceHandlers = {
    async putContent(requests) {
      const pieces: Uint8Array[] = []
      for await (const request of requests) {
        mediaType = request.mediaType
        pieces.push(request.data)
        chunks.push({ start: request.byteOffsetStart, length: request.data.length, final: request.finalChunk })
      }
      stored = Buffer.concat(pieces)
      const sha256 = { value: digestOf(stored) }
      // The change comes last, so it replaces fields of an otherwise truthful answer.
      return { contentId: id(1), mediaType, byteLength: BigInt(stored.length), sha256, ...change }
    },
    async *readContent({ contentRef }) {
      // Two bytes give the chunks 0-1 and 1-2. With one byte the half is 1, not less than the
      // length, so a single chunk 0-1 is sent; empty content likewise gives one final chunk 0-0.
      const half = Math.ceil(stored.length / 2)
      const part = (from: number, to: number) => ({
        contentRef,
        data: stored.subarray(from, to),
        byteOffsetStart: BigInt(from),
        byteOffsetEnd: BigInt(to),
        finalChunk: to === stored.length,
      })
      if (half < stored.length) yield part(0, half)
      yield part(half < stored.length ? half : 0, stored.length)
    },
  }
  return { chunks, port: createTestPort(handlers) }
}

describe('putting content', () => {
  // Lengths count bytes, not characters: 'é' makes 2. Empty content still sends one piece, and
  // exactly 65,536 bytes make one piece with no empty one after it, while a byte more starts a
  // second.
  test.each<[object, number[]]>([
    [{ utf8: '' }, [0]],
    [{ utf8: 'é' }, [2]],
    [{ base64: '' }, [0]],
    [{ base64: 'QQ==' }, [1]],
    [{ utf8: 'x'.repeat(65_536) }, [65_536]],
    [{ utf8: 'x'.repeat(65_537), schema_version: 'tavel.product.agent.v1' }, [65_536, 1]],
  ])('sends %o in pieces of %o bytes, which can be read again', async (given, lengths) => {
    const { port, chunks } = createStore()
    const { content_ref } = await port.putContent({ schema_version: SCHEMA, media_type: 'text/plain', ...given }, 'key')
    expect(chunks.map(({ length }) => length)).toEqual(lengths)
    // Only the last piece may be marked final.
    expect(chunks.map(({ final }) => final)).toEqual(lengths.map((_, index) => index === lengths.length - 1))
    expect(content_ref).toMatchObject({ content_id: uuid(1), media_type: 'text/plain' })
    const { utf8, base64 = '' } = given as { utf8?: string; base64?: string }
    const read = await port.readContent(content_ref)
    // Tests for undefined rather than truth, since an empty text is a valid case of its own.
    expect(Buffer.from(read).equals(utf8 === undefined ? Buffer.from(base64, 'base64') : Buffer.from(utf8))).toBe(true)
  })

  test('takes 16 MiB and no byte more', async () => {
    // Each size gets a new store. An 'x' is one byte in UTF-8, so the length of the text is that
    // of the content: 16,777,216 bytes pass and 16,777,217 do not.
    const put = (length: number) =>
      createStore().port.putContent({ schema_version: SCHEMA, media_type: 'a/b', utf8: 'x'.repeat(length) }, 'key')
    await expect(put(2 ** 24)).resolves.toMatchObject({ content_ref: { byte_length: String(2 ** 24) } })
    await expect(put(2 ** 24 + 1)).rejects.toMatchObject({ code: 'CONTENT_TOO_LARGE' })
  })

  // There must be exactly one of the two fields, and base64 only in its canonical form. Node would
  // decode 'QR==' to the same byte as 'QQ==', but its unused bits are not zero, so it is refused;
  // so are missing padding, the URL alphabet, joined texts and white space.
  test.each([
    {},
    { utf8: '', base64: '' },
    { utf8: 1 },
    { utf8: '', schema_version: 'v2' },
    { utf8: '', media_type: 'text' },
    { utf8: '', media_type: 'text/plain; charset=utf-8' },
    { base64: 'QR==' },
    { base64: 'QQ=' },
    { base64: 'QQ' },
    { base64: 'Q-_/' },
    { base64: 'QQ==QQ==' },
    { base64: 'QQ \n' },
  ])('refuses %o', async (given) => {
    const put = createStore().port.putContent({ schema_version: SCHEMA, media_type: 'text/plain', ...given }, 'key')
    await expect(put).rejects.toMatchObject({ code: 'INVALID_CONTENT_PUT' })
  })

  // 'Hello' has 5 bytes, so a length of 4 contradicts what was sent. A missing id has another
  // code, as such a reference cannot be read at all.
  test.each([
    [{ mediaType: 'text/html' }, 'CONTENT_REF_MISMATCH'],
    [{ byteLength: 4n }, 'CONTENT_REF_MISMATCH'],
    [{ sha256: { value: digestOf('other') } }, 'CONTENT_REF_MISMATCH'],
    [{ contentId: undefined }, 'INVALID_CONTENT_REF'],
  ])('is reported as failed when the device answers with %o', async (change, code) => {
    const request = { schema_version: SCHEMA, media_type: 'text/plain', utf8: 'Hello' }
    await expect(createStore(change).port.putContent(request, 'key')).rejects.toMatchObject({ code })
  })
})

describe('reading content', () => {
  const text = Buffer.from('Hello')
  const wire = { ...content(1), sha256: { value: digestOf(text) } }
  const reference = {
    content_id: uuid(1),
    media_type: 'text/plain',
    byte_length: '5',
    sha256: digestOf(text).toString('hex'),
  }
  // By default a chunk is truthful and is final when it reaches the end of the 5 bytes; the change
  // then spoils one thing.
  const chunk = (from: number, to: number, change: object = {}) => ({
    contentRef: wire,
    data: text.subarray(from, to),
    byteOffsetStart: BigInt(from),
    byteOffsetEnd: BigInt(to),
    finalChunk: to === text.length,
    ...change,
  })
  const read = (chunks: object[], asked: unknown = reference) =>
    createTestPort({
      async *readContent() {
        yield* chunks
      },
    }).readContent(asked)

  // The two pairs leave a gap at byte 2 and overlap there. Six bytes with a fitting end offset
  // still run past the length of 5, and a final chunk at 4 falls short of it. 'hello' has the
  // right length, so only the hash can tell it from 'Hello'.
  test.each<[string, object[]]>([
    ['CONTENT_FINAL_CHUNK_MISSING', []],
    ['CONTENT_FINAL_CHUNK_MISSING', [chunk(0, 5, { finalChunk: false })]],
    ['CONTENT_OFFSET_MISMATCH', [chunk(0, 2), chunk(3, 5)]],
    ['CONTENT_OFFSET_MISMATCH', [chunk(0, 3), chunk(2, 5)]],
    ['CONTENT_OFFSET_MISMATCH', [chunk(0, 5, { byteOffsetEnd: 4n })]],
    ['CONTENT_OFFSET_MISMATCH', [chunk(0, 5, { data: Buffer.from('Hello!'), byteOffsetEnd: 6n })]],
    ['CONTENT_LENGTH_MISMATCH', [chunk(0, 4, { finalChunk: true })]],
    ['CONTENT_AFTER_FINAL_CHUNK', [chunk(0, 5), chunk(5, 5)]],
    ['CONTENT_HASH_MISMATCH', [chunk(0, 5, { data: Buffer.from('hello') })]],
    ['CONTENT_REF_MISMATCH', [chunk(0, 5, { contentRef: content(2) })]],
    ['INVALID_CONTENT_REF', [chunk(0, 5, { contentRef: undefined })]],
  ])('fails with %s', async (code, chunks) => {
    await expect(read(chunks)).rejects.toMatchObject({ code })
  })

  // 2^53 is the first whole number past the safe integers of JavaScript. '05' and upper-case hex
  // would name the same values in a second spelling, and are refused.
  test.each([
    ['CONTENT_TOO_LARGE', { byte_length: String(2n ** 53n) }],
    ['CONTENT_TOO_LARGE', { byte_length: '5000000000' }],
    ['INVALID_CONTENT_REF', { byte_length: '05' }],
    ['INVALID_CONTENT_REF', { sha256: 'AB'.repeat(32) }],
    ['INVALID_CONTENT_REF', { content_id: '' }],
  ])('asks the device for nothing when the reference gives %s', async (code, change) => {
    // A complete and correct chunk stands ready, so the failure comes from the altered reference.
    await expect(read([chunk(0, 5)], { ...reference, ...change })).rejects.toMatchObject({ code })
  })
})
