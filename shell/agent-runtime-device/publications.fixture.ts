/*
 * Builds notes and decks for publication tests, with their contents on a shelf, and sets up a
 * publication owner that reads from it. The two builders make a consistent manifest, let the
 * caller change it, and only then store it as the artifact's root. In createTestPublications, the
 * artifact, context and clock sit in one mutable device object that the owner's callbacks look
 * into at each call, so a test changes the owner's surroundings by assigning to it.
 */
import { createHash } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import { NOTE_BLOCK_MEDIA_TYPE } from '@quillstead/artifact-contract/note-document'
import { ContentShelf, type LooseDocument } from '@quillstead/artifact-contract/presentations.fixture'
import type { ProductArtifact } from '@quillstead/types/artifacts'
import type { ContentRef } from '@quillstead/types/product-record'
import { onTestFinished, vi } from 'vitest'
import { createArtifactPublicationOwner } from './artifact-publication-owner.ts'
import { ARTIFACT_ID, CONVERSATION_ID, testArtifact, testFolder, WORKSPACE_ID } from './artifacts.fixture.ts'
import { PRODUCT_CONTEXT } from './product-port/port.fixture.ts'

/** An artifact whose root is that document. */
export async function publishable(
  shelf: ContentShelf,
  kind: 'note' | 'presentation',
  root: string | object,
  dependency_refs: ContentRef[] = [],
  mediaType = 'application/json',
): Promise<ProductArtifact> {
  const { artifact } = testArtifact('', { kind })
  const content_ref = await shelf.put(root, mediaType)
  // The content hash has to follow the new root, because publicationSource compares the two.
  const version = { ...artifact.current_version_view, content_ref, dependency_refs, content_hash: content_ref.sha256 }
  return { ...artifact, current_version_view: version }
}

/** A note in two blocks. `change` makes something else of its manifest. */
export async function noteInBlocks(shelf: ContentShelf, change: (note: LooseDocument) => void = () => {}) {
  // Picked so that the ways of counting differ: the first text has 7 characters, 8 UTF-16 units
  // and 10 bytes, the second 4 characters and 5 bytes.
  const texts = ['# Tee 🍵', 'Grün']
  const contents = await Promise.all(texts.map((text) => shelf.put(text, NOTE_BLOCK_MEDIA_TYPE)))
  const digest = createHash('sha256').update('quillstead.note-document.v3\0')
  const blocks = contents.map((content_ref, ordinal) => {
    const block_id = `66666666-6666-4666-8666-00000000000${ordinal}`
    const position = Buffer.from([0, 0, 0, 0, 0, 0, 0, ordinal])
    // Feeds the digest while mapping, so it depends on the blocks being visited in order. The
    // empty text between the last two separators stands for the null section below.
    digest.update(position).update(`${block_id}\0paragraph\0\0${content_ref.sha256}`)
    return {
      ordinal,
      block_id,
      kind: 'paragraph',
      section_key: null as unknown,
      content_ref,
      content_sha256: content_ref.sha256,
      character_count: [7, 4][ordinal],
      utf8_byte_count: Number(content_ref.byte_length),
    }
  })
  const note = {
    schema_version: 'quillstead.note-manifest.v3',
    title: 'Tee',
    blocks,
    character_count: 11,
    utf8_byte_count: 15,
    document_sha256: digest.digest('hex'),
  }
  // Runs after the digest is taken and before the note is stored. A changed block or count
  // therefore disagrees with the rest of the manifest, while the root's own reference still fits
  // its bytes.
  change(note)
  return publishable(shelf, 'note', note, contents)
}

/** A deck of two pages with its private working material. */
export async function deckWithPages(shelf: ContentShelf, change: (deck: LooseDocument) => void = () => {}) {
  const presentation = await shelf.put('private deck', PPTX_MEDIA_TYPE)
  const slidespec = await shelf.put('private slides', 'application/vnd.quillstead.slidespec+json')
  const quality = await shelf.put('private report', 'application/vnd.quillstead.presentation-quality+json')
  const previews = [await shelf.put('page one', 'image/png'), await shelf.put('page two', 'image/png')]
  const deck = {
    title: 'Plans',
    schema_version: 'slidespec/1',
    native_editable: true,
    page_count: 2,
    qa_status: 'passed',
    issue_count: 0,
    previews,
    presentation,
    slidespec,
    quality,
  }
  // Five dependencies, of which only the two pictures are meant to be shown. The list holds the
  // same reference objects as the deck: a change that replaces a member leaves the dependency as
  // it was, but one that writes into a reference alters both.
  const dependencies = [presentation, slidespec, quality, ...previews]
  change(deck)
  return publishable(shelf, 'presentation', deck, dependencies)
}

/** The owner over contents in memory, and a page that asks it. */
export function createTestPublications(shelf: ContentShelf, artifact: ProductArtifact) {
  const device = {
    artifact,
    context: PRODUCT_CONTEXT,
    now: 0,
    /** Runs before each content is read. */
    onRead: (_reference: ContentRef): unknown => undefined,
  }
  const temporaryRoot = testFolder()
  const owner = createArtifactPublicationOwner({
    productPort: () => ({
      getArtifact: async () => {
        const { artifact: current } = device
        return {
          schema_version: 'quillstead.product.agent.v1',
          artifact: current,
          versions: [current.current_version_view],
        }
      },
      async readContent(reference) {
        // Awaited before the shelf is asked, so a test can hold a read back, make it fail, or swap
        // the device's artifact halfway through.
        await device.onRead(reference as ContentRef)
        return shelf.read(reference as ContentRef)
      },
    }),
    productContext: () => device.context,
    logger: { warn: vi.fn() },
    // Time stands still at 0 until a test moves it.
    now: () => device.now,
    temporaryRoot,
  })
  onTestFinished(() => owner.close())
  const page = { senderWebContentsId: 7 }
  // Keeps the version id of the artifact given at the start. After a test puts another version
  // into device.artifact, the request still asks for the old one.
  const request = {
    ...page,
    conversationId: CONVERSATION_ID,
    artifactId: ARTIFACT_ID,
    expectedVersionId: artifact.current_version_view.artifact_version_id,
  }
  return {
    owner,
    device,
    page,
    request,
    temporaryRoot,
    prepare: () => owner.prepare(request),
    /** What lies on the disk. */
    left: () => readdirSync(temporaryRoot),
    signInOther() {
      // Only the principal changes; tenant and device stay. The context is replaced by a new
      // object, so the shared constant and any context handed out earlier remain as they were.
      const actor = { ...PRODUCT_CONTEXT.actor, principalId: WORKSPACE_ID }
      device.context = { ...PRODUCT_CONTEXT, actor }
    },
  }
}
