/*
 * Turns the snake_case requests for resource writes and file edits into the camelCase fields of
 * protocol commands. Each entry of the table hands `plan` a message schema together with a
 * function that builds the fields, passing values through converters such as `id`, `u64` and
 * `digest`. Some of these functions take a second argument, from which the participant or the
 * session comes instead of from the request. The helpers at the end build the parts that several
 * commands share and choose the variant of a mutation or a text edit. Nothing here keeps state
 * between calls.
 */
import * as protocol from '@quillstead/agent-protocol/runtime'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { contentRef, dateTime, digest, type Fields, id, list, u64 } from './command-fields.ts'
import { plan } from './conversation-commands.ts'

/**
 * A single node write states its kind as an enum value, while a change set states it as the case
 * of a variant: `rename` becomes `RENAME` here and `case: 'rename'` in `changeSetMutation`. The
 * two sets differ, too: `link_file` exists only here, `create_file` and `publish_edit` only there.
 */
export const NODE_OPERATIONS: Readonly<Record<string, protocol.ResourceMutationKind>> = {
  create_folder: protocol.ResourceMutationKind.CREATE_FOLDER,
  link_file: protocol.ResourceMutationKind.LINK_FILE,
  rename: protocol.ResourceMutationKind.RENAME,
  move: protocol.ResourceMutationKind.MOVE,
  trash: protocol.ResourceMutationKind.TRASH,
  restore: protocol.ResourceMutationKind.RESTORE,
}

/** The seven writes of resources and file edits. */
export const RESOURCE_COMMANDS = {
  mutateResourceNode: plan(protocol.MutateResourceNodeCommandSchema, (request) => ({
    changeSetId: id(request.change_set_id),
    operation: NODE_OPERATIONS[textOrEmpty(request.operation)],
    expectedRevision: u64(request.expected_revision),
    ...placedNode(request),
    fileArtifactId: id(request.file_artifact_id),
  })),

  createResourceFile: plan(protocol.CreateResourceFileCommandSchema, (request, { participantId }) => ({
    changeSetId: id(request.change_set_id),
    expectedRevision: u64(request.expected_revision),
    ...placedNode(request),
    ...newArtifact(request),
    participantId: id(participantId),
  })),

  commitResourceChangeSet: plan(protocol.CommitResourceChangeSetCommandSchema, (request, { participantId }) => ({
    changeSetId: id(request.change_set_id),
    expectedRevision: u64(request.expected_revision),
    mutations: list(request.mutations, (mutation) => ({
      mutationKey: textOrEmpty(mutation.mutation_key),
      mutation: changeSetMutation(mutation, id(participantId)),
    })),
  })),

  beginFileEdit: plan(protocol.BeginFileEditCommandSchema, (request) => ({
    sessionId: id(request.session_id),
    fileNodeId: id(request.file_node_id),
    baseVersion: u64(request.base_version),
    formatAdapter: textOrEmpty(request.format_adapter),
    expiresAt: dateTime(request.expires_at),
  })),

  applyFileEdits: plan(protocol.ApplyFileEditsCommandSchema, (request, { sessionId }) => ({
    sessionId: id(sessionId),
    operationId: id(request.operation_id),
    expectedSessionRevision: u64(request.expected_session_revision),
    expectedSequence: u64(request.expected_sequence),
    operations: list(request.operations, (operation) => ({ operation: textEdit(operation) })),
  })),

  finalizeFileEdit: plan(protocol.FinalizeFileEditCommandSchema, (request, { sessionId, participantId }) => ({
    sessionId: id(sessionId),
    artifactVersionId: id(request.artifact_version_id),
    committedBy: id(participantId),
    expectedSessionRevision: u64(request.expected_session_revision),
  })),

  abortFileEdit: plan(protocol.AbortFileEditCommandSchema, (request, { sessionId }) => ({
    sessionId: id(sessionId),
    expectedSessionRevision: u64(request.expected_session_revision),
  })),
}

/**
 * The result is spread flat into several messages, so its keys have to be field names in each of
 * them. The parent is read from `parent_node_id`; moving and restoring in a change set read
 * `target_parent_node_id` instead.
 */
function placedNode(request: Fields) {
  return {
    nodeId: id(request.node_id),
    parentNodeId: id(request.parent_node_id),
    name: textOrEmpty(request.name),
    sortKey: textOrEmpty(request.sort_key),
  }
}

/**
 * Both ids come from the request and none is made here. The keys don't overlap with those of
 * `placedNode`, so the order of the two spreads doesn't matter.
 */
function newArtifact(request: Fields) {
  return {
    artifactId: id(request.artifact_id),
    artifactVersionId: id(request.artifact_version_id),
    contentRef: contentRef(request.content_ref),
  }
}

type Participant = ReturnType<typeof id>

/** An operation that nobody knows gives none. The port has refused it before. */
function changeSetMutation(request: Fields, committedBy: Participant) {
  // These three are read for every operation, even for `publish_edit`, which uses none of them.
  const nodeId = id(request.node_id)
  const name = textOrEmpty(request.name)
  const targetParentNodeId = id(request.target_parent_node_id)
  switch (request.operation) {
    case 'create_folder':
      // `as const` keeps the case a literal type, so that the compiler ties each case to its own
      // value.
      return { case: 'createFolder', value: placedNode(request) } as const
    case 'create_file':
      // The committer is the participant given for the whole change set, so a mutation can't name
      // another one.
      return { case: 'createFile', value: { ...placedNode(request), ...newArtifact(request), committedBy } } as const
    case 'publish_edit':
      // Two expectations of its own travel with it, the session's revision and the file's version,
      // besides the expected revision of the change set around it.
      return {
        case: 'publishEdit',
        value: {
          commandId: id(request.command_id),
          sessionId: id(request.session_id),
          expectedSessionRevision: u64(request.expected_session_revision),
          expectedFileVersion: u64(request.expected_file_version),
          artifactVersionId: id(request.artifact_version_id),
          committedBy,
        },
      } as const
    case 'rename':
      return { case: 'rename', value: { nodeId, name } } as const
    case 'move':
      // A move carries a name along with the new parent, whereas a rename drops any parent that
      // the request gives.
      return { case: 'move', value: { nodeId, name, targetParentNodeId } } as const
    case 'trash':
      return { case: 'trash', value: { nodeId } } as const
    case 'restore':
      return { case: 'restore', value: { nodeId, name, targetParentNodeId } } as const
    default:
      return undefined
  }
}

function textEdit(request: Fields) {
  // A function, so that the range is read only for the operations that have one: an insert has a
  // single offset.
  const range = () => ({
    startByte: u64(request.start_byte),
    endByte: u64(request.end_byte),
    expectedSha256: digest(request.expected_sha256),
  })
  switch (request.operation) {
    case 'insert':
      // An insert covers no existing bytes, so instead of a range with one digest it carries an
      // offset with two.
      return {
        case: 'insert',
        value: {
          byteOffset: u64(request.byte_offset),
          expectedBefore: digest(request.expected_before),
          expectedAfter: digest(request.expected_after),
          text: textOrEmpty(request.text),
        },
      } as const
    case 'replace':
      return { case: 'replace', value: { ...range(), text: textOrEmpty(request.text) } } as const
    case 'delete':
      // The bare range: a text in the request is left out.
      return { case: 'delete', value: range() } as const
    default:
      // The caller wraps this, so the entry becomes `{ operation: undefined }`.
      return undefined
  }
}
