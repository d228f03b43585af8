/*
 * Tests the checks on content that is about to be opened: a single content reference, the whole
 * descriptor of an opened file and the preview of a presentation. Each group starts from values
 * that pass and replaces one piece at a time, so that a refusal can be put down to that piece.
 * Limits are tried on both sides, with the largest value that passes and the first one that
 * doesn't.
 */
import type { ContentRef } from '@quillstead/types/product-record'
import { describe, expect, it, test } from 'vitest'
import {
  validateFileContentDescriptor,
  validateFileContentRef,
  validateFilePresentationPreview,
} from './file-content-descriptor.ts'
import { FileQueryProtocolError } from './file-query-rules.ts'
import { fileContent, fileEntry, reference, resourceReference, TARGET } from './files.fixture.ts'
import { DIGEST_TEXT, uuid } from './messages.fixture.ts'

const MiB = 1024 * 1024
const refuses = (validate: () => unknown) => expect(validate).toThrow(FileQueryProtocolError)

describe('content that may be opened', () => {
  it('gives its length', () => {
    // The largest length that passes is 264 MiB and 12 bytes: 264 × 1,048,576 + 12 = 276,824,076.
    expect(validateFileContentRef(fileContent(1, { byte_length: '276824076' }))).toBe(276_824_076)
    expect(validateFileContentRef(fileContent(1, { byte_length: '0' }))).toBe(0)
  })

  // The first length is one byte too long. A length must be a decimal string without leading
  // zeros, so 05 and the number 5 fail, and 400 digits fail by their count before they are turned
  // into a number.
  test.each([
    { byte_length: '276824077' },
    { byte_length: '05' },
    { byte_length: '9'.repeat(400) },
    { byte_length: 5 },
    { media_type: 'text/plain; charset=utf-8' },
    { media_type: 'text/plain/x' },
    { media_type: 'text' },
    { content_id: '00000000-0000-0000-0000-000000000000' },
    { sha256: 'ab' },
  ])('is refused with %o', (part) => {
    refuses(() => validateFileContentRef(fileContent(1, part)))
  })
})

describe('an opened file', () => {
  // The artifact id is the one that the fixture's reference names; with uuid(9) below, the same
  // origin is refused.
  const origin = { artifact_id: uuid(2), version: '3' }
  const main = { path: 'index.html', file_ref: reference, content: fileContent(1) }
  const tree = (...files: object[]) => ({ revision: DIGEST_TEXT, entrypoint: 'index.html', files })
  // Builds a file of a placed result: it refers to a resource of its own instead of the artifact
  // that was opened.
  const placed = (path: string, number: number, scope?: 'work') => ({
    path,
    file_ref: resourceReference(number, scope),
    content: fileContent(number),
  })
  const descriptor = {
    entry: fileEntry(),
    primary: fileContent(1),
    dependencies: [fileContent(2)],
    resource_ref: null,
    file_tree: null,
    presentation_preview: null,
    artifact_origin: null,
  }
  const validate = (part: object) => validateFileContentDescriptor({ ...descriptor, ...part }, TARGET, reference)

  // In the third case the entrypoint comes second, as it is found by its path and not by its
  // place. In the last one an opened artifact has resources for files, which needs the artifact
  // origin beside the tree.
  test.each([
    {},
    { artifact_origin: origin, resource_ref: resourceReference(5) },
    { file_tree: tree({ ...main, path: 'a/b.css', content: fileContent(2) }, main) },
    { file_tree: tree(placed('index.html', 1), placed('a.css', 2)), artifact_origin: origin },
  ])('may have %o', (part) => {
    expect(() => validate(part)).not.toThrow()
  })

  // Several of these pieces are well formed and fail only beside the others: a dependency with the
  // content id of the primary, a resource_ref without an origin, INDEX.html next to index.html, or
  // a main file whose media type differs from that of the primary. Placed files are refused
  // without an origin, and also when their scopes differ.
  test.each([
    { entry: fileEntry({ is_directory: true }) },
    { dependencies: [fileContent(1)] },
    { dependencies: [fileContent(2), fileContent(2)] },
    { primary: null },
    { artifact_origin: { ...origin, artifact_id: uuid(9) } },
    { artifact_origin: { ...origin, version: '0' } },
    { resource_ref: resourceReference(5) },
    { resource_ref: reference, artifact_origin: origin },
    { file_tree: tree() },
    { file_tree: { ...tree(main), revision: 'r1' } },
    { file_tree: { ...tree(main), entrypoint: 'start.html' } },
    { file_tree: tree(main, { ...main, path: 'INDEX.html' }) },
    { file_tree: tree(main, { ...main, path: '../a' }) },
    { file_tree: tree(main, { ...main, path: 'a'.repeat(2049) }) },
    { file_tree: tree({ ...main, content: fileContent(1, { media_type: 'text/html' }) }) },
    { file_tree: tree({ ...main, file_ref: { ...reference, revision: 'r2' } }) },
    { file_tree: tree(placed('index.html', 1)) },
    { file_tree: tree(placed('index.html', 1), placed('a.css', 2, 'work')), artifact_origin: origin },
    { presentation_preview: {} },
  ])('is refused with %o', (part) => {
    refuses(() => validate(part))
  })

  // When a resource itself was requested, resource_ref has to repeat it. Resource 6 is a proper
  // reference too, but not the one that was opened.
  it('that is a resource refers to itself', () => {
    const requested = resourceReference(5)
    const opened = { ...descriptor, entry: fileEntry({ file_ref: requested }), artifact_origin: origin }
    const validateWith = (resource_ref: object) =>
      validateFileContentDescriptor({ ...opened, resource_ref }, TARGET, requested)
    expect(() => validateWith(requested)).not.toThrow()
    refuses(() => validateWith(resourceReference(6)))
  })
})

describe('a preview of a presentation', () => {
  const media_type = 'application/vnd.openxmlformats-officedocument.presentationml.presentation'
  // The preview rules ask for this media type, so the fixture's content has to be given it first.
  const primary: ContentRef = { ...fileContent(1), media_type }
  // The number goes into both the page id and the content, so pages with different numbers have
  // different ids.
  const page = (number: number, bytes = 10) => ({
    id: `p${number}`,
    image: fileContent(number, { media_type: 'image/png', byte_length: String(bytes) }),
  })
  const pages = (count: number, bytes?: number) => Array.from({ length: count }, (_, index) => page(index + 1, bytes))
  const digests = { source_sha256: DIGEST_TEXT, renderer_sha256: DIGEST_TEXT, settings_sha256: DIGEST_TEXT }
  const preview = { ...digests, pages: pages(1) }

  // A null part is handed over as null, which stands for no preview. The last case reaches two
  // limits at once: 16 pages of 16 MiB make exactly 256 MiB.
  test.each([null, {}, { pages: pages(80) }, { pages: pages(16, 16 * MiB) }])('may have %o', (part) => {
    expect(() => validateFilePresentationPreview(part && { ...preview, ...part }, primary)).not.toThrow()
  })

  // The first digest has the right form but isn't that of the primary. Seventeen pages break the
  // limit by a single byte, since the first sixteen already fill the 256 MiB.
  test.each([
    { source_sha256: 'cd'.repeat(32) },
    { renderer_sha256: '' },
    { pages: [] },
    { pages: pages(81) },
    { pages: [page(1), page(1)] },
    { pages: pages(1, 0) },
    { pages: pages(1, 16 * MiB + 1) },
    { pages: [...pages(16, 16 * MiB), page(17, 1)] },
    { pages: [{ ...page(1), id: 'p'.repeat(257) }] },
    { pages: [{ id: 'p1', image: fileContent(1) }] },
  ])('is refused with %o', (part) => {
    refuses(() => validateFilePresentationPreview({ ...preview, ...part }, primary))
    // Here the preview is a good one and only the primary is wrong, so this refusal doesn't depend
    // on the row.
    refuses(() => validateFilePresentationPreview(preview, { ...primary, media_type: 'application/pdf' }))
  })
})
