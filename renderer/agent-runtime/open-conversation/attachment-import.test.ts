/*
 * Runs the importer against stores in memory. `local` registers a file's text under its address,
 * the stubbed `fetch` serves it from there, and `putContent` answers with the reference that fits
 * the bytes. The computer keeps just `a` and `b`, so an attachment with another id is either found
 * by its content, already in the conversation, or cleared.
 */
import type { ContentPort } from '@quillstead/types/product-port'
import type { ContentRef } from '@quillstead/types/product-record'
import type { LocalAttachment } from '@quillstead/types/workspace-files'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ArtifactId } from '../../conversation/domain/identifiers.ts'
import { CancellationToken, NEVER_CANCELLED } from '../../shell/support/cancellation-token.ts'
import type { TurnAttachment } from '../commands/conversation-command.ts'
import {
  type CloudFilePort,
  localAttachmentImporter,
  readLocalAttachmentBlob,
  requireKept,
} from './attachment-import.ts'

const contents = new Map<string, string>()
const putContent = vi.fn<ContentPort['putContent']>()

/**
 * Has a side effect: the text goes into `contents`, or `fetch` would answer 404. The id serves as
 * the hash, which is enough because hashes are only compared here, and the plain ASCII text makes
 * its length the number of bytes.
 */
const local = (id: string, content: string): LocalAttachment => {
  const localUri = `quillstead-attachment://${id}/`
  contents.set(localUri, content)
  return {
    id,
    fileName: `${id}.txt`,
    mimeType: 'text/plain',
    size: content.length,
    sha256: id,
    localUri,
    localPath: '',
    createdAt: '',
    updatedAt: '',
  }
}
const a = local('a', 'Hello')
const b = local('b', 'Bye')

/**
 * The length is text in a reference but a number in a local file, so the importer has to convert
 * it.
 */
const refTo = ({ sha256, size, mimeType }: LocalAttachment): ContentRef => ({
  content_id: `content-${sha256}`,
  media_type: mimeType,
  byte_length: String(size),
  sha256,
})
/**
 * The name is empty by default, which lets a test see when the file's own name is used instead.
 */
const attached = (id: string, fields: Partial<TurnAttachment> = {}): TurnAttachment => ({
  artifactId: ArtifactId(id),
  name: '',
  kind: 'file',
  ...fields,
})
const importAll = (attachments: TurnAttachment[], cloudFiles?: CloudFilePort, token = NEVER_CANCELLED) =>
  localAttachmentImporter({ listLocalAttachments: async () => [a, b], content: { putContent }, cloudFiles }).import(
    'conversation',
    attachments,
    'key',
    token,
  )

beforeEach(() => {
  vi.stubGlobal('fetch', async (uri: string) => {
    return new Response(contents.get(uri), { status: contents.has(uri) ? 200 : 404 })
  })
  // The reset also drops an implementation that a single test has set, such as the one that
  // cancels.
  putContent.mockReset().mockImplementation(async (request) => {
    const isHello = 'base64' in request && atob(request.base64) === 'Hello'
    return { schema_version: request.schema_version, content_ref: refTo(isHello ? a : b) }
  })
})
afterEach(() => vi.unstubAllGlobals())

test('stores the files of a message as content, each under a key of its own', async () => {
  // The order is that of the message, not that of the kept files, and the nameless `a` is shown as
  // 'a.txt'.
  expect(await importAll([attached('b', { name: 'Farewell' }), attached('a')])).toEqual([
    { content_ref: refTo(b), display_name: 'Farewell' },
    { content_ref: refTo(a), display_name: 'a.txt' },
  ])
  const schema_version = 'quillstead.product.agent.v1'
  // Each key joins the given key, the position in the message and the file's id, so `b` in first
  // place gives 'key:0:b'.
  expect(putContent.mock.calls).toEqual([
    [{ schema_version, media_type: 'text/plain', base64: btoa('Bye') }, 'key:0:b'],
    [{ schema_version, media_type: 'text/plain', base64: btoa('Hello') }, 'key:1:a'],
  ])
})

// 'unknown' matches no id, but hash, length and media type lead to `a`. In the second case the id
// leads to `b` while the reference has the hash of `a`, and the import fails rather than send
// either.
test('finds a file by its content, and stores nothing again', async () => {
  const contentRef = refTo(a)
  expect(await importAll([attached('unknown', { contentRef })])).toEqual([
    { content_ref: contentRef, display_name: 'a.txt' },
  ])
  expect(putContent).not.toHaveBeenCalled()
  await expect(importAll([attached('b', { contentRef })])).rejects.toThrow('b.txt is not the content')
})

test('nothing is made of a message while some of its files were cleared', async () => {
  const cleared = [attached('one', { name: 'one.txt' }), attached('a'), attached('two', { name: 'two.txt' })]
  // One error names both missing files, and `a` isn't stored although it is kept, because the
  // check precedes the first import.
  const error = 'Local attachment one, two is unavailable'
  await expect(importAll(cleared)).rejects.toThrow(error)
  expect(putContent).not.toHaveBeenCalled()
  const draft = cleared.map(({ artifactId: id, name }) => ({ id, name }))
  await expect(requireKept(draft, async () => [a, b])).rejects.toThrow(error)
  // 'one' isn't kept here either, but its reference means that the conversation already has it.
  await requireKept(
    [
      { id: 'a', name: '' },
      { id: 'one', name: '', contentRef: refTo(b) },
    ],
    async () => [a, b],
  )
})

test('what the conversation holds needs no copy on this computer', async () => {
  // `local` makes the file readable, yet `importAll` doesn't list it, so to the importer it is
  // cleared.
  const contentRef = refTo(local('cleared', 'Gone'))
  expect(await importAll([attached('cleared', { contentRef, name: 'letter.txt' }), attached('a')])).toEqual([
    { content_ref: contentRef, display_name: 'letter.txt' },
    { content_ref: refTo(a), display_name: 'a.txt' },
  ])
  expect(putContent).toHaveBeenCalledOnce()
})

test('brings files to the cloud where the agent needs them there, once', async () => {
  const uploadFile = vi.fn(async (_: File) => ({ file_id: 'uploaded' }))
  const bindContent = vi.fn<CloudFilePort['bindContent']>()
  // Only 'a.txt' is needed in the cloud, so `b` is stored but neither uploaded nor bound.
  const cloudFiles: CloudFilePort = { isNeeded: (name) => name === 'a.txt', uploadFile, bindContent }
  await importAll([attached('b'), attached('a'), attached('cloud-file', { contentRef: refTo(a) })], cloudFiles)
  expect(uploadFile).toHaveBeenCalledOnce()
  const [file] = uploadFile.mock.lastCall!
  expect([file.name, file.type, await file.text()]).toEqual(['a.txt', 'text/plain', 'Hello'])
  const request = { conversation_id: 'conversation', content_ref: refTo(a) }
  // The third attachment is found as `a` by its content. Its id differs from the local one, so it
  // is taken as the id of a file in the cloud and bound without an upload.
  expect(bindContent.mock.calls).toEqual([
    [{ ...request, file_id: 'uploaded' }, 'key:1:a:bind'],
    [{ ...request, file_id: 'cloud-file' }, 'key:2:a:bind'],
  ])
})

test('stops when told, before the next file', async () => {
  const token = new CancellationToken()
  // Cancels while the first file is being stored. That call still finishes, and the check before
  // the second file stops the import.
  putContent.mockImplementation(async (request) => {
    token.cancel()
    return { schema_version: request.schema_version, content_ref: refTo(a) }
  })
  await expect(importAll([attached('a'), attached('b')], undefined, token)).rejects.toThrow('import was cancelled')
  expect(putContent).toHaveBeenCalledOnce()
})

test('reads only what is as it was stored, and not too large', async () => {
  const read = (fields: Partial<LocalAttachment>) => readLocalAttachmentBlob({ ...a, ...fields })
  expect(await (await read({})).text()).toBe('Hello')
  // The text has 5 bytes, so a recorded size of 4 counts as a change.
  await expect(read({ size: 4 })).rejects.toThrow('Local attachment a.txt changed after it was stored')
  await expect(read({ localUri: 'quillstead-attachment://gone/' })).rejects.toThrow('a.txt could not be read')
  const fetched = vi.fn<typeof fetch>()
  vi.stubGlobal('fetch', fetched)
  // One byte above the limit of 16,777,216. The recorded size alone decides, before anything is
  // fetched.
  await expect(read({ size: 2 ** 24 + 1 })).rejects.toThrow('a.txt exceeds the Runtime content limit')
  expect(fetched).not.toHaveBeenCalled()
})
