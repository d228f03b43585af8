/*
 * Tests the checks on answers to file queries: entries, pages, inspections, preparations and
 * reads. Each group has a sound answer and a small helper that replaces parts of the answer, of
 * the query or of both. The tables then break one rule per row, often by one unit beyond a limit
 * or by a value that is sound alone but doesn't fit the query.
 */
import { describe, expect, it, test } from 'vitest'
import { FileQueryProtocolError } from './file-query-rules.ts'
import {
  captureFilePreparation,
  validateFileEntry,
  validateFileInspection,
  validateFilePage,
  validateFilePreparation,
  validateFileRead,
} from './file-query-validation.ts'
import { fileContent, fileEntry, reference, resourceReference, TARGET } from './files.fixture.ts'
import { uuid } from './messages.fixture.ts'

const refuses = (validate: () => unknown) => expect(validate).toThrow(FileQueryProtocolError)

describe('an entry', () => {
  // A name of 16,385 bytes is one too long, and 2 ** 53 is the first whole number beyond the safe
  // integers. The last row shows that a file which isn't native may not name a native workspace.
  test.each([
    { file_ref: { ...reference, conversation_id: uuid(9) } },
    { name: '' },
    { name: 'a'.repeat(16_385) },
    { is_directory: 0 },
    { modified_at_ms: 2 ** 53 },
    { modified_at_ms: 0.5 },
    { associated_at_ms: '1' },
    { byte_length: -1 },
    { availability: 'lost' },
    { native_workspace_id: uuid(3) },
  ])('is refused with %o', (part) => {
    refuses(() => validateFileEntry(fileEntry(part), TARGET))
  })

  it('names the workspace of a file on this computer', () => {
    // The target names only a workspace, so the reference drops its conversation and takes the
    // scope of a project.
    const target = { workspace_id: uuid(3) }
    const source = { kind: 'native', path: 'a' }
    const file_ref = { ...reference, conversation_id: undefined, ...target, scope: 'project', source }
    const validate = (native_workspace_id?: string) =>
      validateFileEntry(fileEntry({ file_ref, native_workspace_id }), target)
    expect(validate(uuid(3)).native_workspace_id).toBe(uuid(3))
    // A workspace other than the target's is refused, and so is a native file that names none.
    refuses(() => validate(uuid(4)))
    refuses(() => validate())
  })
})

describe('a page', () => {
  const page = { entries: [fileEntry()], next_cursor: null, revision: 'p1', coverage: 'projected_conversation' }
  const validate = (part: object, query: object = {}) =>
    validateFilePage({ ...page, ...part }, TARGET, { scope: 'conversation', ...query })
  // The counters differ in value, and zero is among them, as a counter may be zero but not
  // missing.
  const counters = { pending: 0, applied: 1, retained: 2, conflict: 3, indeterminate: 4 }
  // Versions of one file that differ only in the revision count as different entries, which fills
  // a page without repeats.
  const versions = (count: number) =>
    Array.from({ length: count }, (_, index) => fileEntry({ file_ref: { ...reference, revision: `r${index}` } }))

  it('is given back unchanged', () => {
    const sent = { ...page, entries: versions(100), next_cursor: 'c', retraction_status: counters }
    // One hundred entries are the most that a query without a limit takes. The answer comes back
    // as the same object, not as a copy.
    expect(validateFilePage(sent, TARGET, { scope: 'conversation' })).toBe(sent)
  })

  // A page with a cursor must hold an entry. Coverage and scope that are both undefined would look
  // equal, yet the coverage is unknown. Of the last two rows, one keeps five keys with a counter
  // undefined and the other has a sixth key.
  test.each([
    [{ entries: versions(101) }, {}],
    [{ entries: versions(3) }, { limit: 2 }],
    [{ entries: [fileEntry(), fileEntry()] }, {}],
    [{ entries: [fileEntry({ file_ref: resourceReference(2) })] }, {}],
    [{ entries: [], next_cursor: 'c' }, {}],
    [{ next_cursor: '' }, {}],
    [{ revision: 'r'.repeat(513) }, {}],
    [{ coverage: 'work_children' }, {}],
    [{ entries: [], coverage: 'project_subtree' }, { scope: 'project' }],
    [{ entries: [], coverage: undefined }, { scope: undefined }],
    [{ coverage: 'restricted_conversation', retraction_status: counters }, {}],
    [{ retraction_status: { ...counters, indeterminate: undefined } }, {}],
    [{ retraction_status: { ...counters, lost: 0 } }, {}],
  ])('with %o is refused for the query %o', (part, query) => {
    refuses(() => validate(part, query))
  })
})

describe('an inspected entry', () => {
  const newer = fileEntry({ file_ref: { ...reference, revision: 'r2' } })
  const other = fileEntry({ file_ref: { ...reference, source: { kind: 'artifact', artifact_id: uuid(9) } } })
  // Without a revision this asks for the file in whatever version there is.
  const identity = { scope: reference.scope, source: reference.source }

  it('names the file that was asked for', () => {
    expect(validateFileInspection(newer, TARGET, identity)).toBe(newer)
    refuses(() => validateFileInspection(other, TARGET, identity))
    // A refresh replaces a known revision, so asking for one with an identity that has none is
    // refused.
    refuses(() => validateFileInspection(newer, TARGET, identity, true))
  })

  it('names its version, unless the current one was asked for', () => {
    // A refresh allows another revision, but not another file, as the last of these lines shows.
    expect(validateFileInspection(newer, TARGET, reference, true)).toBe(newer)
    refuses(() => validateFileInspection(newer, TARGET, reference))
    refuses(() => validateFileInspection(other, TARGET, reference, true))
  })
})

describe('a file that is made available', () => {
  const archived = fileEntry({ availability: 'unavailable' })
  const captured = captureFilePreparation(archived, TARGET)
  // The revision differs from the captured one, so these cases pass only because a preparation is
  // compared as a refresh.
  const prepared = (part?: object) => fileEntry({ file_ref: { ...reference, revision: 'r2' }, ...part })

  it('is remembered as it was', () => {
    expect(captured).toEqual(archived)
    expect(captured).not.toBe(archived)
    // Freezing works on one level only, so the entry, its reference and the source are looked at
    // one by one.
    expect([captured, captured.file_ref, captured.file_ref.source].every(Object.isFrozen)).toBe(true)
    refuses(() => captureFilePreparation(fileEntry({ is_directory: true }), TARGET))
    refuses(() => captureFilePreparation(fileEntry({ availability: 'draft' }), TARGET))
  })

  it('is still the same one', () => {
    expect(validateFilePreparation(prepared(), TARGET, captured)).toEqual(prepared())
    // If the length wasn't known before, any known length will do. Once it is known, 6 is refused
    // in the table below.
    const ofUnknownLength = { ...captured, byte_length: null }
    expect(() => validateFilePreparation(prepared({ byte_length: 6 }), TARGET, ofUnknownLength)).not.toThrow()
  })

  // The first two rows and the missing length break what a prepared file must be; the others
  // change something that has to stay as it was captured.
  test.each([
    { availability: 'unavailable' },
    { is_directory: true },
    { byte_length: 6 },
    { byte_length: null },
    { name: 'Other.txt' },
    { media_type: null },
    { modified_at_ms: 0 },
    { associated_at_ms: 0 },
    { semantic_kind: 'note' },
  ])('is refused with %o', (part) => {
    refuses(() => validateFilePreparation(prepared(part), TARGET, captured))
  })
})

describe('a window of a file', () => {
  // The offsets count UTF-8 bytes: é takes two, so héllo has six and the window runs from 2 to 8.
  const view = {
    entry: fileEntry(),
    text: 'héllo',
    representation: 'source_text',
    extraction_status: 'complete',
    parser_revision: null,
    representation_revision: null,
    quality: null,
    next_offset: null,
    resolved_start: 2,
    resolved_end: 8,
    referenced_content: [],
  }
  // Neither the length 007 nor the media type text would pass for content that is opened; here
  // both are accepted.
  const contents = [fileContent(1), fileContent(2, { byte_length: '007', media_type: 'text' })]
  // For visual content the window counts pieces and not bytes: 4 − 2 = 2, one for each of the
  // contents.
  const images = { text: null, representation: 'visual_content', referenced_content: contents, resolved_end: 4 }
  const quality = { pages_total: 3, pages_with_text: [1, 3], issues: [{ code: 'blurred', page: null, occurrences: 1 }] }
  const validate = (part: object, query: object = {}) =>
    validateFileRead({ ...view, ...part }, TARGET, { file_ref: reference, offset: 2, ...query })

  // A limit of 6 is just enough for the six bytes. With the offset 0 the window starts later than
  // asked, which is allowed, as is an unsupported file without text.
  test.each([
    [{}, {}],
    [{ next_offset: 8 }, { limit: 6 }],
    [{ quality }, { offset: 0 }],
    [images, {}],
    [{ text: null, representation: 'unsupported' }, {}],
  ])('may have %o for the query %o', (part, query) => {
    expect(() => validate(part, query)).not.toThrow()
  })

  // The first rows shift one border at a time: five bytes allowed for six, a start before the
  // offset, an end that doesn't fit the text. The empty window at 2 may not name 2 as its next
  // offset, since a reader would ask for the same place again. Among the last rows, a page is
  // listed twice or lies beyond the last one.
  test.each([
    [{}, { limit: 5 }],
    [{}, { offset: 3 }],
    [{ resolved_end: 7 }, {}],
    [{ resolved_start: 9 }, {}],
    [{ next_offset: 7 }, {}],
    [{ text: '', resolved_end: 2, next_offset: 2 }, {}],
    [{ text: null }, {}],
    [{ representation: 'sound' }, {}],
    [{ extraction_status: '' }, {}],
    [{ representation_revision: 'r'.repeat(257) }, {}],
    [{ referenced_content: Array.from({ length: 17 }, () => fileContent(1)) }, {}],
    [{ referenced_content: [fileContent(1, { sha256: 'AB'.repeat(32) })] }, {}],
    [{ ...images, resolved_end: 5 }, {}],
    [{ ...images, text: 'ab' }, {}],
    [{ quality: { ...quality, pages_with_text: [1, 2, 2] } }, {}],
    [{ quality: { ...quality, pages_total: 2 } }, {}],
    [{ quality: { ...quality, issues: [{ code: 'blurred', page: 4, occurrences: 1 }] } }, {}],
    [{ quality: { ...quality, issues: [{ code: 'blurred', page: 1, occurrences: 0 }] } }, {}],
  ])('with %o is refused for the query %o', (part, query) => {
    refuses(() => validate(part, query))
  })
})
