/*
 * Encodes replies about resources and file edits and checks the exact records that the decoders
 * make of them. Strict comparison also fixes which keys are left out, and that 64-bit numbers come
 * out as decimal strings. A shared node and its expected record serve the page and both kinds of
 * change receipt. Refusals are compared by field name, often with a second fault present, to
 * settle which check comes first.
 */
import {
  EditCheckpointResponseSchema,
  EditTerminalResponseSchema,
  FileEditSessionViewSchema,
  FileEditState,
  ListResourceChildrenResponseSchema,
  ResourceChangeSetResponseSchema,
  ResourceMutationResponseSchema,
  ResourceNodeKind,
  ResourceNodeLifecycle,
} from '@quillstead/agent-protocol/runtime'
import { describe, expect, it, test } from 'vitest'
import { content, contentRecord, encode, id, refusedField, TIME, TIME_TEXT, uuid } from './messages.fixture.ts'
import {
  decodeEditCheckpointReceipt,
  decodeEditTerminalReceipt,
  decodeFileEditSession,
  decodeResourceChangeSetReceipt,
  decodeResourceMutationReceipt,
  decodeResourcePage,
} from './resources.ts'

const schema_version = 'quillstead.product.agent.v1'
/**
 * The parent has an empty identifier, and the expected record has no parent key, so empty counts
 * as absent. The unset revision and sort key, by contrast, come out as "0" and an empty string.
 */
const node = {
  nodeId: id(1),
  parentNodeId: { value: '' },
  name: 'Notes',
  kind: ResourceNodeKind.FOLDER,
  lifecycle: ResourceNodeLifecycle.TRASHED,
  actorPrincipalId: id(2),
  createdAt: TIME,
  updatedAt: TIME,
}
const nodeRecord = {
  node_id: uuid(1),
  is_result: false,
  name: 'Notes',
  kind: 'folder',
  lifecycle: 'trashed',
  sort_key: '',
  actor_principal_id: uuid(2),
  created_at: TIME_TEXT,
  updated_at: TIME_TEXT,
  revision: '0',
}

describe('a page of resources', () => {
  const decode = (page: object) =>
    decodeResourcePage(encode(ListResourceChildrenResponseSchema, { projectId: id(3), nodes: [node], ...page }))

  it('belongs to a project or to a conversation', () => {
    const record = { schema_version, revision: '0', nodes: [nodeRecord] }
    expect(decode({})).toStrictEqual({ ...record, project_id: uuid(3) })
    // An empty project identifier counts as absent too, so the conversation is the only scope. The
    // offset 0 has to survive, which a plain truthiness test would lose.
    expect(decode({ projectId: { value: '' }, conversationScopeId: id(4), nextOffset: 0 })).toStrictEqual({
      ...record,
      conversation_scope_id: uuid(4),
      next_offset: 0,
    })
  })

  // A page needs exactly one scope, so both and neither are refused. The first two rows also carry
  // an empty node, which shows that the scope is checked before the nodes. Kind is judged before
  // lifecycle, and both before the missing node identifier.
  test.each([
    [{ conversationScopeId: id(4), nodes: [{}] }, 'Resource scope authority'],
    [{ projectId: undefined, nodes: [{}] }, 'Resource scope authority'],
    [{ nodes: [{ ...node, kind: 0, lifecycle: 0, nodeId: undefined }] }, 'Resource node kind'],
    [{ nodes: [{ ...node, lifecycle: 3, nodeId: undefined }] }, 'Resource node lifecycle'],
    [{ nodes: [{ ...node, name: '' }] }, 'Resource name'],
  ])('with %o is refused', (page, field) => {
    expect(refusedField(() => decode(page))).toBe(field)
  })
})

it('reads the receipt for a change of one resource', () => {
  const receipt = { node, projectId: id(3), previousRevision: 4n, revision: 5n, duplicate: true }
  expect(decodeResourceMutationReceipt(encode(ResourceMutationResponseSchema, receipt))).toStrictEqual({
    schema_version,
    node: nodeRecord,
    project_id: uuid(3),
    previous_revision: '4',
    revision: '5',
    duplicate: true,
  })
  // Lacks the node as well as both scopes, and the scope is named first.
  const withoutBoth = encode(ResourceMutationResponseSchema, {})
  expect(refusedField(() => decodeResourceMutationReceipt(withoutBoth))).toBe('Resource scope authority')
})

it('reads the receipt for a change of several resources', () => {
  // The mutation is spread last, so a test can add fields or take the node away with undefined.
  const decode = (mutation: object) => {
    const mutations = [{ mutationKey: 'm1', node, ...mutation }]
    return decodeResourceChangeSetReceipt(encode(ResourceChangeSetResponseSchema, { projectId: id(3), mutations }))
  }
  // Without a version the two version keys are missing from the record, not undefined.
  expect(decode({}).mutations).toStrictEqual([{ mutation_key: 'm1', node: nodeRecord }])
  expect(decode({ artifactVersionId: id(6), fileVersion: 7n }).mutations[0]).toMatchObject({
    artifact_version_id: uuid(6),
    file_version: '7',
  })
  // Zero that was sent is not the same as a field left out: it is refused, because file versions
  // start above zero.
  expect(refusedField(() => decode({ fileVersion: 0n }))).toBe('Resource file version')
  expect(refusedField(() => decode({ node: undefined }))).toBe('Resource mutation node')
})

describe('a file that is being edited', () => {
  const view = {
    sessionId: id(1),
    fileNodeId: id(2),
    fileArtifactId: id(3),
    baseVersion: 4n,
    state: FileEditState.OPEN,
    nextSequence: 5n,
    checkpointRef: content(6),
    formatAdapter: 'text',
    expiresAt: TIME,
    conversationScopeId: id(7),
  }
  // Starts from a complete session, so each case below differs from a valid one only in the fields
  // it names.
  const decode = (part: object) => decodeFileEditSession(encode(FileEditSessionViewSchema, { ...view, ...part }))

  it('has a checkpoint to go on from', () => {
    // The session revision is not set in the view and comes out as "0", whereas a next sequence of
    // 0 is refused below.
    expect(decode({})).toStrictEqual({
      schema_version,
      session_id: uuid(1),
      file_node_id: uuid(2),
      file_artifact_id: uuid(3),
      base_version: '4',
      state: 'open',
      session_revision: '0',
      next_sequence: '5',
      checkpoint_ref: contentRecord(6),
      format_adapter: 'text',
      expires_at: TIME_TEXT,
      conversation_scope_id: uuid(7),
    })
  })

  // The first row lacks scope and session identifier together, and the scope decides the refusal.
  // A session without a checkpoint is refused, since an editor would have no content to resume
  // from.
  test.each([
    [{ conversationScopeId: undefined, sessionId: undefined }, 'Resource scope authority'],
    [{ nextSequence: 0n }, 'File Edit next sequence'],
    [{ checkpointRef: undefined }, 'File Edit checkpoint'],
  ])('is refused with %o', (part, field) => {
    expect(refusedField(() => decode(part))).toBe(field)
  })

  it('gives a receipt for each operation and for its end', () => {
    const operation = { sessionId: id(1), operationId: id(8), sequence: 5n }
    // The operation took sequence 5, so the receipt names 6 as the next one.
    const checkpoint = { ...operation, nextSequence: 6n, checkpointRef: content(6) }
    expect(decodeEditCheckpointReceipt(encode(EditCheckpointResponseSchema, checkpoint))).toStrictEqual({
      schema_version,
      session_id: uuid(1),
      operation_id: uuid(8),
      sequence: '5',
      session_revision: '0',
      next_sequence: '6',
      checkpoint_ref: contentRecord(6),
      duplicate: false,
    })
    // State 3 is the one that reads as "committed", and a state given in the part overrides it.
    const end = (part: object) =>
      decodeEditTerminalReceipt(encode(EditTerminalResponseSchema, { sessionId: id(1), state: 3, ...part }))
    const record = { schema_version, session_id: uuid(1), state: 'committed', session_revision: '0', duplicate: false }
    // A receipt without an artifact version or a file version is valid, and then has neither key.
    expect(end({})).toStrictEqual(record)
    expect(end({ artifactVersionId: id(9), fileVersion: 2n })).toStrictEqual({
      ...record,
      artifact_version_id: uuid(9),
      file_version: '2',
    })
    // A state number without a known name is refused instead of being passed on.
    expect(refusedField(() => end({ state: 7 }))).toBe('File Edit state')
    expect(refusedField(() => end({ fileVersion: 0n }))).toBe('File version')
  })
})
