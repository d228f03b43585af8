/*
 * Lists, inspects, reads and opens files through the device's runtime. The four queries follow one
 * path: the lazily loaded mapping builds the request, the actor is added, the runtime answers, and
 * the reply goes back to the mapping as bytes to be decoded and then validated against the
 * original question. Reading content differs, since it consumes a stream and checks it against an
 * expected content reference. Nothing is kept between calls here.
 */
import {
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
  FileReadQuery,
  FileReadView,
  FileReference,
} from '@quillstead/types/file-reference'
import { readableContentRef, verifiedContent } from './content.ts'
import { wireContentRef } from './contract/content-references.ts'
import { type PortParts, type ReadOptions, replyBytes } from './port-parts.ts'

/** The files of a conversation or a workspace. The mapping knows their rules: it builds requests and judges replies. */

export async function listFiles(
  { actor, runtime, mapping }: PortParts,
  target: FileQueryTarget,
  query: FileListQuery,
  { signal, deadlineMs }: ReadOptions = {},
): Promise<FilePage> {
  const { fileListRequest, decodeFilePage, validateFilePage } = await mapping()
  // `actor` comes after the spread, so the port's own actor stands whatever the mapping put in the
  // request.
  const reply = await runtime.queryFiles({ ...fileListRequest(target, query), actor }, { signal, deadlineMs })
  // Decoding looks at the reply alone; validation also gets the target and query, so that a
  // well-formed page can still be refused as the answer to another question.
  return validateFilePage(decodeFilePage(replyBytes(QueryFilesResponseSchema, reply)), target, query)
}

/** A reference gives the entry of that version, or of the current one if it's to be refreshed. */
export async function inspectFile(
  { actor, runtime, mapping }: PortParts,
  target: FileQueryTarget,
  file: FileReference | FileIdentity,
  { refreshReference, signal, deadlineMs }: ReadOptions & { refreshReference?: boolean } = {},
): Promise<FileEntry> {
  const { fileInspectRequest, fileIdentityRequest, decodeFileEntry, validateFileInspection } = await mapping()
  // Only a literal `true` counts, so an omitted option is sent and validated as `false`.
  const refresh = refreshReference === true
  const options = { signal, deadlineMs }
  // The presence of `revision` tells a reference from an identity. Both replies are then decoded
  // by the same schema. For an identity the refresh flag isn't sent, but it still reaches the
  // validation, which refuses that combination.
  const reply = await ('revision' in file
    ? runtime.inspectFile({ ...fileInspectRequest(target, file), refreshReference: refresh, actor }, options)
    : runtime.resolveFileIdentity({ ...fileIdentityRequest(target, file), actor }, options))
  return validateFileInspection(decodeFileEntry(replyBytes(InspectFileResponseSchema, reply)), target, file, refresh)
}

export async function readFile(
  { actor, runtime, mapping }: PortParts,
  target: FileQueryTarget,
  query: FileReadQuery,
  { signal, deadlineMs }: ReadOptions = {},
): Promise<FileReadView> {
  const { fileReadRequest, decodeFileRead, validateFileRead } = await mapping()
  const reply = await runtime.readFileQuery({ ...fileReadRequest(target, query), actor }, { signal, deadlineMs })
  // A reply that carries a failure ends here as an error with its own code, such as
  // `file_query_changed`.
  return validateFileRead(decodeFileRead(replyBytes(ReadFileQueryResponseSchema, reply)), target, query)
}

/**
 * Takes only a reference, never a bare identity, and returns a descriptor of the content, not the
 * bytes; those come from `readFileContent`.
 */
export async function openFile(
  { actor, runtime, mapping }: PortParts,
  target: FileQueryTarget,
  file: FileReference,
  { includePreview, signal, deadlineMs }: ReadOptions & { includePreview?: boolean } = {},
): Promise<FileContentDescriptor> {
  const { fileInspectRequest, decodeFileContentDescriptor, validateFileContentDescriptor } = await mapping()
  // As with the refresh flag, an omitted preview option becomes an explicit `false`.
  const request = { ...fileInspectRequest(target, file), includePreview: includePreview === true, actor }
  const reply = await runtime.openFileQuery(request, { signal, deadlineMs })
  const descriptor = decodeFileContentDescriptor(replyBytes(OpenFileQueryResponseSchema, reply))
  return validateFileContentDescriptor(descriptor, target, file)
}

/** A stream has no deadline: the signal alone ends it. */
export async function readFileContent(
  { actor, runtime, mapping }: PortParts,
  target: FileQueryTarget,
  file: FileReference,
  reference: unknown,
  { signal }: ReadOptions = {},
): Promise<Uint8Array> {
  const { fileInspectRequest } = await mapping()
  // The caller's value is untyped, so it's turned into a content reference before anything is
  // sent. The same `expected` then goes into the request and into the check of the stream, which
  // keeps what is asked for and what is accepted alike.
  const expected = readableContentRef(reference)
  const request = { ...fileInspectRequest(target, file), contentRef: wireContentRef(expected), actor }
  return verifiedContent(runtime.readFileContent(request, { signal }), expected)
}
