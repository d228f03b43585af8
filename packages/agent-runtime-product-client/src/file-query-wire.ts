/*
 * Builds the fields of file query requests from plain records, and turns the bytes of replies back
 * into such records. Each request builder checks its bounds and its references against the target
 * before it converts anything to wire form. Each decoder parses the bytes, then either converts
 * the result it expects or hands the rest to a shared refusal, which throws. The converters build
 * on one another, with the entry converter serving all four replies. Unset optional fields mostly
 * become null, while a missing required one throws an error with its field name.
 */
import { decodeReply } from '@quillstead/agent-protocol/codec'
import type * as protocol from '@quillstead/agent-protocol/file_query'
import {
  FileAvailability,
  FileQueryCoverage,
  FileQueryFailureCode,
  FileRepresentation,
  InspectFileResponseSchema,
  OpenFileQueryResponseSchema,
  QueryFilesResponseSchema,
  ReadFileQueryResponseSchema,
} from '@quillstead/agent-protocol/file_query'
import type {
  FileContentDescriptor,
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
  FileTree,
  PresentationPreview,
} from '@quillstead/types/file-reference'
import { slideLeftOut } from '@quillstead/types/file-reference'
import { DEFAULT_PAGE_SIZE, DEFAULT_READ_BYTES } from './file-query-validation.ts'
import {
  fileReferenceFromWire,
  fileReferenceToWire,
  fileScopeToWire,
  fileSourceToWire,
  fileTargetToWire,
} from './file-reference-wire.ts'
import { validateFileIdentity, validateFileReference } from './file-reference.ts'
import { enumWords, ifSet } from './product-record.ts'
import { contentRef, decimal, invalid, nonEmpty, required } from './scalars.ts'

/**
 * Both maximums are inclusive: a page of 100 entries and a read of 65,536 bytes pass, one more is
 * refused.
 */
const MAX_PAGE_SIZE = 100
const MAX_READ_BYTES = 65_536

/** These give the fields of a request but for the actor, which the sender adds. */

export function fileListRequest(target: FileQueryTarget, query: FileListQuery) {
  // The default limit applies only when the limit is undefined. A limit of 0 is kept and then
  // refused.
  const { scope, parent, cursor, limit = DEFAULT_PAGE_SIZE, name_query } = query
  if (!isWhole(limit, 1, MAX_PAGE_SIZE)) invalid('file page size')
  if (parent) {
    // Compares the parent with the target of this query. The later conversion checks a reference
    // only against the target it names itself, so it would not notice a parent from another
    // conversation.
    validateFileReference(parent, target)
    // A conversation list refuses a parent even when the parent has the same scope. In the other
    // scopes the two must be equal, so a project parent cannot narrow a work list.
    if (scope === 'conversation' || scope !== parent.scope) invalid('file parent scope')
  }
  // A null cursor is turned into undefined so that the field stays unset, which asks for the first
  // page.
  return {
    ...fileTargetToWire(target),
    scope: fileScopeToWire(scope),
    parent: parent && fileReferenceToWire(parent),
    cursor: cursor ?? undefined,
    limit,
    nameQuery: name_query,
  }
}

export function fileInspectRequest(target: FileQueryTarget, reference: FileReference) {
  // Must stay although fileReferenceToWire validates too: only this call ties the reference to the
  // target of the query.
  validateFileReference(reference, target)
  return { ...fileTargetToWire(target), fileRef: fileReferenceToWire(reference) }
}

export function fileIdentityRequest(target: FileQueryTarget, identity: FileIdentity) {
  validateFileIdentity(identity, target)
  // Scope and source are picked out by name, so a full reference passed here would not send its
  // revision or schema.
  const { scope, source } = identity
  return { ...fileTargetToWire(target), identity: { scope: fileScopeToWire(scope), source: fileSourceToWire(source) } }
}

export function fileReadRequest(target: FileQueryTarget, query: FileReadQuery) {
  const { file_ref, offset = 0, limit = DEFAULT_READ_BYTES } = query
  if (!isWhole(limit, 1, MAX_READ_BYTES)) invalid('file read size')
  // Has to come before BigInt below, which throws a RangeError of its own for a fraction such as
  // 2.5.
  if (!isWhole(offset, 0, Number.MAX_SAFE_INTEGER)) invalid('file offset')
  // The reference is validated inside fileInspectRequest, so a bad limit or offset is reported
  // before a bad reference.
  return { ...fileInspectRequest(target, file_ref), offset: BigInt(offset), limit }
}

/** These give what a reply carries, which must still be compared with the query. */

export function decodeFilePage(bytes: Uint8Array): FilePage {
  // The result holds one of several cases: the expected one, a failure, or none when the reply
  // sets nothing.
  const { result } = decodeReply(QueryFilesResponseSchema, bytes)
  return result.case === 'page' ? filePage(result.value) : refused(result, 'file page')
}

export function decodeFileEntry(bytes: Uint8Array): FileEntry {
  const { result } = decodeReply(InspectFileResponseSchema, bytes)
  return result.case === 'entry' ? fileEntry(result.value) : refused(result, 'file entry')
}

export function decodeFileRead(bytes: Uint8Array): FileReadView {
  const { result } = decodeReply(ReadFileQueryResponseSchema, bytes)
  return result.case === 'view' ? fileReadView(result.value) : refused(result, 'file read')
}

export function decodeFileContentDescriptor(bytes: Uint8Array): FileContentDescriptor {
  const { result } = decodeReply(OpenFileQueryResponseSchema, bytes)
  return result.case === 'descriptor' ? contentDescriptor(result.value) : refused(result, 'file content descriptor')
}

/**
 * Turns the number of a failure into a word, such as 4 into not_found, and refuses a number
 * without one.
 */
const failureWord = enumWords(FileQueryFailureCode, 'file query variant')

/** The agent runtime answered a file query with a failure. */
export class AgentFileQueryError extends Error {
  override readonly name = 'AgentFileQueryError'
  readonly code: `file_query_${ReturnType<typeof failureWord>}`
  /** Whether the same query may succeed later. */
  readonly retryable: boolean

  /**
   * Can throw a different error than this class: an unknown code is refused by failureWord before
   * the instance is complete.
   */
  constructor(failure: Pick<protocol.FileQueryFailure, 'code' | 'message'>) {
    super(failure.message)
    this.code = `file_query_${failureWord(failure.code)}`
    // Any code other than these two counts as final, so a new failure that is worth another try
    // must be added here.
    this.retryable = this.code === 'file_query_unavailable' || this.code === 'file_query_incomplete'
  }
}

/**
 * What is left of any reply's result once the expected case is ruled out. A reply with a further
 * case would no longer fit and would fail to compile.
 */
type Result = { case: 'failure'; value: protocol.FileQueryFailure } | { case: undefined }

/**
 * Returns never, so each decoder can use it as the other arm of its choice and still have the
 * plain record as its return type.
 */
function refused(result: Result, field: string): never {
  if (result.case === 'failure') throw new AgentFileQueryError(result.value)
  return invalid(field)
}

const fileCoverage = enumWords(FileQueryCoverage, 'file query variant')

function filePage(page: protocol.FilePage): FilePage {
  return {
    ...(page.retractionStatus && { retraction_status: retractionStatus(page.retractionStatus) }),
    entries: page.entries.map(fileEntry),
    next_cursor: page.nextCursor ?? null,
    revision: nonEmpty(page.revision, 'file page revision'),
    coverage: fileCoverage(page.coverage),
  }
}

function retractionStatus(status: protocol.FileRetractionStatus): FileRetractionStatus {
  return {
    pending: integer(status.pending),
    applied: integer(status.applied),
    retained: integer(status.retained),
    conflict: integer(status.conflict),
    indeterminate: integer(status.indeterminate),
  }
}

const fileAvailability = enumWords(FileAvailability, 'file query variant')

/**
 * Converts with `??`, not `||`, so that a zero or false value is kept and only an unset field
 * becomes null. The modified time is a plain integer without a null form, unlike the associated
 * time.
 */
function fileEntry(entry: protocol.FileEntry): FileEntry {
  return {
    file_ref: fileReferenceFromWire(required(entry.fileRef, 'file ref')),
    name: nonEmpty(entry.name, 'file name'),
    is_directory: entry.isDirectory,
    media_type: entry.mediaType ?? null,
    byte_length: ifSet(entry.byteLength, integer) ?? null,
    native_workspace_id: entry.nativeWorkspaceId?.value ?? null,
    modified_at_ms: integer(entry.modifiedAtMs),
    associated_at_ms: ifSet(entry.associatedAtMs, integer) ?? null,
    semantic_kind: entry.semanticKind ?? null,
    availability: fileAvailability(entry.availability),
  }
}

const fileRepresentation = enumWords(FileRepresentation, 'file query variant')

/**
 * An unset text becomes null, but an empty text stays empty, so a window without characters
 * differs from a file without text.
 */
function fileReadView(view: protocol.FileReadView): FileReadView {
  return {
    entry: fileEntry(required(view.entry, 'file entry')),
    text: view.text ?? null,
    representation: fileRepresentation(view.representation),
    extraction_status: nonEmpty(view.extractionStatus, 'extraction status'),
    parser_revision: view.parserRevision ?? null,
    representation_revision: view.representationRevision ?? null,
    quality: ifSet(view.quality, readQuality) ?? null,
    next_offset: ifSet(view.nextOffset, integer) ?? null,
    resolved_start: integer(view.resolvedStart),
    resolved_end: integer(view.resolvedEnd),
    referenced_content: view.referencedContent.map(contentRef),
  }
}

/**
 * Page numbers are passed on as they are, while occurrences are 64-bit on the wire and have to
 * pass through integer.
 */
function readQuality(quality: protocol.FileReadView_Quality): FileReadQuality {
  return {
    pages_total: quality.pagesTotal ?? null,
    pages_with_text: quality.pagesWithText,
    issues: quality.issues.map(({ code, page, occurrences }) => ({
      code,
      page: page ?? null,
      occurrences: integer(occurrences),
    })),
  }
}

/**
 * The entry and the primary content must be there. The single optional parts become null, and the
 * dependencies are a list that may be empty.
 */
function contentDescriptor(descriptor: protocol.FileContentDescriptor): FileContentDescriptor {
  return {
    entry: fileEntry(required(descriptor.entry, 'file entry')),
    primary: contentRef(required(descriptor.primary, 'file primary')),
    dependencies: descriptor.dependencies.map(contentRef),
    resource_ref: ifSet(descriptor.resourceRef, fileReferenceFromWire) ?? null,
    file_tree: ifSet(descriptor.fileTree, fileTree) ?? null,
    presentation_preview: ifSet(descriptor.presentationPreview, presentationPreview) ?? null,
    artifact_origin: ifSet(descriptor.artifactOrigin, artifactOrigin) ?? null,
  }
}

function fileTree({ revision, entrypoint, files }: protocol.FileTree): FileTree {
  // One file without its reference or content refuses the whole tree, and with it the descriptor.
  return {
    revision,
    entrypoint,
    files: files.map((file) => ({
      path: file.path,
      file_ref: fileReferenceFromWire(required(file.fileRef, 'tree file')),
      content: contentRef(required(file.content, 'tree content')),
    })),
  }
}

function presentationPreview(preview: protocol.FilePresentationPreview): PresentationPreview {
  return {
    source_sha256: preview.sourceSha256,
    renderer_sha256: preview.rendererSha256,
    settings_sha256: preview.settingsSha256,
    pages: preview.pages.map(({ id, image, leftOut }) => ({
      id,
      image: contentRef(required(image, 'preview page')),
      left_out: slideLeftOut(leftOut),
    })),
  }
}

function artifactOrigin(origin: protocol.FileArtifactOrigin): FileContentDescriptor['artifact_origin'] {
  // The wrapper and the value in it are checked apart, since a wrapper can be present with an
  // empty value. The version goes through decimal and becomes text, so 3n gives '3'.
  const { value } = required(origin.artifactId, 'artifact origin')
  return { artifact_id: nonEmpty(value, 'artifact id'), version: decimal(origin.version) }
}

/** Sizes, times and offsets are numbers in files' records, so they must be exact as such. */
function integer(value: bigint): number {
  // Checking after the conversion is enough: 2n ** 53n + 1n rounds to 2 ** 53, which is itself
  // outside the safe range.
  const number = Number(value)
  return Number.isSafeInteger(number) ? number : invalid('file query integer')
}

/**
 * Both bounds are inclusive. NaN, fractions and values that are not numbers fail the integer test
 * first.
 */
function isWhole(value: number, min: number, max: number): boolean {
  return Number.isSafeInteger(value) && value >= min && value <= max
}
