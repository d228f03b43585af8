/*
 * Compares answers to file queries with the queries they belong to. Every kind of answer passes
 * validateFileEntry for its entries, and inspection adds that the entry is the file asked for;
 * preparation and reading build on inspection. Preparing takes two steps: captureFilePreparation
 * freezes the entry beforehand, and validateFilePreparation later compares the new entry with it.
 * Outside values count as unknown until ensure has narrowed them, so the order of the checks
 * matters.
 */
import type {
  FileAvailability,
  FileCoverage,
  FileEntry,
  FileIdentity,
  FileListQuery,
  FilePage,
  FileQueryTarget,
  FileReadQuality,
  FileReadQuery,
  FileReadView,
  FileReference,
  FileRetractionStatus,
  FileScope,
  FileSourceKind,
} from '@quillstead/types/file-reference'
import type { ContentRef } from '@quillstead/types/product-record'
import { isCount } from '@quillstead/types/untested-values'
import { utf8Length } from '@quillstead/types/utf8'
import { isRuntimeIdentifier } from '@quillstead/types/uuid'
import { ensure, isNullOr, isSha256, isText, listOf, membersOf } from './file-query-rules.ts'
import { fileIdentityKey, fileReferenceKey, validateFileIdentity, validateFileReference } from './file-reference.ts'

/** Each of these functions gives back what it was handed, once it has compared it with the query that it answers. */

export const DEFAULT_PAGE_SIZE = 100
/**
 * The most bytes of UTF-8 that the text of a read may have when the query sets no limit.
 */
export const DEFAULT_READ_BYTES = 16_384

const AVAILABILITIES: ReadonlySet<unknown> = new Set<FileAvailability>([
  'available',
  'draft',
  'archived',
  'failed',
  'unavailable',
])

/** Files of this computer, which a workspace here holds. */
const NATIVE_KINDS: ReadonlySet<FileSourceKind> = new Set(['native', 'native_document', 'native_creation'])

/**
 * The reference is validated first, because the choice between native and other files below reads
 * its source.
 */
export function validateFileEntry(entry: unknown, target: FileQueryTarget): FileEntry {
  const members = membersOf<FileEntry>(entry)
  const { file_ref, native_workspace_id } = members
  validateFileReference(file_ref, target)
  ensure(isText(members.name, 16_384) && typeof members.is_directory === 'boolean')
  // Both times must be whole numbers that a double holds exactly, so 0.5 and 2 ** 53 are refused.
  // Only associated_at_ms may be missing.
  ensure(Number.isSafeInteger(members.modified_at_ms) && isNullOr(Number.isSafeInteger, members.associated_at_ms))
  ensure(isNullOr(isCount, members.byte_length) && AVAILABILITIES.has(members.availability))
  if (NATIVE_KINDS.has(file_ref.source.kind)) {
    ensure(isRuntimeIdentifier(native_workspace_id))
    // A target without a workspace accepts any well-formed one; otherwise the two must be equal.
    ensure(target.workspace_id === undefined || target.workspace_id === native_workspace_id)
  } else {
    // A workspace on a file that isn't native is refused and not just ignored.
    ensure(native_workspace_id == null)
  }
  return entry as FileEntry
}

/** Which query a coverage answers. The subtrees of the protocol answer none. */
const SCOPE_OF_COVERAGE: ReadonlyMap<unknown, FileScope> = new Map<FileCoverage, FileScope>([
  ['projected_conversation', 'conversation'],
  ['restricted_conversation', 'conversation'],
  ['archived_conversation', 'conversation'],
  ['project_children', 'project'],
  ['work_children', 'work'],
])

export function validateFilePage(page: unknown, target: FileQueryTarget, query: FileListQuery): FilePage {
  const { entries, next_cursor, revision, coverage, retraction_status } = membersOf<FilePage>(page)
  ensure(isText(revision, 512) && isNullOr((cursor) => isText(cursor, 4096), next_cursor))
  // The lookup with has comes first, as get gives undefined for an unknown coverage, which would
  // equal a scope that is undefined.
  ensure(SCOPE_OF_COVERAGE.has(coverage) && SCOPE_OF_COVERAGE.get(coverage) === query.scope)
  if (retraction_status != null) {
    ensure(coverage === 'projected_conversation')
    validateRetractionStatus(retraction_status)
  }
  // A page that names a next cursor must hold at least one entry, so paging can't go on over empty
  // pages. The upper limit is the one of the query, or 100.
  const references = listOf(entries, next_cursor == null ? 0 : 1, query.limit ?? DEFAULT_PAGE_SIZE).map(
    (entry) => validateFileEntry(entry, target).file_ref,
  )
  ensure(references.every((reference) => reference.scope === query.scope))
  // The key includes the revision, so two versions of a file may share a page, but the same
  // version may not appear twice.
  ensure(new Set(references.map(fileReferenceKey)).size === references.length)
  return page as FilePage
}

/** The entry must name the file that was asked for: in the version of the reference, or in any for a refresh. */
export function validateFileInspection(
  entry: unknown,
  target: FileQueryTarget,
  requested: FileReference | FileIdentity,
  refreshReference = false,
): FileEntry {
  const inspected = validateFileEntry(entry, target)
  const { file_ref } = inspected
  // The presence of the member decides, not its value: with a revision the request is a reference,
  // without one an identity.
  if ('revision' in requested) {
    validateFileReference(requested, target)
    // For a refresh the requested revision is put into a copy, so the keys can differ in
    // everything except the revision. The entry itself keeps its new one.
    const answered = refreshReference ? { ...file_ref, revision: requested.revision } : file_ref
    ensure(fileReferenceKey(answered) === fileReferenceKey(requested))
  } else {
    validateFileIdentity(requested, target)
    ensure(!refreshReference && fileIdentityKey(file_ref) === fileIdentityKey(requested))
  }
  return inspected
}

/** Remembers an archived upload while it is made available, so that nothing else can be put in its place. */
export function captureFilePreparation(entry: unknown, target: FileQueryTarget): Readonly<FileEntry> {
  const captured = validateFileEntry(entry, target)
  const { file_ref, is_directory, availability } = captured
  // Folders, drafts, archived and failed files can't be captured. A file that is already available
  // can.
  ensure(!is_directory && (availability === 'available' || availability === 'unavailable'))
  // Object.freeze reaches one level only, so the source, the reference and the entry are copied
  // and frozen from the inside out. The sender's object stays unfrozen.
  const source = Object.freeze({ ...file_ref.source })
  return Object.freeze({ ...captured, file_ref: Object.freeze({ ...file_ref, source }) })
}

export function validateFilePreparation(entry: unknown, target: FileQueryTarget, captured: FileEntry): FileEntry {
  // What the caller kept goes through the same checks again, so an entry that was never fit for
  // capture is refused here too.
  const before = captureFilePreparation(captured, target)
  // The revision may change while the file is made available, hence the comparison as a refresh.
  const prepared = validateFileInspection(entry, target, before.file_ref, true)
  ensure(!prepared.is_directory && prepared.availability === 'available' && prepared.byte_length != null)
  // A length that was unknown may become known, but a known one may not change.
  ensure(before.byte_length == null || before.byte_length === prepared.byte_length)
  // Null and a missing workspace count as the same here; the members compared below must be
  // strictly equal.
  ensure((before.native_workspace_id ?? null) === (prepared.native_workspace_id ?? null))
  ensure(before.name === prepared.name && before.media_type === prepared.media_type)
  ensure(before.modified_at_ms === prepared.modified_at_ms && before.associated_at_ms === prepared.associated_at_ms)
  ensure(before.semantic_kind === prepared.semantic_kind)
  return prepared
}

const MAX_REFERENCED_CONTENTS = 16

/**
 * The members depend on one another: the borders of the window are checked first, then the text or
 * the contents are measured against them.
 */
export function validateFileRead(view: unknown, target: FileQueryTarget, query: FileReadQuery): FileReadView {
  const members = membersOf<FileReadView>(view)
  const { text, next_offset, resolved_start, resolved_end } = members
  validateFileInspection(members.entry, target, query.file_ref)
  ensure(isText(members.extraction_status, 512))
  ensure(isNullOr((revision) => isText(revision, 256), members.representation_revision))

  const offset = query.offset ?? 0
  // The window may start after the requested offset but not before it, and it may be empty.
  ensure(isCount(resolved_start) && isCount(resolved_end) && offset <= resolved_start && resolved_start <= resolved_end)
  // The next read must go on where this one ended and beyond the offset asked for. With offset 2
  // and an end at 2, a next offset of 2 would repeat the same query for ever.
  ensure(next_offset == null || (next_offset === resolved_end && resolved_end > offset))

  const length = resolved_end - resolved_start
  if (text != null) {
    // Length and limit are in bytes of UTF-8, not in characters: héllo from 2 to 8 has length 6.
    ensure(typeof text === 'string' && length <= (query.limit ?? DEFAULT_READ_BYTES) && utf8Length(text) === length)
  }
  const contents = listOf(members.referenced_content, 0, MAX_REFERENCED_CONTENTS)
  ensure(contents.every(isReferencedContent))
  switch (members.representation) {
    case 'source_text':
    case 'extracted_text':
      ensure(text != null)
      break
    case 'visual_content':
      // Here the window counts the referenced contents, so from 2 to 4 there must be two of them.
      ensure(text == null && length === contents.length)
      break
    default:
      // Any other value is refused. For unsupported the window isn't tied to the contents.
      ensure(members.representation === 'unsupported')
  }
  if (members.quality != null) validateQuality(members.quality)
  return view as FileReadView
}

const RETRACTION_COUNTERS: readonly (keyof FileRetractionStatus)[] = [
  'pending',
  'applied',
  'retained',
  'conflict',
  'indeterminate',
]

function validateRetractionStatus(status: unknown): void {
  const counters = membersOf<FileRetractionStatus>(status)
  // Counting the keys refuses additional ones; a key that is there without a value is left to the
  // next line.
  ensure(Object.keys(counters).length === RETRACTION_COUNTERS.length)
  ensure(RETRACTION_COUNTERS.every((counter) => isCount(counters[counter])))
}

/** What a text refers to is only shown, so its rules are looser than those for content that is opened. */
function isReferencedContent(reference: unknown): boolean {
  const { content_id, media_type, byte_length, sha256 } = membersOf<ContentRef>(reference)
  const hasLength = typeof byte_length === 'string' && /^[0-9]+$/.test(byte_length)
  return isRuntimeIdentifier(content_id) && isText(media_type, 512) && hasLength && isSha256(sha256)
}

function validateQuality(quality: unknown): void {
  const { pages_total, pages_with_text, issues } = membersOf<FileReadQuality>(quality)
  ensure(isNullOr(isCount, pages_total))
  // If the total is unknown, page numbers are bounded only by the largest safe integer. With a
  // total of 0 no page number passes.
  const lastPage = isCount(pages_total) ? pages_total : Number.MAX_SAFE_INTEGER
  const isPage = (page: unknown): page is number => isCount(page) && page >= 1 && page <= lastPage

  // Pages count from 1, so 0 lets the first one through. They must rise strictly: [1, 3] passes,
  // while [1, 2, 2] stops at the second 2.
  let previous = 0
  // As the pages rise strictly from 1 to the last, there can't be more of them than that number.
  for (const page of listOf(pages_with_text, 0, lastPage)) {
    ensure(isPage(page) && page > previous)
    previous = page
  }
  for (const issue of listOf(issues, 0, Infinity)) {
    const { code, page, occurrences } = membersOf<FileReadQuality['issues'][number]>(issue)
    // An issue without a page is accepted, but one that occurred zero times is not.
    ensure(isText(code, 256) && isNullOr(isPage, page) && isCount(occurrences) && occurrences >= 1)
  }
}
