/*
 * Accepts or refuses the bytes of workspace transfer requests and replies; nothing is returned,
 * and a refusal is an exception. `readRecord` settles size, encoding and the form of identifiers
 * and digests, then a switch on the chosen case checks what that operation or result needs, such
 * as identifiers that must be present, page and piece sizes, and paths. A reply must also name the
 * request that it answers.
 */
import {
  HostedUploadKind,
  type WorkspacePublicationRef,
  type WorkspaceTransferReply,
  WorkspaceTransferReplySchema,
  type WorkspaceTransferRequest,
  WorkspaceTransferRequestSchema,
} from '@quillstead/agent-protocol/hosted_workspace_transfer'
import {
  MAX_PROJECT_CONTENT_BYTES,
  MAX_PUBLICATION_BYTES,
  MAX_REQUEST_BYTES,
  MAX_TREE_BYTES,
  VERSIONS_PAGE,
  WORKSPACE_CHUNK_BYTES,
} from '@quillstead/types/shared-project-limits'
import { ensureSnapshot, readHomeBinding } from './home-binding.ts'
import { isProjectPath } from './project-path.ts'
import { ensure, ensureDigests, ensureIds, readRecord } from './records.ts'

export function checkTransferRequest(bytes: Uint8Array): void {
  const { schemaVersion, requestId, canonicalHomeBinding, operation } = readRecord(
    WorkspaceTransferRequestSchema,
    bytes,
    MAX_REQUEST_BYTES,
  )
  ensure(schemaVersion === 1, 'another version of the transfer')
  ensureIds('a transfer request', requestId)
  readHomeBinding(canonicalHomeBinding)
  checkOperation(operation)
}

export function checkTransferReply(bytes: Uint8Array, requestId: string): void {
  const reply = readRecord(WorkspaceTransferReplySchema, bytes, MAX_REQUEST_BYTES)
  // A reply without an identifier gives undefined here, which equals no string, so it is refused
  // as well.
  ensure(reply.requestId?.value === requestId, 'a reply to another request')
  checkResult(reply.result)
}

/**
 * Keyed by the enum's number. A decoded kind may be a number that has no entry here, so the lookup
 * needs a fallback.
 */
const MAX_UPLOAD_BYTES: Record<number, number> = {
  [HostedUploadKind.FILE]: MAX_PROJECT_CONTENT_BYTES,
  [HostedUploadKind.TREE]: MAX_TREE_BYTES,
  [HostedUploadKind.PUBLICATION]: MAX_PUBLICATION_BYTES,
}

function checkOperation(operation: WorkspaceTransferRequest['operation']): void {
  switch (operation.case) {
    case 'head':
      return
    case 'versions':
      return ensure(isCount(operation.value.limit, VERSIONS_PAGE), 'a page of another size')
    case 'openRead': {
      const { transferId, source } = operation.value
      ensureIds('a read', transferId)
      if (source.case === 'snapshot') return ensureSnapshot(source.value)
      // Also reached when no source is chosen: the value is then undefined, and both identifiers
      // go to `ensureIds` as missing.
      return ensurePublication(source.value)
    }
    case 'read':
      ensureIds('a read', operation.value.transferId)
      // An unset protobuf string reads as empty, so a read may leave out its path; a path that is
      // given must lie in the project.
      return ensure(
        operation.value.filePath === '' || isProjectPath(operation.value.filePath),
        'a path leads elsewhere',
      )
    case 'beginUpload': {
      const { transferId, kind, digest, byteLength } = operation.value
      ensureIds('an upload', transferId)
      ensureDigests('an upload', digest)
      // A kind without an entry gets the limit -1, so even a length of 0 is refused for it.
      return ensure(byteLength <= (MAX_UPLOAD_BYTES[kind] ?? -1), 'an upload is too large or of no kind')
    }
    case 'write':
      ensureIds('an upload', operation.value.transferId)
      // A written piece needs at least one byte, unlike a `chunk` in a reply, which may be empty.
      return ensure(isCount(operation.value.content.length, WORKSPACE_CHUNK_BYTES), 'a piece has another size')
    case 'finish':
    case 'close':
      return ensureIds('a transfer', operation.value.transferId)
    case 'publish':
      return ensureIds('a publication', operation.value.uploadId, operation.value.receiptReadId)
    case 'resolvePublication':
      ensurePublication(operation.value.publication)
      ensureDigests('a publication', operation.value.requestDigest)
      return ensureIds('a publication', operation.value.receiptReadId)
    default:
      // Catches a request in which no operation is set. A new operation in the protocol also ends
      // here until it has its own case.
      ensure(false, 'a transfer request asks for nothing')
  }
}

function checkResult(result: WorkspaceTransferReply['result']): void {
  switch (result.case) {
    case 'failure':
      // 0 is what protobuf gives for a code that was never set.
      return ensure(result.value.code > 0, 'a failure without a code')
    case 'head':
      return ensureSnapshot(result.value)
    case 'events':
      return ensure(result.value.events.length <= VERSIONS_PAGE, 'too many versions at once')
    case 'opened':
      ensureIds('a read', result.value.transferId)
      return ensureDigests('a read', result.value.digest)
    case 'chunk':
      ensureIds('a piece', result.value.transferId)
      return ensure(result.value.content.length <= WORKSPACE_CHUNK_BYTES, 'a piece is too large')
    case 'closed':
    case 'progress':
      return ensureIds('a transfer', result.value.transferId)
    case 'publicationNotAccepted':
      ensurePublication(result.value.publication)
      return ensureDigests('a publication', result.value.requestDigest)
    default:
      ensure(false, 'a transfer reply says nothing')
  }
}

function ensurePublication(publication: WorkspacePublicationRef | undefined): void {
  ensureIds('a publication', publication?.publisherId, publication?.commandId)
}

/**
 * The lower bound also refuses a number field that was left out, as that reads as 0.
 */
function isCount(value: number, max: number): boolean {
  return value >= 1 && value <= max
}
