/*
 * Tests the conversion of file queries, references and replies between plain records and protocol
 * messages. Request tests look at the fields a builder returns, in places after create has made a
 * message of them. References make a round trip through encoded bytes, which shows that both
 * directions agree. Reply tests encode a hand-built message and decode it, and the accepted pages,
 * reads and descriptors then go through the validator that compares them with the query. Refusals
 * are told apart by the field name they give, so many cases also fix the order in which checks
 * run.
 */
import { create, fromBinary } from '@bufbuild/protobuf'
import {
  FileQueryReferenceSchema,
  InspectFileResponseSchema,
  OpenFileQueryResponseSchema,
  QueryFilesRequestSchema,
  QueryFilesResponseSchema,
  ReadFileQueryRequestSchema,
  ReadFileQueryResponseSchema,
  ResolveFileIdentityRequestSchema,
} from '@quillstead/agent-protocol/file_query'
import type { FileReference, FileSource } from '@quillstead/types/file-reference'
import { describe, expect, it, test } from 'vitest'
import { validateFileContentDescriptor } from './file-content-descriptor.ts'
import { validateFilePage, validateFileRead } from './file-query-validation.ts'
import {
  AgentFileQueryError,
  decodeFileContentDescriptor,
  decodeFileEntry,
  decodeFilePage,
  decodeFileRead,
  fileIdentityRequest,
  fileListRequest,
  fileReadRequest,
} from './file-query-wire.ts'
import { fileReferenceFromWire, fileReferenceToWire } from './file-reference-wire.ts'
import { fileEntry, reference, resourceReference, TARGET } from './files.fixture.ts'
import { content, contentRecord, DIGEST_TEXT, encode, id, refusedField, uuid } from './messages.fixture.ts'

/** Of version 0, which references may have. */
const UNUSUAL_ID = '018f3c5e-7b1a-0c2d-03e4-0123456789ab'

describe('a request', () => {
  it('for a list has a page size', () => {
    // No limit is given, so the default page size of 100 applies.
    const request = create(QueryFilesRequestSchema, fileListRequest(TARGET, { scope: 'conversation', cursor: null }))
    expect(request).toMatchObject({ conversationId: id(1), scope: 1, limit: 100 })
    // The null cursor of a first page becomes undefined in the request, so the message has no
    // cursor at all rather than an empty one.
    expect(request).not.toHaveProperty('cursor')
    // A parent is accepted here because its own scope, work, equals the scope of the list.
    const parent = resourceReference(3, 'work')
    expect(fileListRequest(TARGET, { scope: 'work', parent, name_query: 'a' })).toMatchObject({
      parent: { source: { identity: { case: 'resource', value: id(3) } } },
      nameQuery: 'a',
    })
  })

  test.each([
    [{ limit: 0 }, 'file page size'],
    [{ limit: 101 }, 'file page size'],
    [{ limit: 2.5 }, 'file page size'],
    [{ parent: reference }, 'file parent scope'],
    [{ scope: 'work' as const, parent: resourceReference(3) }, 'file parent scope'],
    [{ scope: 'home' as 'work' }, 'file scope'],
  ])('for a list is refused with %o', (query, field) => {
    // Each row is laid over a conversation query. The row with only a parent therefore fails
    // although that parent belongs to the target: a conversation list takes no parent. The cast
    // row gets a word past the type checker to reach the lookup at run time.
    expect(refusedField(() => fileListRequest(TARGET, { scope: 'conversation', ...query }))).toBe(field)
  })

  it('for a window of a file has its bounds', () => {
    // The loose query type lets rows hold bad bounds, and create turns the fields into a whole
    // message for comparison.
    const read = (query: object) =>
      create(ReadFileQueryRequestSchema, fileReadRequest(TARGET, { file_ref: reference, ...query }))
    // The offset is a bigint in the message although the record has a number. Both values here are
    // defaults.
    expect(read({})).toMatchObject({ offset: 0n, limit: 16_384 })
    // Both upper bounds are inclusive: 2 ** 53 - 1 is the largest integer a number holds exactly,
    // and 65,536 passes where 65,537 is refused below.
    expect(read({ offset: 2 ** 53 - 1, limit: 65_536 })).toMatchObject({ offset: 2n ** 53n - 1n, limit: 65_536 })
    expect(refusedField(() => read({ limit: 65_537 }))).toBe('file read size')
    expect(refusedField(() => read({ offset: -1 }))).toBe('file offset')
  })

  it('for an identity names neither revision nor schema', () => {
    // Only scope and source are taken from the reference, since an identity stands for a file
    // whatever its revision.
    const { scope, source } = reference
    const request = create(ResolveFileIdentityRequestSchema, fileIdentityRequest(TARGET, { scope, source }))
    expect(request.identity).toMatchObject({ scope: 1, source: { identity: { case: 'artifact', value: id(2) } } })
  })

  it('needs identifiers of the usual versions', () => {
    // The same identifier may stand in a reference record that is validated, but a target that is
    // sent goes through the stricter check in fileTargetToWire.
    const target = { conversation_id: UNUSUAL_ID }
    expect(refusedField(() => fileListRequest(target, { scope: 'work' }))).toBe('conversation id')
  })
})

describe('a reference', () => {
  // The four identifiers come from different numbers, so two swapped fields would break the round
  // trip below.
  const execution = { project_id: uuid(3), run_id: uuid(4), attempt_id: uuid(5), capture_id: uuid(6) }
  test.each<[FileReference['scope'], FileSource]>([
    ['conversation', { kind: 'attachment', message_id: uuid(3), content_id: uuid(4) }],
    ['conversation', { kind: 'artifact', artifact_id: uuid(3) }],
    ['work', { kind: 'resource', node_id: uuid(3) }],
    ['project', { kind: 'native', path: 'a/b' }],
    ['project', { kind: 'native_document', grant_id: uuid(3), document_id: uuid(4) }],
    ['project', { kind: 'hosted', project_id: uuid(3), path: 'a' }],
    ['conversation', { kind: 'hosted_creation', ...execution, path: 'a' }],
    ['conversation', { kind: 'native_creation', invocation_id: uuid(3), path: 'a' }],
  ])('of scope %s with the source %o arrives as it was sent', (scope, source) => {
    // The target, schema and revision stay those of the fixture; only scope and source vary
    // between rows.
    const sent: FileReference = { ...reference, scope, source }
    // Going through real bytes, not just the message object, also covers what serialization does
    // to the fields. The strict comparison would fail on a leftover key with the value undefined.
    const bytes = encode(FileQueryReferenceSchema, fileReferenceToWire(sent))
    expect(fileReferenceFromWire(fromBinary(FileQueryReferenceSchema, bytes))).toStrictEqual(sent)
  })

  it('to a file of an archive is only received', () => {
    // The two directions differ for this kind: fileReferenceToWire throws, while
    // fileReferenceFromWire gives the record.
    const source = { kind: 'legacy_attachment', message_id: uuid(3), attachment_id: uuid(4) } as const
    expect(refusedField(() => fileReferenceToWire({ ...reference, source }))).toBe(
      'archive files require their original Product owner',
    )
    // The sender refuses this kind, so the message is put together by hand from a valid one with
    // its source replaced. The attachment id is a bare string here, while the message id is
    // wrapped in a message of its own.
    const identity = { case: 'legacyAttachment' as const, value: { messageId: id(3), attachmentId: uuid(4) } }
    const message = { ...fileReferenceToWire(reference), source: { identity } }
    expect(fileReferenceFromWire(create(FileQueryReferenceSchema, message)).source).toStrictEqual(source)
  })

  test.each([
    [{ schema: '', source: undefined }, 'file reference schema'],
    [{ source: undefined, conversationId: undefined }, 'file source'],
    [{ source: {} }, 'file source identity'],
    [{ source: { identity: { case: 'nativePath', value: '' } } }, 'native path'],
    [{ source: { identity: { case: 'hosted', value: { projectId: id(3) } } } }, 'hosted path'],
    [{ conversationId: { value: '' } }, 'conversation id'],
    [{ scope: 0 }, 'file query variant'],
    [{ revision: '' }, 'file revision'],
  ])('is refused with %o', (part, field) => {
    // Each part overrides a valid message. The first two rows break two fields at once to fix the
    // order: the schema is checked before the source, and the source before the target.
    const message = create(FileQueryReferenceSchema, { ...fileReferenceToWire(reference), ...part } as object)
    expect(refusedField(() => fileReferenceFromWire(message))).toBe(field)
  })
})

/**
 * Holds the fields of a valid entry, which a test can override or unset through part. The time of
 * -1n shows that moments before the epoch are accepted.
 */
const entryMessage = (part: object = {}) => ({
  fileRef: fileReferenceToWire(reference),
  name: 'Report.txt',
  mediaType: 'text/plain',
  byteLength: 5n,
  modifiedAtMs: -1n,
  availability: 1,
  ...part,
})

describe('a reply', () => {
  it('with a page is what its query asked for', () => {
    // Only one counter is set. The others arrive as zero, which is why the expected record lists
    // them as 0 and not as null.
    const retractionStatus = { pending: 1n }
    const page = { entries: [entryMessage()], revision: 'p1', coverage: 1, retractionStatus }
    // Decoding checks only the form of the reply; the validator on the next line compares it with
    // the target and the query.
    const decoded = decodeFilePage(encode(QueryFilesResponseSchema, { result: { case: 'page', value: page } }))
    expect(validateFilePage(decoded, TARGET, { scope: 'conversation' })).toStrictEqual({
      retraction_status: { pending: 1, applied: 0, retained: 0, conflict: 0, indeterminate: 0 },
      entries: [fileEntry()],
      next_cursor: null,
      revision: 'p1',
      coverage: 'projected_conversation',
    })
  })

  it('with a window of a file is what its query asked for', () => {
    // The issue has no page and the quality no total, so both must come out as null, while the
    // count 3n becomes the number 3.
    const quality = { pagesWithText: [2], issues: [{ code: 'blurred', occurrences: 3n }] }
    // No resolvedStart is set, so it must arrive as 0, the offset that the query below leaves to
    // its default.
    const window = { text: 'abc', representation: 2, extractionStatus: 'complete', quality, resolvedEnd: 3n }
    const value = { entry: entryMessage(), ...window, nextOffset: 3n, referencedContent: [content(4)] }
    const decoded = decodeFileRead(encode(ReadFileQueryResponseSchema, { result: { case: 'view', value } }))
    expect(validateFileRead(decoded, TARGET, { file_ref: reference })).toStrictEqual({
      entry: fileEntry(),
      text: 'abc',
      representation: 'extracted_text',
      extraction_status: 'complete',
      parser_revision: null,
      representation_revision: null,
      quality: {
        pages_total: null,
        pages_with_text: [2],
        issues: [{ code: 'blurred', page: null, occurrences: 3 }],
      },
      next_offset: 3,
      resolved_start: 0,
      resolved_end: 3,
      referenced_content: [contentRecord(4)],
    })
  })

  it('with opened content is what was asked for', () => {
    const file = { path: 'a.txt', fileRef: fileReferenceToWire(reference), content: content(4) }
    // The dependencies are left unset and must come out as an empty list, whereas the unset
    // resource reference and preview become null. The version 3n becomes the text '3', not a
    // number.
    const value = {
      entry: entryMessage(),
      primary: content(4),
      fileTree: { revision: DIGEST_TEXT, entrypoint: 'a.txt', files: [file] },
      artifactOrigin: { artifactId: id(2), version: 3n },
    }
    const reply = encode(OpenFileQueryResponseSchema, { result: { case: 'descriptor', value } })
    const decoded = decodeFileContentDescriptor(reply)
    expect(validateFileContentDescriptor(decoded, TARGET, reference)).toStrictEqual({
      entry: fileEntry(),
      primary: contentRecord(4),
      dependencies: [],
      resource_ref: null,
      file_tree: {
        revision: DIGEST_TEXT,
        entrypoint: 'a.txt',
        files: [{ path: 'a.txt', file_ref: reference, content: contentRecord(4) }],
      },
      presentation_preview: null,
      artifact_origin: { artifact_id: uuid(2), version: '3' },
    })
  })

  // The value 2 ** 53 is one past the largest exact integer, and its negative is one past the
  // smallest, so both ends of the range are tried.
  test.each([
    [{ fileRef: undefined }, 'file ref'],
    [{ byteLength: 2n ** 53n }, 'file query integer'],
    [{ modifiedAtMs: -(2n ** 53n) }, 'file query integer'],
    [{ availability: 6 }, 'file query variant'],
  ])('with an entry with %o is refused', (part, field) => {
    const reply = encode(InspectFileResponseSchema, { result: { case: 'entry', value: entryMessage(part) } })
    expect(refusedField(() => decodeFileEntry(reply))).toBe(field)
  })

  it('without a result is refused', () => {
    // No bytes at all are a valid message with nothing set. Decoding therefore succeeds, and it is
    // the absent result that each decoder refuses under its own field name.
    const nothing = new Uint8Array()
    expect(refusedField(() => decodeFilePage(nothing))).toBe('file page')
    expect(refusedField(() => decodeFileEntry(nothing))).toBe('file entry')
    expect(refusedField(() => decodeFileRead(nothing))).toBe('file read')
    expect(refusedField(() => decodeFileContentDescriptor(nothing))).toBe('file content descriptor')
  })

  it('with a failure becomes an error that says whether to try again', () => {
    // Gives a function rather than a result, because the assertions must call it themselves to
    // catch what it throws.
    const fail = (code: number) => () => {
      const result = { case: 'failure' as const, value: { code, message: 'Gone' } }
      return decodeFilePage(encode(QueryFilesResponseSchema, { result }))
    }
    const notFound = { code: 'file_query_not_found', message: 'Gone', retryable: false }
    expect(fail(4)).toThrow(AgentFileQueryError)
    expect(fail(4)).toThrow(expect.objectContaining(notFound))
    expect(fail(6)).toThrow(expect.objectContaining({ code: 'file_query_unavailable', retryable: true }))
    expect(fail(10)).toThrow(expect.objectContaining({ code: 'file_query_incomplete', retryable: true }))
    // Code 11 has no word, so making the error fails first and the refusal names the variant
    // instead of carrying the failure's message.
    expect(refusedField(fail(11))).toBe('file query variant')
  })
})
