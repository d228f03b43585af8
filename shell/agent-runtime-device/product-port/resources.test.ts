/*
 * Checks the resource writes and reads of the product port against mocked device handlers. A table
 * gives, for each write, a call, a reply that must be accepted and altered replies that must be
 * refused with a code. The write helper runs one call and reports its outcome and whether the
 * handler ran, which tells a refusal before execution from one after it. A second table holds
 * requests that must fail before the handler runs. The last tests cover listing children and
 * resuming an edit, which take no idempotency key.
 */
import type { Message } from '@bufbuild/protobuf'
import type { CallContext, DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { FileEditState, ResourceNodeKind, ResourceNodeLifecycle } from '@quillstead/agent-protocol/runtime'
import { content, id, TIME, TIME_TEXT, uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { describe, expect, test, vi } from 'vitest'
import { unnoticedChanges } from './altered-commands.fixture.ts'
import { type AlterCommand, CONVERSATION, conversationReply, createTestPort, PRINCIPAL } from './port.fixture.ts'
import type { RuntimeProductPort } from './runtime-product-port.ts'

const content_ref = { content_id: uuid(9), media_type: 'text/plain', byte_length: '5', sha256: 'ab'.repeat(32) }
const digest = 'cd'.repeat(32)
const head = { schema_version: 'quillstead.product.agent.v1' }
const change = { ...head, change_set_id: uuid(10), expected_revision: '3', node_id: uuid(11) }
const place = { parent_node_id: uuid(12), name: 'Notes', sort_key: 'a' }
const newFile = { artifact_id: uuid(13), artifact_version_id: uuid(14), content_ref }
const SESSION = uuid(20)

const scope = { conversationScopeId: { value: CONVERSATION } }
/**
 * One node answers both mutateResourceNode and createResourceFile: its ids 11 and 13 are the
 * node_id in change and the artifact_id in newFile. Changing 11 here breaks the accepted reply of
 * both, changing 13 that of the file creation.
 */
const node = {
  nodeId: id(11),
  name: 'Notes',
  kind: ResourceNodeKind.FILE,
  lifecycle: ResourceNodeLifecycle.ACTIVE,
  fileArtifactId: id(13),
  sortKey: 'a',
  actorPrincipalId: { value: PRINCIPAL },
  createdAt: TIME,
  updatedAt: TIME,
  revision: 4n,
}
const mutated = { ...scope, node, previousRevision: 3n, revision: 4n }
const session = {
  ...scope,
  sessionId: { value: SESSION },
  fileNodeId: id(11),
  fileArtifactId: id(13),
  baseVersion: 1n,
  state: FileEditState.OPEN,
  sessionRevision: 1n,
  nextSequence: 1n,
  checkpointRef: content(9),
  formatAdapter: 'text',
  expiresAt: TIME,
}
const checkpoint = {
  sessionId: { value: SESSION },
  operationId: id(21),
  sequence: 1n,
  sessionRevision: 2n,
  nextSequence: 2n,
  checkpointRef: content(9),
}
const ended = { sessionId: { value: SESSION }, state: FileEditState.CONFLICTED, sessionRevision: 3n }

const key = (mutation_key: string) => ({ mutation_key })
const mutations = [
  { ...key('a'), operation: 'create_folder', node_id: uuid(11), ...place },
  { ...key('b'), operation: 'create_file', node_id: uuid(15), ...place, ...newFile },
  {
    ...key('c'),
    operation: 'publish_edit',
    command_id: uuid(16),
    session_id: SESSION,
    expected_session_revision: '2',
    expected_file_version: '1',
    artifact_version_id: uuid(17),
  },
  { ...key('d'), operation: 'rename', node_id: uuid(11), name: 'Plans' },
  { ...key('e'), operation: 'move', node_id: uuid(11), target_parent_node_id: uuid(12), name: 'Plans' },
  { ...key('f'), operation: 'trash', node_id: uuid(11) },
  { ...key('g'), operation: 'restore', node_id: uuid(11), target_parent_node_id: uuid(12), name: 'Plans' },
]
/**
 * Built from the requested mutations so that keys, nodes and order agree. The publish_edit names
 * no node, so its reply gets the unrelated node 99 and must still be accepted. Only create_file
 * and publish_edit have an artifact_version_id; for the other five the spread of false adds
 * nothing.
 */
const changeSet = {
  ...scope,
  previousRevision: 3n,
  revision: 4n,
  mutations: mutations.map((mutation) => ({
    mutationKey: mutation.mutation_key,
    node: { ...node, nodeId: { value: 'node_id' in mutation ? mutation.node_id : uuid(99) } },
    ...('artifact_version_id' in mutation && { artifactVersionId: { value: mutation.artifact_version_id } }),
  })),
}
const [first, second, ...others] = changeSet.mutations

interface Write {
  call: [keyof RuntimeProductPort, ...unknown[]]
  reply: object
  refuses: [reply: object, code: string][]
}

/**
 * The order matters: the first two entries are picked out by position further down as the requests
 * for mutateResourceNode and createResourceFile, so new entries belong after them.
 */
const WRITES: Write[] = [
  {
    call: [
      'mutateResourceNode',
      CONVERSATION,
      { ...change, ...place, operation: 'link_file', file_artifact_id: uuid(13) },
    ],
    reply: mutated,
    refuses: [
      [{ ...mutated, node: { ...node, nodeId: id(99) } }, 'RESOURCE_RESPONSE_IDENTITY_MISMATCH'],
      [{ ...mutated, conversationScopeId: id(99) }, 'RESOURCE_SCOPE_AUTHORITY_MISMATCH'],
      [{ ...mutated, conversationScopeId: undefined, projectId: id(99) }, 'RESOURCE_SCOPE_AUTHORITY_MISMATCH'],
    ],
  },
  {
    call: ['createResourceFile', CONVERSATION, { ...change, ...place, ...newFile }],
    reply: mutated,
    refuses: [[{ ...mutated, node: { ...node, fileArtifactId: id(99) } }, 'RESOURCE_RESPONSE_IDENTITY_MISMATCH']],
  },
  {
    call: ['commitResourceChangeSet', CONVERSATION, { ...change, node_id: undefined, mutations }],
    reply: changeSet,
    refuses: [
      [{ ...changeSet, mutations: [second, first, ...others] }, 'RESOURCE_RESPONSE_IDENTITY_MISMATCH'],
      [{ ...changeSet, mutations: [first, second] }, 'RESOURCE_RESPONSE_IDENTITY_MISMATCH'],
      [
        { ...changeSet, mutations: [first, { ...second, artifactVersionId: id(99) }, ...others] },
        'RESOURCE_RESPONSE_IDENTITY_MISMATCH',
      ],
    ],
  },
  {
    call: [
      'beginFileEdit',
      CONVERSATION,
      {
        ...head,
        session_id: SESSION,
        file_node_id: uuid(11),
        base_version: '1',
        format_adapter: 'text',
        expires_at: TIME_TEXT,
      },
    ],
    reply: session,
    refuses: [
      [{ ...session, formatAdapter: 'markdown' }, 'FILE_EDIT_RESPONSE_IDENTITY_MISMATCH'],
      [{ ...session, conversationScopeId: id(99) }, 'RESOURCE_SCOPE_AUTHORITY_MISMATCH'],
    ],
  },
  {
    call: [
      'applyFileEdits',
      CONVERSATION,
      SESSION,
      {
        ...head,
        operation_id: uuid(21),
        expected_session_revision: '1',
        expected_sequence: '1',
        operations: [
          { operation: 'insert', byte_offset: '0', expected_before: digest, expected_after: digest, text: 'Hi' },
          { operation: 'replace', start_byte: '0', end_byte: '2', expected_sha256: digest, text: 'Ho' },
          { operation: 'delete', start_byte: '0', end_byte: '2', expected_sha256: digest },
        ],
      },
    ],
    reply: checkpoint,
    refuses: [
      [{ ...checkpoint, sessionId: id(99) }, 'FILE_EDIT_RESPONSE_IDENTITY_MISMATCH'],
      [{ ...checkpoint, operationId: id(99) }, 'FILE_EDIT_RESPONSE_IDENTITY_MISMATCH'],
    ],
  },
  {
    call: [
      'finalizeFileEdit',
      CONVERSATION,
      SESSION,
      { ...head, artifact_version_id: uuid(14), expected_session_revision: '2' },
    ],
    reply: ended,
    refuses: [[{ ...ended, sessionId: id(99) }, 'FILE_EDIT_RESPONSE_IDENTITY_MISMATCH']],
  },
  {
    call: ['abortFileEdit', CONVERSATION, SESSION, { ...head, expected_session_revision: '2' }],
    reply: ended,
    refuses: [],
  },
]

/**
 * Gives the test port one handler for the operation under test, which answers with the given
 * reply. A rejection is caught and returned as the outcome, so a test can match a receipt or an
 * error code in the same way.
 */
async function write([operation, ...args]: Write['call'], reply: object, alter?: AlterCommand) {
  const executed = vi.fn((_command: Message, _call: CallContext) => reply)
  const port = createTestPort({ [operation]: executed } as DeviceHandlers, { alter })
  const call = port[operation] as (...args: unknown[]) => Promise<unknown>
  // The method is called with the port as its this, which taking it off the port by name would
  // lose. 'key' goes last because each write takes its idempotency key as the final argument.
  const outcome = await call.call(port, ...args, 'key').catch((error: unknown) => error)
  return { outcome, isExecuted: executed.mock.calls.length > 0, executed }
}

describe.each(WRITES)('$call.0', ({ call, reply, refuses }) => {
  test('reaches the device only as it was asked for', async () => {
    const { outcome, executed } = await write(call, reply)
    expect(outcome).toMatchObject(head)
    // The first recorded call shows what reached the device. That command is then handed to
    // unnoticedChanges with a way to repeat the same write under an alteration, and the empty list
    // means that none was left unnoticed.
    const [command, { idempotencyKey }] = executed.mock.calls[0]!
    expect(idempotencyKey).toBe('key')
    expect(await unnoticedChanges(command, (alter) => write(call, reply, alter))).toEqual([])
  })

  // For abortFileEdit the list is empty, so no test is made there. It shares endFileEdit with
  // finalizeFileEdit, whose entry covers a foreign session id.
  test.each(refuses)('refuses the reply %#', async (altered, code) => {
    expect((await write(call, altered)).outcome).toMatchObject({ code })
  })
})

const MISMATCH = 'PREPARED_DEVICE_COMMAND_IDENTITY_MISMATCH'
const [mutate, create] = WRITES.map(({ call }) => call[2] as object)
/**
 * This is change without its node_id, since in a change set the nodes are named by the single
 * mutations.
 */
const setHead = { ...head, change_set_id: uuid(10), expected_revision: '3' }
const rename = { ...key('d'), operation: 'rename', node_id: uuid(11), name: 'Plans' }
const editHead = { ...head, operation_id: uuid(21), expected_session_revision: '1', expected_sequence: '1' }
const insert = { operation: 'insert', byte_offset: '0', text: 'Hi' }

// The rows also fix which complaint wins. Where both ids of abortFileEdit are bad, the code is
// that of the conversation, and a bad session id is reported although head lacks the
// expected_session_revision. A missing mutation list yields the mismatch code, while the row with
// an empty one yields INVALID_RESOURCE_CHANGE_SET.
test.each<[string, Write['call']]>([
  ['INVALID_RESOURCE_MUTATION', ['mutateResourceNode', CONVERSATION, { ...mutate, schema_version: undefined }]],
  // A word of change sets.
  [MISMATCH, ['mutateResourceNode', CONVERSATION, { ...mutate, operation: 'create_file' }]],
  [MISMATCH, ['mutateResourceNode', CONVERSATION, { ...mutate, expected_revision: undefined }]],
  [MISMATCH, ['createResourceFile', CONVERSATION, { ...create, name: undefined }]],
  [MISMATCH, ['mutateResourceNode', CONVERSATION, { ...mutate, name: 5 }]],
  [MISMATCH, ['commitResourceChangeSet', CONVERSATION, { ...setHead, mutations: [{ ...rename, name: undefined }] }]],
  [MISMATCH, ['commitResourceChangeSet', CONVERSATION, { ...setHead, mutations: [{ ...rename, operation: 'link' }] }]],
  [MISMATCH, ['commitResourceChangeSet', CONVERSATION, setHead]],
  [MISMATCH, ['applyFileEdits', CONVERSATION, SESSION, { ...editHead, operations: [{ ...insert, text: undefined }] }]],
  [
    MISMATCH,
    ['applyFileEdits', CONVERSATION, SESSION, { ...editHead, operations: [{ ...insert, expected_after: 'x' }] }],
  ],
  ['INVALID_CONTENT_REF', ['createResourceFile', CONVERSATION, { ...create, content_ref: undefined }]],
  ['INVALID_RESOURCE_CHANGE_SET', ['commitResourceChangeSet', CONVERSATION, { ...head, mutations: [] }]],
  ['INVALID_APPLYFILEEDITS', ['applyFileEdits', CONVERSATION, SESSION, { ...head, operations: [] }]],
  ['INVALID_FILE_EDIT_SESSION_ID', ['abortFileEdit', CONVERSATION, 'ABCD', head]],
  ['INVALID_CONVERSATION_ID', ['abortFileEdit', 'c', 'ABCD', head]],
])('%s: the device gets nothing for %o', async (code, call) => {
  const { outcome, isExecuted } = await write(call, {})
  expect(outcome).toMatchObject({ code })
  expect(isExecuted).toBe(false)
})

test('what a node mutation leaves out is empty in the command', async () => {
  // The request has no parent, name or sort key, and the write must still go through, with the
  // reply's revision of 4n coming out as the text '4'.
  const bare = { ...change, operation: 'trash' }
  expect((await write(['mutateResourceNode', CONVERSATION, bare], mutated)).outcome).toMatchObject({ revision: '4' })
})

describe('reading', () => {
  test('children belong to the workspace of the conversation, if it has one', async () => {
    // The same handler serves both ports and always places the nodes in project 30. That fits the
    // first conversation, whose workspace is 30, and must be refused for the second, which isn't
    // given one.
    const asked = vi.fn(() => ({ projectId: id(30), revision: 1n, nodes: [node] }))
    const inWorkspace = createTestPort({
      getConversation: () => conversationReply({ workspaceId: id(30) }),
      listResourceChildren: asked,
    })
    expect(await inWorkspace.listResourceChildren(CONVERSATION)).toMatchObject({ project_id: uuid(30) })
    // Checked before the second port is used, as that port adds another call to the same spy. The
    // values are the defaults for a call without options.
    expect(asked.mock.calls).toMatchObject([[{ offset: 0, limit: 100, includeTrashed: false }, {}]])
    const alone = createTestPort({ listResourceChildren: asked })
    const refusal = { code: 'RESOURCE_SCOPE_AUTHORITY_MISMATCH' }
    await expect(alone.listResourceChildren(CONVERSATION)).rejects.toMatchObject(refusal)
  })

  // 2 ** 32 is 4294967296, one above the largest unsigned 32-bit number. A parentNodeId of null
  // counts as a bad id, not as one left out.
  test.each([
    ['INVALID_RESOURCE_OFFSET', { offset: 2 ** 32 }],
    ['INVALID_RESOURCE_PAGE_LIMIT', { limit: 1001 }],
    ['INVALID_RESOURCE_NODE_ID', { parentNodeId: null }],
  ])('%s: the device is asked for nothing', async (code, options) => {
    await expect(createTestPort({}).listResourceChildren(CONVERSATION, options)).rejects.toMatchObject({ code })
  })

  test('an edit that goes on is the one that was asked for', async () => {
    // The handler returns session 20 whatever is asked, so asking for 99 shows that the id in the
    // reply is compared.
    const port = createTestPort({ resumeFileEdit: () => session })
    expect(await port.resumeFileEdit(CONVERSATION, SESSION)).toMatchObject({ state: 'open' })
    await expect(port.resumeFileEdit(CONVERSATION, uuid(99))).rejects.toMatchObject({
      code: 'FILE_EDIT_RESPONSE_IDENTITY_MISMATCH',
    })
  })
})
