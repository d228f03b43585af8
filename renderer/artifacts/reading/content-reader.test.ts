/*
 * Runs the content reader against a shelf that keeps contents in memory and finds them by their
 * reference. A test puts contents on the shelf, makes an artifact whose root reference points at
 * one of them, and compares what read or download makes of it. Covered are plain files, old
 * encodings, notes made of blocks, and the documents that name pictures or films, along with the
 * failures that broken ones must give.
 */
import { PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import { NOTE_BLOCK_MEDIA_TYPE } from '@quillstead/artifact-contract/note-document'
import { ContentShelf } from '@quillstead/artifact-contract/presentations.fixture'
import { expect, test } from 'vitest'
import type { ArtifactSemanticKind } from '../model/preview-artifact.ts'
import { shownArtifact } from './artifacts.fixture.ts'
import { createRuntimeArtifactContentReader } from './content-reader.ts'
import { mediaTypeFromUrl } from './media-document.ts'

/**
 * The content lands on the shelf first, since the artifact needs the reference that put returns.
 * Objects are given for JSON documents.
 */
async function artifactOf(
  shelf: ContentShelf,
  semanticKind: ArtifactSemanticKind,
  content: string | object,
  type: string,
) {
  return shownArtifact({ semanticKind, runtimeContentRef: await shelf.put(content, type) })
}

/**
 * The artifact is ignored: the shelf needs just the reference.
 */
const readerOf = (shelf: ContentShelf) => createRuntimeArtifactContentReader((_, reference) => shelf.read(reference))

test('keeps a text as it was, and shows pictures by an address', async () => {
  const shelf = new ContentShelf()
  const { read } = readerOf(shelf)
  const table = await read(await artifactOf(shelf, 'other', '\ufeffa,b\r\n', 'text/csv; charset=utf-8'))
  // Size counts bytes: three for the byte order mark, three for "a,b" and two for the line end
  // make 8. The charset is gone from the type.
  expect(table).toMatchObject({ textContent: '\ufeffa,b\r\n', mimeType: 'text/csv', editable: true, size: 8 })

  const drawing = await read(await artifactOf(shelf, 'image', '<svg/>', 'image/svg+xml'))
  // An SVG is text, but as an image artifact it can't be edited.
  expect(drawing).toMatchObject({ previewUrl: 'data:image/svg+xml;charset=utf-8,%3Csvg%2F%3E', editable: false })
  const photo = await read(await artifactOf(shelf, 'image', 'x', 'image/png'))
  expect(photo).toMatchObject({ base64Content: 'eA==', previewUrl: 'data:image/png;base64,eA==' })
  // Longer than one slice of 32,768 bytes, so the base64 is put together from two.
  const program = await read(await artifactOf(shelf, 'other', 'x'.repeat(40_000), 'application/octet-stream'))
  expect(atob(program.base64Content ?? '')).toHaveLength(40_000)
  // The type is neither image, video nor audio, so there is nothing to show by address.
  expect(program.previewUrl).toBeUndefined()

  const deck = await artifactOf(shelf, 'presentation', 'x', PPTX_MEDIA_TYPE)
  // Its texts show, or why they can't.
  expect(await read(deck)).toMatchObject({ base64Content: btoa('x'), isBinary: true })
})

// Neither row is valid UTF-8. In the first, 0xc4 asks for a continuation byte and 0xe3 is none; in
// the second, 0xe9 is followed by a line feed.
test.each([
  ['GBK', [0xc4, 0xe3, 0xba, 0xc3, 0x0a], '你好\n'],
  ['Latin 1', [0x63, 0x61, 0x66, 0xe9, 0x0a], 'café\n'],
])('shows texts in %s, with the digest that tells that they are no UTF-8', async (_name, bytes, textContent) => {
  const runtimeContentRef = { content_id: '', media_type: 'text/plain', byte_length: '5', sha256: 'digest' }
  const { read } = createRuntimeArtifactContentReader(async () => Uint8Array.from(bytes))
  expect(await read(shownArtifact({ runtimeContentRef }))).toMatchObject({ textContent, contentSha256: 'digest' })
})

test('puts a note together from its blocks, and refuses blocks that are not its own', async () => {
  const shelf = new ContentShelf()
  const { read, download } = readerOf(shelf)
  // The empty third block is there on purpose: it still adds a blank line, so the text ends with
  // two line feeds after "ü".
  const blocks = await Promise.all(['# One', 'Zwei ü', ''].map((text) => shelf.put(text, NOTE_BLOCK_MEDIA_TYPE)))
  const root = {
    schema_version: 'quillstead.note-manifest.v3',
    title: 'Diary',
    blocks: blocks.map((content_ref, ordinal) => ({ ordinal, content_ref })),
  }
  // The artifact lists the same references as the document, in the same order. Both are needed for
  // the note to be read.
  const note = { ...(await artifactOf(shelf, 'note', root, 'application/json')), runtimeDependencyRefs: blocks }
  const shown = { fileName: 'Diary', textContent: '# One\n\nZwei ü\n\n', mimeType: 'text/markdown', editable: false }
  expect(await read(note)).toMatchObject(shown)
  // Blocks are overwritten after use; the next read finds them whole.
  expect(new TextDecoder().decode((await download(note)).bytes)).toBe(shown.textContent)

  // The same blocks in another order are refused as well.
  await expect(read({ ...note, runtimeDependencyRefs: blocks.toReversed() })).rejects.toThrow('does not fit its blocks')
  const plain = { schema_version: 'quillstead.note-document.v3', title: 'Diary', content: 'Text' }
  const inline = await artifactOf(shelf, 'note', plain, 'application/json')
  expect(await read(inline)).toMatchObject({ textContent: 'Text' })
  // This document carries its text itself, so references beside it contradict it.
  await expect(read({ ...inline, runtimeDependencyRefs: blocks })).rejects.toThrow('does not fit its blocks')
  // Valid JSON, but without a schema version or content it is no note.
  const broken = await artifactOf(shelf, 'note', { title: 'Diary' }, 'application/json')
  await expect(read(broken)).rejects.toMatchObject({ code: 'artifact.noteMalformed' })
})

test('follows the documents of pictures and films to what they name', async () => {
  const shelf = new ContentShelf()
  const { read, download } = readerOf(shelf)
  const content_ref = await shelf.put('picture', 'image/webp')
  const stored = await artifactOf(
    shelf,
    'image',
    { assets: [{ url: 'file:///etc/passwd' }, { content_ref }] },
    'application/json',
  )
  // The first asset has just a file address, which is passed over; the second is read from the
  // shelf.
  expect(await read(stored)).toMatchObject({ base64Content: btoa('picture'), mimeType: 'image/webp' })
  // The title is that of the artifact, for the document names none.
  expect(await download(stored)).toMatchObject({ mimeType: 'image/webp', title: 'Plans' })

  const url = 'https://pictures.example/a.JPG?size=1'
  const remote = await artifactOf(shelf, 'image', { assets: [{ content_ref, url }] }, 'application/json')
  // With both a reference and a web address, the address wins. Its type comes from the ending,
  // whatever its case and the query after it, and the size is 0 as nothing was fetched.
  expect(await read(remote)).toMatchObject({ previewUrl: url, mimeType: 'image/jpeg', size: 0 })
  expect(mediaTypeFromUrl('https://pictures.example/film', 'video')).toBe('video/*')

  // "picture" has seven bytes, but the document claims eight.
  const short = await artifactOf(
    shelf,
    'video',
    { assets: [{ content_ref: { ...content_ref, byte_length: '8' } }] },
    'application/json',
  )
  await expect(read(short)).rejects.toMatchObject({ code: 'artifact.mediaLength' })
  // A bare list is JSON, but has no assets.
  const empty = await artifactOf(shelf, 'video', [], 'application/json')
  await expect(read(empty)).rejects.toMatchObject({ code: 'artifact.videoMissing' })
})
