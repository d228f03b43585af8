/*
 * Pairs the protocol schema of each resource or file-edit command with a function that compares
 * the command with its request. These functions get the command, the request and, where they need
 * them, identifiers that stand beside the request, such as the session and the participant. Small
 * helpers bring the protocol's bigints, bytes and timestamps to a form comparable with the
 * request's, and lists are compared pair by pair. A malformed content reference throws if it's the
 * request's, but counts as a mismatch if it's the command's.
 */
import type { Timestamp } from '@bufbuild/protobuf/wkt'
import * as protocol from '@quillstead/agent-protocol/runtime'
import { bytesToHex } from '@quillstead/types/digests'
import { sameId } from './command-comparisons.ts'
import {
  type NormalizedContentRef,
  normalizedContentRef,
  normalizedWireContentRef,
  sameContentRef,
  type WireContentRef,
} from './content-references.ts'
import { write } from './prepared-commands.ts'
import { isDateTime, isRecord, type ProductRequest, type WireId } from './primitives.ts'

/**
 * What prepared commands for resources and file edits must echo of their requests. What a request lacks matches
 * nothing, unless a comparison says that it's optional.
 */

export const PREPARED_RESOURCE_WRITES = {
  mutateResourceNode: write(
    protocol.MutateResourceNodeCommandSchema,
    (command, request) =>
      sameId(command.changeSetId, request.change_set_id) &&
      command.operation === MUTATION_KINDS.get(request.operation) &&
      sameNumber(command.expectedRevision, request.expected_revision) &&
      sameId(command.nodeId, request.node_id) &&
      optionalWireIdMatches(command.parentNodeId, request.parent_node_id) &&
      optionalWireIdMatches(command.fileArtifactId, request.file_artifact_id) &&
      command.name === (request.name ?? '') &&
      command.sortKey === (request.sort_key ?? ''),
  ),

  createResourceFile: write(protocol.CreateResourceFileCommandSchema, (command, request, { participantId }) => {
    // Normalised out here and not within wireContentRefMatches, whose catch would turn a malformed
    // reference in the request into a mere mismatch and hide the reason.
    const contentRef = normalizedContentRef(request.content_ref)
    return (
      sameId(command.changeSetId, request.change_set_id) &&
      sameNumber(command.expectedRevision, request.expected_revision) &&
      isNewNode(command, request) &&
      sameId(command.artifactId, request.artifact_id) &&
      sameId(command.artifactVersionId, request.artifact_version_id) &&
      sameId(command.participantId, participantId) &&
      wireContentRefMatches(command.contentRef, contentRef)
    )
  }),

  commitResourceChangeSet: write(
    protocol.CommitResourceChangeSetCommandSchema,
    (command, request, { participantId }) =>
      sameId(command.changeSetId, request.change_set_id) &&
      sameNumber(command.expectedRevision, request.expected_revision) &&
      eachMatches(command.mutations, request.mutations, (mutation, expected) =>
        preparedResourceChangeSetMutationMatches(mutation, expected, participantId),
      ),
  ),

  beginFileEdit: write(
    protocol.BeginFileEditCommandSchema,
    (command, request) =>
      sameId(command.sessionId, request.session_id) &&
      sameId(command.fileNodeId, request.file_node_id) &&
      sameNumber(command.baseVersion, request.base_version) &&
      command.formatAdapter === request.format_adapter &&
      wireTimestampMatches(command.expiresAt, request.expires_at),
  ),

  applyFileEdits: write(
    protocol.ApplyFileEditsCommandSchema,
    (command, request, { ids }) =>
      sameId(command.sessionId, ids.sessionId) &&
      sameId(command.operationId, request.operation_id) &&
      sameNumber(command.expectedSessionRevision, request.expected_session_revision) &&
      sameNumber(command.expectedSequence, request.expected_sequence) &&
      eachMatches(command.operations, request.operations, preparedTextEditOperationMatches),
  ),

  finalizeFileEdit: write(
    protocol.FinalizeFileEditCommandSchema,
    (command, request, { ids, participantId }) =>
      sameId(command.sessionId, ids.sessionId) &&
      sameId(command.artifactVersionId, request.artifact_version_id) &&
      sameId(command.committedBy, participantId) &&
      sameNumber(command.expectedSessionRevision, request.expected_session_revision),
  ),

  abortFileEdit: write(
    protocol.AbortFileEditCommandSchema,
    (command, request, { ids }) =>
      sameId(command.sessionId, ids.sessionId) &&
      sameNumber(command.expectedSessionRevision, request.expected_session_revision),
  ),
}

/** Change sets know other words: they create files and publish edits. */
const MUTATION_KINDS: ReadonlyMap<unknown, protocol.ResourceMutationKind> = new Map([
  ['create_folder', protocol.ResourceMutationKind.CREATE_FOLDER],
  ['link_file', protocol.ResourceMutationKind.LINK_FILE],
  ['rename', protocol.ResourceMutationKind.RENAME],
  ['move', protocol.ResourceMutationKind.MOVE],
  ['trash', protocol.ResourceMutationKind.TRASH],
  ['restore', protocol.ResourceMutationKind.RESTORE],
])

/**
 * Compares one step of a change set. The participant comes from beside the request, so a step that
 * creates a file or publishes an edit can't name another committer; without a participant, such a
 * step matches nothing.
 */
function preparedResourceChangeSetMutationMatches(
  { mutationKey, mutation }: protocol.ResourceChangeSetMutation,
  expected: ProductRequest,
  participantId: string | undefined,
): boolean {
  // The case has to agree with the requested operation before the switch, since the branches
  // compare only the fields of their own case. A request to 'trash' thus can't be met by a
  // 'rename' of the same node.
  if (mutationKey !== expected.mutation_key || CHANGE_SET_CASES.get(expected.operation) !== mutation.case) return false
  switch (mutation.case) {
    case 'createFolder':
      return isNewNode(mutation.value, expected)
    case 'createFile': {
      const { artifactId, artifactVersionId, committedBy, contentRef } = mutation.value
      const expectedRef = normalizedContentRef(expected.content_ref)
      return (
        isNewNode(mutation.value, expected) &&
        sameId(artifactId, expected.artifact_id) &&
        sameId(artifactVersionId, expected.artifact_version_id) &&
        sameId(committedBy, participantId) &&
        wireContentRefMatches(contentRef, expectedRef)
      )
    }
    case 'publishEdit': {
      // The rest, made, holds what the edit brings forth: the new version's id and who commits it.
      const { commandId, sessionId, expectedSessionRevision, expectedFileVersion, ...made } = mutation.value
      return (
        sameId(commandId, expected.command_id) &&
        sameId(sessionId, expected.session_id) &&
        sameNumber(expectedSessionRevision, expected.expected_session_revision) &&
        sameNumber(expectedFileVersion, expected.expected_file_version) &&
        sameId(made.artifactVersionId, expected.artifact_version_id) &&
        sameId(made.committedBy, participantId)
      )
    }
    case 'rename':
      return sameId(mutation.value.nodeId, expected.node_id) && mutation.value.name === expected.name
    case 'trash':
      return sameId(mutation.value.nodeId, expected.node_id)
    case 'move':
    case 'restore': {
      // Moving and restoring have the same fields. The parent may be absent on both sides, but the
      // name must be in the request, as undefined equals no text.
      const { nodeId, targetParentNodeId, name } = mutation.value
      return (
        sameId(nodeId, expected.node_id) &&
        optionalWireIdMatches(targetParentNodeId, expected.target_parent_node_id) &&
        name === expected.name
      )
    }
    // An unknown operation finds undefined in the map, and an empty mutation has undefined as its
    // case. The two agree in the test above, so they have to be turned down here.
    default:
      return false
  }
}

/**
 * From the request's words to the protocol's case names. A Map with unknown keys can be asked for
 * any value that a request holds, and has no inherited entries, as a plain object would for
 * 'constructor'.
 */
const CHANGE_SET_CASES: ReadonlyMap<unknown, protocol.ResourceChangeSetMutation['mutation']['case']> = new Map([
  ['create_folder', 'createFolder'],
  ['create_file', 'createFile'],
  ['publish_edit', 'publishEdit'],
  ['rename', 'rename'],
  ['move', 'move'],
  ['trash', 'trash'],
  ['restore', 'restore'],
])

function preparedTextEditOperationMatches(
  { operation }: protocol.TextEditOperation,
  expected: ProductRequest,
): boolean {
  // The request's words are the protocol's case names here, so no map is needed. Without the test
  // for undefined, an empty operation would match a request that names none, and the reading of
  // its value below would throw.
  if (operation.case === undefined || operation.case !== expected.operation) return false
  if (operation.case === 'insert') {
    const { byteOffset, expectedBefore, expectedAfter, text } = operation.value
    return (
      sameNumber(byteOffset, expected.byte_offset) &&
      optionalWireSha256Matches(expectedBefore, expected.expected_before) &&
      optionalWireSha256Matches(expectedAfter, expected.expected_after) &&
      text === expected.text
    )
  }
  // What is left works on a range of bytes. A deletion has no text to compare; otherwise the text
  // must be the request's, down to the character.
  const { startByte, endByte, expectedSha256 } = operation.value
  return (
    sameNumber(startByte, expected.start_byte) &&
    sameNumber(endByte, expected.end_byte) &&
    optionalWireSha256Matches(expectedSha256, expected.expected_sha256) &&
    (operation.case === 'delete' || operation.value.text === expected.text)
  )
}

type NewNode = Pick<protocol.CreateResourceFileCommand, 'nodeId' | 'parentNodeId' | 'name' | 'sortKey'>

/**
 * Only the parent is optional. Name and sort key must be in the request, unlike in
 * mutateResourceNode, where a missing one stands for the empty text.
 */
function isNewNode({ nodeId, parentNodeId, name, sortKey }: NewNode, expected: ProductRequest): boolean {
  return (
    sameId(nodeId, expected.node_id) &&
    optionalWireIdMatches(parentNodeId, expected.parent_node_id) &&
    name === expected.name &&
    sortKey === expected.sort_key
  )
}

function eachMatches<Item>(
  items: readonly Item[],
  expected: unknown,
  matches: (item: Item, expected: ProductRequest) => boolean,
): boolean {
  // The length is tested first, since every looks only at the command's items and would miss
  // further ones in the request. Two empty lists match.
  if (!Array.isArray(expected) || items.length !== expected.length) return false
  return items.every((item, index) => {
    const request: unknown = expected[index]
    // Tested before matches is called, which may then read fields without a check of its own. A
    // null in the request's list gives false and doesn't throw.
    return isRecord(request) && matches(item, request)
  })
}

/** Requests carry these numbers in decimal digits. */
function sameNumber(value: bigint, expected: unknown): boolean {
  // 7n matches '7', but neither the number 7 nor '07'. A missing number never matches, not even
  // 0n.
  return String(value) === expected
}

/** Here an identifier without text is none. */
function optionalWireIdMatches(id: WireId | undefined, expected: unknown): boolean {
  // An absent identifier and one with the text '' both become undefined and match a request that
  // leaves the field out. A request with null or '' matches neither.
  return (id?.value || undefined) === expected
}

function optionalWireSha256Matches(digest: { value: Uint8Array } | undefined, expected: unknown): boolean {
  // An absent digest gives the empty text, and so does a request that has none or null. If only
  // one side has a digest, they differ.
  return bytesToHex(digest?.value ?? new Uint8Array()) === (expected ?? '')
}

/** To the millisecond. */
function wireTimestampMatches(time: Timestamp | undefined, expected: unknown): boolean {
  if (!time || !isDateTime(expected)) return false
  // Whole milliseconds on both sides: 10 seconds and 250,999,999 nanoseconds give 10250, which
  // equals 1970-01-01T00:00:10.250Z. Without cutting off the rest, finer nanoseconds could never
  // match.
  return Number(time.seconds) * 1000 + Math.trunc(time.nanos / 1_000_000) === Date.parse(expected)
}

function wireContentRefMatches(reference: WireContentRef | undefined, expected: NormalizedContentRef): boolean {
  // The expected reference is already normalised, so what is caught here stems from the command's
  // side: a reference that is absent or malformed is a mismatch like any other.
  try {
    return sameContentRef(normalizedWireContentRef(reference), expected)
  } catch {
    return false
  }
}
