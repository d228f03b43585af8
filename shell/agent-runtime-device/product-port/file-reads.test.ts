/*
 * Runs the file operations of the port against device handlers that return fixed replies. It
 * checks what the device is asked, how a failure inside a reply turns into an error, and that
 * streamed content is put together. A shared `reference` from the fixtures ties requests and
 * replies to the same file, since replies are judged against what was asked.
 */
import { createHash } from 'node:crypto'
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { FileAvailability, FileQueryCoverage, FileQueryFailureCode } from '@quillstead/agent-protocol/file_query'
import { fileReferenceToWire } from '@quillstead/agent-runtime-product-client/file-reference-wire'
import { reference, TARGET } from '@quillstead/agent-runtime-product-client/files.fixture'
import { content, contentRecord, id } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { expect, test, vi } from 'vitest'
import { createTestPort, TENANT } from './port.fixture.ts'

const entry = {
  fileRef: fileReferenceToWire(reference),
  name: 'Report.txt',
  modifiedAtMs: 1n,
  availability: FileAvailability.AVAILABLE,
}
/**
 * Without a revision this counts as an identity, so `inspectFile` takes the route through
 * `resolveFileIdentity`.
 */
const identity = { scope: reference.scope, source: reference.source }
const actor = { tenantId: { value: TENANT } }

test('files are listed, inspected and opened in the name of the account', async () => {
  const page = { entries: [entry], revision: 'r', coverage: FileQueryCoverage.PROJECTED_CONVERSATION }
  const descriptor = { entry, primary: content(3) }
  // Records three of the four handlers. `resolveFileIdentity` leaves it out, which is why four
  // reads give three recorded calls below.
  const asked = vi.fn()
  const port = createTestPort({
    // The comma records the request and then yields the reply.
    queryFiles: (request) => (asked(request), { result: { case: 'page', value: page } }),
    inspectFile: (request) => (asked(request), { result: { case: 'entry', value: entry } }),
    resolveFileIdentity: () => ({ result: { case: 'entry', value: entry } }),
    openFileQuery: (request) => (asked(request), { result: { case: 'descriptor', value: descriptor } }),
  } as DeviceHandlers)
  expect(await port.listFiles(TARGET, { scope: 'conversation' })).toMatchObject({ entries: [{ name: 'Report.txt' }] })
  expect(await port.inspectFile(TARGET, reference, { refreshReference: true })).toMatchObject({ name: 'Report.txt' })
  expect(await port.inspectFile(TARGET, identity)).toMatchObject({ name: 'Report.txt' })
  expect(await port.openFile(TARGET, reference, { includePreview: true })).toMatchObject({ primary: contentRecord(3) })
  // The list was asked without a limit, so the 100 is filled in on the way to the device.
  expect(asked.mock.calls).toMatchObject([
    [{ actor, conversationId: id(1), limit: 100 }],
    [{ actor, refreshReference: true }],
    [{ actor, includePreview: true }],
  ])
  // Only a reference has a version that could be refreshed.
  await expect(port.inspectFile(TARGET, identity, { refreshReference: true })).rejects.toThrow('File query response')
})

test('a failed query keeps its code', async () => {
  // The failure arrives as an ordinary reply whose case is `failure`, not as a thrown error;
  // `CHANGED` becomes `file_query_changed`.
  const failure = { code: FileQueryFailureCode.CHANGED, message: 'changed' }
  const port = createTestPort({ readFileQuery: () => ({ result: { case: 'failure', value: failure } }) })
  await expect(port.readFile(TARGET, { file_ref: reference })).rejects.toMatchObject({ code: 'file_query_changed' })
})

test('the content of a file is read to the last byte', async () => {
  // Kept as raw bytes, because the wire reference holds the digest in that form while the record
  // below holds it as hex.
  const sha256 = createHash('sha256').update('Hello').digest()
  // `Hello` is 5 bytes, so the only chunk ends at offset 5 and is also the final one.
  const chunk = { data: Buffer.from('Hello'), byteOffsetEnd: 5n, finalChunk: true }
  const contentRef = { ...content(3), sha256: { value: sha256 } }
  const port = createTestPort({
    async *readFileContent() {
      yield { ...chunk, contentRef }
    },
  })
  // Must describe the same content as the chunk's `contentRef`, including the digest, or the two
  // wouldn't match.
  const asked = { ...contentRecord(3), sha256: sha256.toString('hex') }
  expect(Buffer.from(await port.readFileContent(TARGET, reference, asked)).toString()).toBe('Hello')
})
