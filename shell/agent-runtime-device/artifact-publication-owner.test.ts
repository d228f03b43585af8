/*
 * Tests how bundles are prepared, read in parts and released, along with the record helpers
 * beneath. Each owner comes from createTestPublications, together with a device whose clock,
 * artifact and reads the test can steer. Through left the tests see what remains in the temporary
 * folder, so a refusal or release that forgets its files fails. Broken records are made by
 * changing a valid manifest in one place and expecting one code.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, utimesSync } from 'node:fs'
import path from 'node:path'
import {
  ContentShelf,
  type LooseDocument,
  nativePresentation,
} from '@quillstead/artifact-contract/presentations.fixture'
import type { ProductArtifact } from '@quillstead/types/artifacts'
import { expect, test, vi } from 'vitest'
import { createTestPublications, deckWithPages, noteInBlocks, publishable } from './publications.fixture.ts'
import { canonicalJson, publicationSource, reference } from './publication-records.ts'
import { PRODUCT_CONTEXT } from './product-port/port.fixture.ts'
import { testArtifact } from './artifacts.fixture.ts'

/**
 * An object for toMatchObject. The two below are plain strings, since the tables compare codes and
 * toThrow looks for the text in the message.
 */
const UNAVAILABLE = { code: 'ARTIFACT_PUBLICATION_HANDLE_UNAVAILABLE' }
const INVALID = 'ARTIFACT_PUBLICATION_INVALID_SOURCE'
const MISMATCH = 'ARTIFACT_PUBLICATION_DEPENDENCY_MISMATCH'

test('a bundle holds the header and what it names, and is read in parts', async () => {
  const shelf = new ContentShelf()
  const { owner, page, prepare, left } = createTestPublications(shelf, await noteInBlocks(shelf))
  const { handle, source, bundleSizeBytes, bundleSha256, idempotencyKey } = await prepare()

  const parts: Uint8Array[] = []
  for (let offset = 0; offset < bundleSizeBytes; offset += 100) {
    // The last part is shorter, because a range past the end is refused: 250 bytes would be read
    // as 100, 100 and 50.
    const length = Math.min(100, bundleSizeBytes - offset)
    const { bytes, sha256 } = await owner.readPart({ ...page, handle, offset, length })
    expect(sha256).toBe(createHash('sha256').update(bytes).digest('hex'))
    parts.push(bytes)
  }
  const bundle = Buffer.concat(parts)
  expect(createHash('sha256').update(bundle).digest('hex')).toBe(bundleSha256)
  expect(bundle.subarray(0, 6).toString()).toBe('QSAP1\n')
  // Six bytes of mark and four bytes of big-endian length come first, so the header starts at byte
  // 10 and the contents right after it.
  const end = 10 + bundle.readUInt32BE(6)
  const header = JSON.parse(bundle.subarray(10, end).toString()) as LooseDocument
  // Compares the order as well: the header's members are written alphabetically.
  expect(Object.keys(header)).toEqual(['artifact', 'contents', 'schema_version', 'source'])
  expect(header.source).toEqual(source)
  const lengths = (header.contents as { byte_length: string }[]).map(({ byte_length }) => Number(byte_length))
  expect(lengths).toHaveLength(3)
  // The first content is the manifest. Skipping its length leaves the texts of both blocks, back
  // to back and in their order.
  expect(bundle.subarray(end + lengths[0]!).toString()).toBe('# Tee 🍵Grün')
  expect(idempotencyKey).toBe(
    `device-artifact-publication:${source.device_id}:${source.artifact_id}:${source.artifact_version_id}:${bundleSha256}`,
  )

  // Past the end, empty, negative, broken, and one byte over 8 MiB. None of these ends the handle,
  // which is released only afterwards.
  for (const [offset, length] of [
    [0, bundleSizeBytes + 1],
    [0, 0],
    [-1, 1],
    [0.5, 1],
    [0, 8_388_609],
  ]) {
    await expect(owner.readPart({ ...page, handle, offset, length })).rejects.toMatchObject({ code: INVALID })
  }
  await owner.release({ ...page, handle })
  // A second release finds nothing and succeeds, so a page may repeat it.
  await owner.release({ ...page, handle })
  expect(left()).toEqual([])
})

test('of a presentation only the pictures of its pages go out', async () => {
  const shelf = new ContentShelf()
  const read = vi.fn()
  const { owner, device, page, prepare } = createTestPublications(shelf, await deckWithPages(shelf))
  device.onRead = ({ media_type }) => read(media_type)
  const { handle, bundleSizeBytes } = await prepare()
  const { bytes } = await owner.readPart({ ...page, handle, offset: 0, length: bundleSizeBytes })
  const text = Buffer.from(bytes).toString()
  // The bytes of the two pictures close the bundle, in the order of the pages.
  expect(text.endsWith('page onepage two')).toBe(true)
  expect(text).not.toContain('private')
  // The rest is not just left out but never fetched. The manifest comes first, because it names
  // the pictures.
  expect(read.mock.calls).toEqual([['application/json'], ['image/png'], ['image/png']])
})

/**
 * Each entry spoils one rule of a valid manifest. In the last, the first block claims 8 characters
 * instead of 7 and the note 12 instead of 11, so the sum still agrees and only the text itself
 * gives it away.
 */
const brokenNotes: [string, (note: LooseDocument) => void][] = [
  [INVALID, (note) => note.blocks.reverse()],
  [INVALID, (note) => (note.blocks[1].block_id = note.blocks[0].block_id)],
  [INVALID, (note) => (note.blocks[0].section_key = ' ')],
  [INVALID, (note) => (note.blocks[0].character_count = 0)],
  [INVALID, (note) => (note.document_sha256 = 'a'.repeat(64))],
  [INVALID, (note) => (note.schema_version = 'quillstead.note-manifest.v9')],
  [INVALID, (note) => note.blocks.pop()],
  [MISMATCH, (note) => (note.blocks[0].content_ref = { ...note.blocks[0].content_ref, byte_length: '1' })],
  // Seen only when the block itself is read.
  [INVALID, (note) => Object.assign(note.blocks[0], { character_count: 8 }) && (note.character_count = 12)],
]
/**
 * Pictures have to match the pages in number and may not repeat. The third case changes a
 * reference that isn't published, which is held against the dependencies of the version all the
 * same.
 */
const brokenDecks: [string, (deck: LooseDocument) => void][] = [
  [INVALID, (deck) => deck.previews.pop()],
  [INVALID, (deck) => (deck.previews = [])],
  [
    MISMATCH,
    (deck) => (deck.quality = { ...deck.quality, media_type: 'application/vnd.tavel.presentation-quality+json' }),
  ],
  ['ARTIFACT_PUBLICATION_DUPLICATE_CONTENT', (deck) => (deck.previews[1] = deck.previews[0])],
]

test('what does not fit its version is refused, and leaves nothing on the disk', async () => {
  const shelf = new ContentShelf()
  const native = await nativePresentation(shelf)
  const cases: [string, ProductArtifact][] = [
    [INVALID, await publishable(shelf, 'presentation', native.manifest, native.version.dependency_refs)],
    [INVALID, await publishable(shelf, 'note', 'text', native.version.dependency_refs, 'text/plain')],
    [INVALID, await publishable(shelf, 'note', [])],
    ['ARTIFACT_PUBLICATION_CONTENT_TOO_LARGE', await publishable(shelf, 'note', { content: 'x'.repeat(2 ** 21) })],
  ]
  for (const [code, change] of brokenNotes) cases.push([code, await noteInBlocks(shelf, change)])
  for (const [code, change] of brokenDecks) cases.push([code, await deckWithPages(shelf, change)])
  for (const [index, [code, artifact]] of cases.entries()) {
    const { prepare, left } = createTestPublications(shelf, artifact)
    // If a broken record gets through, the descriptor stands here in place of a code, and the
    // comparison below fails.
    const outcome = await prepare().catch((error: { code: string }) => error.code)
    // The index is compared along with the rest so that a failure shows which case it was.
    expect([index, outcome, left()]).toEqual([index, code, []])
  }
})

test('only notes and presentations with a title have a source', () => {
  const sourceOf = (change: Partial<ProductArtifact>) => {
    return publicationSource(PRODUCT_CONTEXT, testArtifact('text', { kind: 'note', ...change }).artifact)
  }
  // 2000 of these characters are 4000 UTF-16 units, so the limit counts characters and not the
  // length of the string.
  expect(sourceOf({ title: '🍵'.repeat(2000) })).toMatchObject({ artifact_kind: 'note' })
  for (const change of [
    { title: '🍵'.repeat(2001) },
    { title: ' ' },
    { kind: 'image' },
    { lifecycle: 'failed' },
  ] as const) {
    expect(() => sourceOf(change)).toThrow(INVALID)
  }
  // Sorted keys and dropped undefined members give equal records equal text, which the owner
  // relies on when it compares them.
  expect(canonicalJson({ b: 1, a: [true, null], c: undefined })).toBe('{"a":[true,null],"b":1}')
  const content = { content_id: testArtifact('').artifact.artifact_id, media_type: 'a/b', sha256: 'a'.repeat(64) }
  expect(reference({ ...content, byte_length: 12 }).byte_length).toBe('12')
  // A leading zero, a negative number, a fraction, and the first number that no longer fits into
  // 64 bits.
  for (const byte_length of ['012', -1, 1.5, String(2n ** 64n)]) {
    expect(() => reference({ ...content, byte_length })).toThrow(INVALID)
  }
})

test('a handle belongs to its page and account, and ends after half an hour', async () => {
  const shelf = new ContentShelf()
  const { owner, device, page, request, prepare, left, signInOther } = createTestPublications(
    shelf,
    await noteInBlocks(shelf),
  )
  // Handles are random, so equal answers prove that the second call joined the first.
  const [first, same] = await Promise.all([prepare(), prepare()])
  expect(same).toEqual(first)
  const part = { ...page, handle: first.handle, offset: 0, length: 1 }
  const stranger = { senderWebContentsId: 8 }
  await expect(owner.readPart({ ...part, ...stranger })).rejects.toMatchObject(UNAVAILABLE)
  await expect(owner.release({ ...stranger, handle: first.handle })).rejects.toMatchObject(UNAVAILABLE)
  await owner.readPart(part)
  // A member that isn't known is refused, whatever it says.
  await expect(owner.prepare({ ...request, path: '/etc' })).rejects.toMatchObject({ code: INVALID })

  // Nine at once, however they come.
  const prepared = await Promise.allSettled([
    prepare(),
    ...Array.from({ length: 7 }, (_, index) => owner.prepare({ ...request, senderWebContentsId: 20 + index })),
  ])
  // One handle is held already and eight calls follow. With a limit of eight, exactly one of them
  // finds no place.
  expect(prepared.filter(({ status }) => status === 'rejected')).toMatchObject([
    { reason: { code: 'ARTIFACT_PUBLICATION_BUSY' } },
  ])
  expect(left()).toHaveLength(8)

  // Exactly the lifetime: a handle is over at that moment, not just after it.
  device.now += 30 * 60 * 1000
  await expect(owner.readPart(part)).rejects.toMatchObject(UNAVAILABLE)
  // Moving the test's clock doesn't fire the real timers, so only the handle that was asked for is
  // gone. The next preparation clears the other seven.
  expect(left()).toHaveLength(7)
  const { handle } = await prepare()
  expect(left()).toHaveLength(1)
  signInOther()
  await expect(owner.readPart({ ...part, handle })).rejects.toMatchObject(UNAVAILABLE)
  // The account has changed, yet the page can still be cleaned up, as this looks only at the page.
  await owner.releaseSender(page.senderWebContentsId)
  expect(left()).toEqual([])
})

test('whatever changes while a bundle is written ends it', async () => {
  type Test = ReturnType<typeof createTestPublications>
  // The changes run inside a read. close waits for running preparations, so waiting for it in
  // there could block both; that is why its promise is dropped.
  const changes: [string, (test: Test) => unknown][] = [
    ['ARTIFACT_PUBLICATION_ACCOUNT_CHANGED', ({ signInOther }) => signInOther()],
    ['ARTIFACT_PUBLICATION_ACCOUNT_CHANGED', ({ owner, page }) => owner.releaseSender(page.senderWebContentsId)],
    ['ARTIFACT_PUBLICATION_ACCOUNT_CHANGED', ({ owner }) => owner.releaseAll()],
    ['ARTIFACT_PUBLICATION_ACCOUNT_CHANGED', ({ owner }) => void owner.close()],
    [
      'ARTIFACT_PUBLICATION_VERSION_CHANGED',
      ({ device }) => {
        const { artifact } = device
        // Any other well-formed id will do as the new version.
        const artifact_version_id = artifact.artifact_id
        device.artifact = {
          ...artifact,
          current_version_view: { ...artifact.current_version_view, artifact_version_id },
        }
      },
    ],
  ]
  for (const [code, change] of changes) {
    const shelf = new ContentShelf()
    const publications = createTestPublications(shelf, await noteInBlocks(shelf))
    const { device, prepare, left } = publications
    // Texts are read after the manifest, so the change falls into the middle of the work.
    device.onRead = ({ media_type }) => media_type.startsWith('text/') && change(publications)
    await expect(prepare()).rejects.toMatchObject({ code })
    expect(left()).toEqual([])
  }
})

test('what a killed process has left goes with the first preparation', async () => {
  const shelf = new ContentShelf()
  const { device, prepare, left, temporaryRoot } = createTestPublications(shelf, await noteInBlocks(shelf))
  // The ages below are real file times, so the clock has to show the real time too.
  device.now = Date.now()
  const hours = (count: number) => new Date(device.now - count * 60 * 60 * 1000)
  for (const [name, age] of [
    ['quillstead-artifact-publication-old', 3],
    ['quillstead-artifact-publication-new', 1],
    ['other', 9],
  ] as const) {
    mkdirSync(path.join(temporaryRoot, name))
    utimesSync(path.join(temporaryRoot, name), hours(age), hours(age))
  }
  await prepare()
  // The folder of one hour, the one with a foreign name however old, and the new bundle.
  expect(left()).toHaveLength(3)
  expect(left()).not.toContain('quillstead-artifact-publication-old')
})
