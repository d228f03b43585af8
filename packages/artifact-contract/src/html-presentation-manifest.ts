/*
 * Reads the manifest of a presentation made from web pages, in three versions with different
 * demands on review and PDF. Each content reference goes through one register, which checks type
 * and size and notices when an id is used for two different contents. The order of the reading
 * steps is also the order of the dependencies in the result. The PPTX has to be read before the
 * previews, which must carry its digest, and the pages before the invocations of a review, whose
 * number they limit.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { sameContentRef } from './content-ref.ts'
import {
  readContentRef,
  readCount,
  readSha256,
  readTrimmed,
  readUnsigned,
  refuseManifest,
  requireMediaType,
} from './editable-manifest-fields.ts'
import type { EditablePresentationManifest, HtmlPresentationDelivery } from './editable-manifest.ts'
import { PPTX_MEDIA_TYPE } from './media-types.ts'

/** The last one is compiled on the user's computer, and has no PDF. */
export const HTML_DELIVERY_VERSIONS = ['presentation-artifact/1', 'presentation-artifact/2', 'presentation-artifact/3']

const MIB = 1024 * 1024
const MAX_FILE_BYTES = 128 * MIB
const MAX_PART_BYTES = 16 * MIB
const MAX_DOCUMENT_BYTES = 4 * MIB
const MAX_ASSETS = 512
const MAX_PAGES = 40
const MAX_PAGE_SIDE = 8192
const MAX_TITLE_LENGTH = 512
const MAX_VERSION = 2 ** 32 - 1

const DOCUMENT_MEDIA_TYPE = 'application/vnd.quillstead.presentation-document+json'
const QUALITY_MEDIA_TYPE = 'application/vnd.quillstead.presentation-quality+json'
const ASSET_MEDIA_TYPES = ['image/png', 'image/jpeg', 'image/svg+xml', 'font/ttf', 'font/otf']

/** Reads the manifest of a presentation that was compiled from web pages. */
export function parseHtmlPresentationManifest(manifest: JsonObject): EditablePresentationManifest {
  // The place in the list becomes the version number: 'presentation-artifact/2' has index 1 and
  // gives 2. An unknown word has index -1 and gives 0.
  const version = HTML_DELIVERY_VERSIONS.indexOf(String(manifest.version)) + 1
  if (version === 0 || manifest.native_editable !== true) {
    refuseManifest('HTML presentation must be a native editable delivery')
  }
  const title = readTrimmed('title', manifest.title)
  // The limit counts characters. `length` counts UTF-16 units and is never smaller, so the text is
  // only split when it might be too long: 300 emoji of two units each have length 600, but pass as
  // 300.
  if (title.length > MAX_TITLE_LENGTH && Array.from(title).length > MAX_TITLE_LENGTH) {
    refuseManifest('title exceeds the delivery limit')
  }
  const artifactId = requireUuid('artifact_id', manifest.artifact_id)
  const artifactVersion = readUnsigned('artifact_version', manifest.artifact_version)
  // `Number` may round digits beyond the safe integers, but those are far above the limit of
  // 4294967295 anyway.
  if (Number(artifactVersion) < 1 || Number(artifactVersion) > MAX_VERSION)
    refuseManifest('artifact_version is invalid')

  const contents = new ContentRegister()
  const document = contents.add('document', manifest.document, [DOCUMENT_MEDIA_TYPE], MAX_DOCUMENT_BYTES)
  const presentation = contents.add('output_pptx', manifest.output_pptx, [PPTX_MEDIA_TYPE], MAX_FILE_BYTES)
  // A missing member and null both mean that there is no source file.
  if ((manifest.source_pptx ?? null) !== null) {
    contents.add('source_pptx', manifest.source_pptx, [PPTX_MEDIA_TYPE], MAX_FILE_BYTES)
  }
  contents.add('scene', manifest.scene, ['application/json'], MAX_PART_BYTES)
  contents.add('object_map', manifest.object_map, ['application/json'], MAX_PART_BYTES)
  for (const [index, asset] of requireList('assets', manifest.assets, 0, MAX_ASSETS).entries()) {
    // Checked ahead of the register, so that a wrong type gives one message for all assets instead
    // of one with the index.
    requireMediaType(readContentRef(`assets[${index}]`, asset), ASSET_MEDIA_TYPES, 'asset media type is invalid')
    contents.add(`assets[${index}]`, asset, ASSET_MEDIA_TYPES, MAX_FILE_BYTES)
  }

  // Quality goes before the previews, which puts the report ahead of the PDF and the page pictures
  // in the dependencies.
  const { quality, fontProfileSha256, review } = readQuality(manifest.quality, version, contents)
  const { pdf, pages } = readPreviews(manifest.previews, version, presentation, contents)
  // Only a verified delivery has a review, and its invocations can't be judged until the pages are
  // counted.
  if (review) requireInvocations(review.model_invocation_ids, pages.length)
  return {
    title,
    schemaVersion: 'presentation-document/1',
    nativeEditable: true,
    pageCount: pages.length,
    qaStatus: 'passed',
    presentation,
    document,
    quality,
    previews: pages.map(({ image }) => image),
    htmlDelivery: {
      artifactId,
      artifactVersion,
      fontProfileSha256,
      targetApplicationStatus: 'not_proven',
      proofVersion: version === 3 ? 2 : 1,
      ...(pdf && { pdf }),
      pages,
      dependencies: contents.list(),
    },
  }
}

/** Every content that the manifest names. What has the same id has to be the same content. */
class ContentRegister {
  readonly #contents = new Map<string, ContentRef>()

  add(field: string, value: unknown, mediaTypes: readonly string[], maxBytes: number): ContentRef {
    const reference = readContentRef(field, value)
    requireMediaType(reference, mediaTypes, `${field} has an invalid media type`)
    const bytes = BigInt(reference.byte_length)
    // An empty content is refused, and a length equal to the limit is allowed. `BigInt` keeps the
    // comparison exact for lengths of up to 64 bits.
    if (bytes < 1n || bytes > maxBytes) refuseManifest(`${field} has an invalid byte length`)
    const known = this.#contents.get(reference.content_id)
    // The same content may be named twice, for instance by two pages with one picture. It is then
    // listed once, at its first place, since a `Map` keeps the position of a known key.
    if (known && !sameContentRef(known, reference)) refuseManifest(`${field} conflicts with another ContentRef`)
    this.#contents.set(reference.content_id, reference)
    return reference
  }

  list(): ContentRef[] {
    return [...this.#contents.values()]
  }
}

function readQuality(value: unknown, version: number, contents: ContentRegister) {
  const record = requireObject('quality', value)
  // Version 1 must be verified, version 2 must be compiled, and version 3 may be either.
  const statuses = [['verified'], ['compiled'], ['compiled', 'verified']][version - 1] ?? []
  if (!statuses.some((status) => status === record.status)) refuseManifest('delivery quality must be verified')
  if (record.target_application_status !== 'not_proven') refuseManifest('target application status is invalid')
  if (!isVersionedProfile(record.compiler_profile)) refuseManifest('compiler profile is invalid')
  const fontProfileSha256 = readSha256('font_profile_sha256', record.font_profile_sha256)
  const quality = contents.add('compiler_report', record.compiler_report, [QUALITY_MEDIA_TYPE], MAX_PART_BYTES)
  if (record.status === 'verified') {
    return { quality, fontProfileSha256, review: readReview(record.visual_review) }
  }
  // The mere presence of the member counts, so even null is refused.
  if (Object.hasOwn(record, 'visual_review')) refuseManifest('compiled export must not claim visual review')
  return { quality, fontProfileSha256 }
}

function readReview(value: unknown): JsonObject {
  const review = requireObject('visual_review', value)
  if (review.status !== 'passed') refuseManifest('visual review must be passed')
  // The digests are read only so that malformed ones are refused; the results are not kept.
  readSha256('candidate_sha256', review.candidate_sha256)
  readSha256('model_route_sha256', review.model_route_sha256)
  if (!isVersionedProfile(review.profile)) refuseManifest('review profile is invalid')
  if (!isTimestamp(review.completed_at_ms)) refuseManifest('review timestamp is invalid')
  // The invocation ids are still unchecked here; the caller does that once it knows the pages.
  return review
}

function readPreviews(value: unknown, version: number, presentation: ContentRef, contents: ContentRegister) {
  const previews = requireObject('previews', value)
  // Ties the pictures to the file: the digest must equal that of the PPTX exactly, without
  // trimming.
  if (previews.source_pptx_sha256 !== presentation.sha256) {
    refuseManifest('previews do not belong to the delivered PPTX')
  }
  const isClientDelivery = version === 3
  if (isClientDelivery && Object.hasOwn(previews, 'pdf')) refuseManifest('client delivery must not contain a PDF')
  // Before version 3 the PDF is required, since a missing one fails as a content reference.
  const pdf = isClientDelivery
    ? undefined
    : contents.add('previews.pdf', previews.pdf, ['application/pdf'], MAX_FILE_BYTES)

  const ids = new Set<string>()
  const pages: HtmlPresentationDelivery['pages'] = requireList('pages', previews.pages, 1, MAX_PAGES).map((entry) => {
    const page = requireObject('page', entry)
    const id = readTrimmed('page.id', page.id)
    // An id has 1 to 128 characters. Capitals count, so `a` and `A` are two pages.
    if (!/^[A-Za-z0-9][A-Za-z0-9_.:-]{0,127}$/.test(id) || ids.has(id)) {
      refuseManifest('page id must be unique and canonical')
    }
    ids.add(id)
    const width = readCount('page.width', page.width)
    const height = readCount('page.height', page.height)
    // Both sides must be from 1 to 8192, so a width or height of zero is refused.
    const isDrawable = [width, height].every((side) => side >= 1 && side <= MAX_PAGE_SIDE)
    if (!isDrawable) refuseManifest('preview dimensions are invalid')
    return { id, width, height, image: contents.add('page.image', page.image, ['image/png'], MAX_PART_BYTES) }
  })
  return { pdf, pages }
}

/** Whoever looked at the pages did so at most once a page. */
function requireInvocations(value: unknown, pageCount: number): void {
  // Three pages allow one to three ids. None at all is refused too.
  const ids = requireList('model_invocation_ids', value, 1, pageCount).map((id) => requireUuid('invocation id', id))
  if (new Set(ids).size !== ids.length) refuseManifest('duplicate review invocation')
}

function requireObject(field: string, value: unknown): JsonObject {
  return isJsonObject(value) ? value : refuseManifest(`${field} must be an object`)
}

function requireList(field: string, value: unknown, minimum: number, maximum: number): readonly unknown[] {
  // Both bounds are inclusive.
  const isWithin = Array.isArray(value) && value.length >= minimum && value.length <= maximum
  return isWithin ? value : refuseManifest(`${field} has invalid coverage`)
}

function requireUuid(field: string, value: unknown): string {
  return isCanonicalUuid(value) ? value : refuseManifest(`${field} must be a canonical UUID`)
}

function isVersionedProfile(value: unknown): boolean {
  // A name and a positive number, such as 'compiler@1'. 'compiler@0' and 'compiler@01' are
  // refused.
  return typeof value === 'string' && /^[a-z][a-z0-9_.-]*@[1-9]\d*$/.test(value)
}

function isTimestamp(value: unknown): boolean {
  if (typeof value !== 'string' || !/^(0|-?[1-9]\d{0,18})$/.test(value)) return false
  // Nineteen digits can exceed a signed number of 64 bits. `asIntN` wraps such a value:
  // 9223372036854775808 turns negative, no longer equals itself, and is refused.
  return BigInt.asIntN(64, BigInt(value)) === BigInt(value)
}
