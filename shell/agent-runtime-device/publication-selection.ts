/*
 * Reads the root document of an artifact, holds it against the references that the version depends
 * on, and picks the contents for the public copy. A Selection keeps the dependencies, the chosen
 * contents in their order and the ids already taken; pages and note blocks are both chosen through
 * its add method, which refuses anything that isn't a dependency. The character count of a note
 * block travels with its content, so that verifySelectedContent can check it once the bytes are
 * there.
 */
import { createHash } from 'node:crypto'
import { parseRuntimeEditablePresentationManifest } from '@quillstead/artifact-contract/editable-presentation-manifest'
import { MAX_NOTE_BLOCKS, MAX_NOTE_BYTES, NOTE_BLOCK_MEDIA_TYPE } from '@quillstead/artifact-contract/note-document'
import type { ProductArtifact } from '@quillstead/types/artifacts'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import { isCount } from '@quillstead/types/untested-values'
import {
  assertFits,
  assertPublication,
  MIB,
  refKey,
  reference,
  refusePublication,
  uuid,
} from './publication-records.ts'

/** A content that goes along with the root. */
export interface SelectedContent {
  reference: ContentRef
  /** In bytes. */
  maximum: number
  /** The block of a note that the content is the text of. */
  metadata?: { character_count: number }
}

/**
 * Chooses what the public copy of a version shows, and nothing of the working material behind it: of a presentation the
 * pictures of its pages, of a note its text. What the version doesn't depend on can't be chosen.
 */
export function selectPublicationContents(artifact: ProductArtifact, rootBytes: Uint8Array): SelectedContent[] {
  const selection = new Selection(artifact)
  const { media_type } = artifact.current_version_view.content_ref
  if (artifact.kind === 'presentation') selectPages(artifact, rootBytes, selection)
  else if (media_type.toLowerCase().includes('json')) selectBlocks(parseDocument(rootBytes), selection)
  else {
    // The text itself isn't needed: decoding throws when the bytes are not UTF-8. A plain note is
    // complete in its root, hence no dependencies.
    decode(rootBytes)
    assertPublication(selection.dependencies.length === 0)
  }
  return selection.contents
}

export function verifySelectedContent({ metadata }: SelectedContent, bytes: Uint8Array): void {
  // Pictures are added without metadata, so there is nothing to count in them.
  if (!metadata) return
  try {
    decode(bytes)
  } catch {
    refusePublication()
  }
  // Each character begins with one byte that none goes on with.
  let characters = 0
  // Holds only for well-formed UTF-8, which is why decoding comes first. 'Grün' is 47 72 c3 bc 6e:
  // bc is a continuation byte, so five bytes give four characters.
  for (const byte of bytes) if ((byte & 0xc0) !== 0x80) characters += 1
  assertPublication(characters === metadata.character_count)
}

const MAX_PICTURE_BYTES = 32 * MIB
const MAX_PICTURES_BYTES = 512n * BigInt(MIB)
const MAX_NOTE_CHARACTERS = 1_000_000
const MAX_SECTION_KEY_CHARACTERS = 200

class Selection {
  readonly dependencies: readonly ContentRef[]
  readonly contents: SelectedContent[] = []
  readonly #selected: Set<string>

  constructor({ current_version_view: { content_ref, dependency_refs } }: ProductArtifact) {
    this.dependencies = dependency_refs.map(reference)
    // Starts with the root's id, so that the root can't be chosen a second time as one of its own
    // contents.
    this.#selected = new Set([reference(content_ref).content_id])
  }

  add(value: unknown, maximum: number, metadata?: SelectedContent['metadata']): ContentRef {
    const content = this.requireDependency(value)
    assertPublication(!this.#selected.has(content.content_id), 'ARTIFACT_PUBLICATION_DUPLICATE_CONTENT')
    assertFits(content, maximum)
    this.#selected.add(content.content_id)
    // Without metadata the spread adds no member at all.
    this.contents.push({ reference: content, maximum, ...(metadata && { metadata }) })
    return content
  }

  requireDependency(value: unknown): ContentRef {
    const content = reference(value)
    const dependency = this.dependencies.find(({ content_id }) => content_id === content.content_id)
    // The id only finds the candidate. Media type, length and hash must agree too, so a known id
    // with another sha256 is refused.
    const isSame = dependency && refKey(dependency) === refKey(content)
    assertPublication(isSame, 'ARTIFACT_PUBLICATION_DEPENDENCY_MISMATCH')
    return content
  }
}

function selectPages(artifact: ProductArtifact, rootBytes: Uint8Array, selection: Selection): void {
  const manifest = parsePresentation(rootBytes)
  const { previews, pageCount, presentation, document, quality, htmlDelivery } = manifest
  assertPublication(previews.length === pageCount)
  // A delivery must belong to this very artifact and version, and list as many dependencies as the
  // version has.
  if (htmlDelivery) {
    const { artifact_id, version } = artifact.current_version_view
    assertPublication(htmlDelivery.artifactId === artifact_id && htmlDelivery.artifactVersion === version)
    assertPublication(htmlDelivery.dependencies.length === selection.dependencies.length)
  }
  // These are only required to be dependencies and are not added, which keeps the deck, its slides
  // and its quality report out of the copy.
  for (const own of htmlDelivery?.dependencies ?? [presentation, document, quality]) selection.requireDependency(own)
  let total = 0n
  for (const preview of previews) {
    const { media_type, byte_length } = selection.add(preview, MAX_PICTURE_BYTES)
    assertPublication(media_type === 'image/png')
    total += BigInt(byte_length)
  }
  // Each picture may have 32 MiB, but the sum is limited as well: sixteen of that size just fit, a
  // seventeenth brings 544 MiB and is refused.
  assertPublication(total <= MAX_PICTURES_BYTES)
}

function parsePresentation(rootBytes: Uint8Array) {
  try {
    // Whatever goes wrong in decoding or parsing comes out as the one general refusal.
    return parseRuntimeEditablePresentationManifest(parseDocument(rootBytes))
  } catch {
    return refusePublication()
  }
}

function selectBlocks(note: JsonObject, selection: Selection): void {
  const { dependencies } = selection
  // This shape carries its text inside the root, so no further content is selected. The limit
  // counts UTF-8 bytes, not characters.
  if (typeof note.content === 'string') {
    assertPublication(dependencies.length === 0 && Buffer.byteLength(note.content) <= MAX_NOTE_BYTES)
    return
  }
  const domain = DIGEST_DOMAINS.get(note.schema_version)
  const { blocks } = note
  // An unknown schema version has no domain and is refused here.
  assertPublication(domain && Array.isArray(blocks))
  assertPublication(blocks.length <= MAX_NOTE_BLOCKS && blocks.length === dependencies.length)

  // Rebuilds the digest that the manifest claims for the document. It covers position, id, kind,
  // section and content hash of each block, so swapping two blocks or changing a kind changes it.
  const digest = createHash('sha256').update(`${domain}\0`)
  const blockIds = new Set<string>()
  let characters = 0
  let bytes = 0
  for (const [position, value] of (blocks as unknown[]).entries()) {
    const block = readBlock(value, position)
    assertPublication(!blockIds.has(block.id))
    blockIds.add(block.id)
    const content = selection.add(block.content_ref, MAX_NOTE_BYTES, { character_count: block.characters })
    // Blocks stand in the order of what the version depends on.
    assertPublication(content.content_id === dependencies[position]?.content_id)
    assertPublication(content.media_type === NOTE_BLOCK_MEDIA_TYPE && block.sha256 === content.sha256)
    // byte_length is decimal text in the normal form, so the count is compared as text.
    assertPublication(String(block.bytes) === content.byte_length)
    characters += block.characters
    bytes += block.bytes
    digest.update(positionBytes(position)).update(`${block.id}\0${block.kind}\0${block.section}\0${content.sha256}`)
  }
  // The totals must match what the blocks add up to: blocks of 7 and 4 characters need a
  // character_count of 11.
  assertPublication(characters === note.character_count && characters <= MAX_NOTE_CHARACTERS)
  assertPublication(bytes === note.utf8_byte_count && bytes <= MAX_NOTE_BYTES)
  assertPublication(digest.digest('hex') === note.document_sha256)
}

/**
 * From a manifest's schema version to the text that its digest begins with. Equal blocks therefore
 * give different digests under different versions.
 */
const DIGEST_DOMAINS: ReadonlyMap<unknown, string> = new Map([
  ['quillstead.note-manifest.v3', 'quillstead.note-document.v3'],
  ['tavel.note-manifest.v2', 'tavel.note-document.v2'],
])

const BLOCK_KINDS = ['paragraph', 'heading', 'list', 'code', 'quote', 'table', 'divider']

function readBlock(value: unknown, position: number) {
  // Ordinals count from zero without gaps, in the order of the list.
  assertPublication(isJsonObject(value) && value.ordinal === position)
  const { kind, section_key, content_ref, content_sha256, character_count, utf8_byte_count } = value
  assertPublication(typeof kind === 'string' && BLOCK_KINDS.includes(kind))
  const id = uuid(value.block_id)
  const section = section_key ?? ''
  assertPublication(typeof section === 'string' && Array.from(section).length <= MAX_SECTION_KEY_CHARACTERS)
  // A missing section and a null one both enter the digest as an empty text. One that is given
  // must not be blank, so '' written out is refused.
  assertPublication(section_key === undefined || section_key === null || section.trim())
  assertPublication(isCount(character_count) && character_count > 0 && isCount(utf8_byte_count))
  // The content reference and its hash are handed on unchecked; selectBlocks checks them through
  // add and its comparisons.
  return { id, kind, section, content_ref, sha256: content_sha256, characters: character_count, bytes: utf8_byte_count }
}

function positionBytes(position: number): Buffer {
  const bytes = Buffer.alloc(8)
  // Always eight bytes, most significant first: position 258 ends in 01 02 after six zero bytes.
  bytes.writeBigUInt64BE(BigInt(position))
  return bytes
}

function parseDocument(bytes: Uint8Array): JsonObject {
  const document: unknown = JSON.parse(decode(bytes))
  assertPublication(isJsonObject(document))
  return document
}

function decode(bytes: Uint8Array): string {
  // Fatal mode throws on malformed bytes, where the default would put replacement characters in
  // their place. A leading byte order mark is dropped.
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
}
