/*
 * Checks the port's reads from a table: each entry names a call, what the device must be asked,
 * its reply, the expected product record and altered replies that must be refused. For each entry
 * `portFor` builds a port whose device knows that one answer and records the request. A second
 * table lists arguments that the port must refuse itself, before the device is asked. The sample
 * records share one tenant, principal and conversation, and a refusal usually swaps one of these
 * for `id(99)`.
 */
import { create } from '@bufbuild/protobuf'
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import {
  ArtifactLifecycle,
  ArtifactOrigin,
  ConversationProjectionSnapshotSchema,
} from '@quillstead/agent-protocol/runtime'
import { InteractionKind, InteractionStatus } from '@quillstead/agent-protocol/tool_records'
import { content, DIGEST, id, TIME, TIME_TEXT, uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { SNAPSHOT, withChecksum } from '@quillstead/agent-runtime-product-client/projection.fixture'
import { describe, expect, test, vi } from 'vitest'
import { CONVERSATION, conversationReply, createTestPort, CURSOR_TEXT, PRINCIPAL, TENANT } from './port.fixture.ts'
import type { RuntimeProductPort } from './runtime-product-port.ts'

const tenantId = { value: TENANT }
const conversationId = { value: CONVERSATION }
/**
 * Epoch 1 and sequence 9 are also what `CURSOR_TEXT` encodes, so the same object serves as the
 * expected request and as the reply when records are listed.
 */
const latestCursor = { conversationId, homeEpoch: 1n, afterConversationSeq: 9n }
/**
 * The wire form expected for `TIME_TEXT`. `Date.parse` gives milliseconds and the BigInt division
 * drops the remainder, so 1500 ms become 1 second; the fraction comes from the nanoseconds of
 * `TIME`.
 */
const seconds = { seconds: BigInt(Date.parse(TIME_TEXT)) / 1000n, nanos: TIME.nanos }

const summary = { tenantId, conversationId, kind: 1, lifecycle: 1, latestCursor, createdAt: TIME, updatedAt: TIME }
/**
 * The catalog wants more than the plain summary. The empty objects still count as present, with
 * their fields left at the protocol's defaults.
 */
const catalogSummary = {
  ...summary,
  controlHome: { home: { case: 'cloud', value: {} } },
  homeEpoch: 1n,
  lastUserVisibleActivityAt: TIME,
  metadataUpdatedAt: TIME,
  execution: { root: {}, child: {}, pursuit: {} },
  actionRequired: {},
  unread: {},
} as const
/**
 * Tenant and owner both match the caller; the refusals change them one at a time, because either
 * mismatch alone must be enough.
 */
const project = {
  projectId: id(20),
  tenantId,
  ownerPrincipalId: { value: PRINCIPAL },
  title: 'Move',
  revision: 4n,
  createdAt: TIME,
  updatedAt: TIME,
}
/**
 * Used twice: in the list of versions and as the current view inside the artifact. Its
 * `artifactId` has to agree with the artifact's in both places.
 */
const version = {
  artifactVersionId: id(31),
  artifactId: id(30),
  version: 1n,
  contentRef: content(32),
  contentHash: DIGEST,
  committedBy: id(5),
  committedAt: TIME,
}
/**
 * `currentVersion` is 1, the same as the embedded view, so the record agrees with itself.
 */
const artifact = {
  artifactId: id(30),
  conversationId,
  origin: ArtifactOrigin.RUNTIME,
  kind: ArtifactKind.NOTE,
  lifecycle: ArtifactLifecycle.DRAFT,
  currentVersion: 1n,
  title: 'Plan',
  createdAt: TIME,
  updatedAt: TIME,
  currentVersionView: version,
}
const interaction = {
  interactionId: id(40),
  runId: id(41),
  kind: InteractionKind.APPROVAL,
  status: InteractionStatus.PENDING,
  promptRef: content(42),
  responseSchema: { schemaKey: 'approval' },
  requestedAt: TIME,
  expiresAt: TIME,
}
/**
 * The checksum is added after the tenant, conversation and epoch are set, as it has to fit the
 * final content. The refusal that later spreads this snapshot with epoch 2 keeps the checksum of
 * epoch 1.
 */
const snapshot = withChecksum(
  create(ConversationProjectionSnapshotSchema, { ...SNAPSHOT, tenantId, conversationId, homeEpoch: 1n }),
)
/**
 * The head cursor repeats the place the snapshot reaches, sequence 9.
 */
const window = { projection: snapshot, headCursor: latestCursor, authoritySnapshotId: id(1) }
/**
 * Only the active executions are set. The second workspace in the reply gives nothing but its id,
 * to show what absent fields turn into.
 */
const activity = { workspaceId: { value: 'w1' }, activeExecutions: 2n }
/**
 * A cursor as a product caller writes it, in snake case and with the time as text; the device must
 * get it as `seconds` and a wrapped id.
 */
const after = { updated_at: TIME_TEXT, conversation_id: uuid(50) }

/**
 * One row of the table. `asks`, `answers` and the refusals are matched in part, so a row lists
 * only the fields that matter to it.
 */
interface Read {
  call: [keyof RuntimeProductPort, ...unknown[]]
  /** The device's method, when it has another name. */
  method?: keyof DeviceHandlers
  /** What the device is asked beside the actor. */
  asks: object
  reply: object
  answers: object
  /**
   * Each altered reply comes with the error code it must cause. An empty list adds no refusal
   * tests for that read.
   */
  refuses: [reply: object, code: string][]
}

/**
 * Many rows leave the page size out to pin its default: 100 for conversations, projects and
 * artifacts, 64 for project tasks, 40 for the projection window and 1000 for records. Counts come
 * back as decimal text, so `2n` is answered as `'2'`. Workspace activity must cover the workspaces
 * asked for, in the same order: a missing entry and a swapped pair are both refused. The foreign
 * artifact has its id changed in all three places, so that it's consistent in itself and only the
 * id asked for is wrong.
 */
const READS: Read[] = [
  {
    call: ['getConversation', CONVERSATION],
    asks: { conversationId },
    reply: conversationReply(),
    answers: { conversation_id: CONVERSATION },
    refuses: [
      [conversationReply({ tenantId: id(99) }), 'CONVERSATION_AUTHORITY_MISMATCH'],
      [
        conversationReply({ conversationId: id(99) }, { latestCursor: { ...latestCursor, conversationId: id(99) } }),
        'CONVERSATION_AUTHORITY_MISMATCH',
      ],
    ],
  },
  {
    call: ['listConversations', { page_size: null, workspace_id: uuid(51), lifecycle: 'archived', after }],
    asks: {
      workspaceId: id(51),
      lifecycle: 2,
      pageSize: 100,
      after: { updatedAt: seconds, conversationId: id(50) },
    },
    reply: { conversations: [summary] },
    answers: { conversations: [{ conversation_id: CONVERSATION }] },
    refuses: [[{ conversations: [summary, { ...summary, tenantId: id(99) }] }, 'CONVERSATION_AUTHORITY_MISMATCH']],
  },
  {
    call: [
      'listConversationCatalogV2',
      {
        lifecycle: 'active',
        after: { snapshot_position: '7', after_activity_at: TIME_TEXT, after_conversation_id: uuid(50) },
      },
    ],
    asks: {
      lifecycle: 1,
      pageSize: 100,
      after: { snapshotPosition: 7n, afterActivityAt: seconds, afterConversationId: id(50) },
    },
    reply: { conversations: [catalogSummary] },
    answers: { conversations: [{ conversation_id: CONVERSATION }] },
    refuses: [[{ conversations: [{ ...catalogSummary, tenantId: id(99) }] }, 'CONVERSATION_AUTHORITY_MISMATCH']],
  },
  {
    call: ['workspaceActivity', ['w1', 'w2']],
    method: 'listWorkspaceCatalogActivity',
    asks: { workspaceIds: [{ value: 'w1' }, { value: 'w2' }] },
    reply: { workspaces: [activity, { workspaceId: { value: 'w2' } }] },
    answers: { workspaces: [{ active_executions: '2' }, { workspace_id: 'w2', latest_unread_outcome: null }] },
    refuses: [
      [{ workspaces: [activity] }, 'WORKSPACE_ACTIVITY_AUTHORITY_MISMATCH'],
      [{ workspaces: [{ workspaceId: { value: 'w2' } }, activity] }, 'WORKSPACE_ACTIVITY_AUTHORITY_MISMATCH'],
      [
        { workspaces: [activity, { workspaceId: { value: 'w2' }, latestUnreadOutcome: 5 }] },
        'INVALID_WORKSPACE_ACTIVITY_RESPONSE',
      ],
    ],
  },
  {
    call: [
      'acknowledgeConversationSeenThrough',
      CONVERSATION,
      { expected_home_epoch: '1', seen_through: '9', rendered_at: TIME_TEXT },
    ],
    asks: { conversationId, expectedHomeEpoch: 1n, seenThrough: 9n, renderedAt: seconds },
    reply: { principalId: { value: PRINCIPAL }, conversationId, seenThrough: 12n },
    answers: { seen_through: '12', changed: false },
    refuses: [
      [{ principalId: id(99), conversationId }, 'CONVERSATION_AUTHORITY_MISMATCH'],
      [{ principalId: { value: PRINCIPAL } }, 'INVALID_CONVERSATION_READ_RECEIPT'],
    ],
  },
  {
    call: ['listCoordinationProjects', {}],
    asks: { includeArchived: false, pageSize: 100 },
    reply: { projects: [project] },
    answers: { projects: [{ title: 'Move' }] },
    refuses: [
      [{ projects: [{ ...project, tenantId: id(99) }] }, 'PROJECT_AUTHORITY_MISMATCH'],
      [{ projects: [{ ...project, ownerPrincipalId: id(99) }] }, 'PROJECT_AUTHORITY_MISMATCH'],
    ],
  },
  {
    call: ['listProjectTasks', uuid(20), CONVERSATION, { after: { work_item_id: uuid(21), project_revision: '4' } }],
    asks: { pageSize: 64, after: { workItemId: uuid(21), projectRevision: 4n } },
    reply: { project },
    answers: { project: { title: 'Move' }, tasks: [] },
    refuses: [
      [{ project: { ...project, projectId: id(99) } }, 'PROJECT_AUTHORITY_MISMATCH'],
      [{ project: { ...project, ownerPrincipalId: id(99) } }, 'PROJECT_AUTHORITY_MISMATCH'],
    ],
  },
  {
    call: ['getInteraction', uuid(40)],
    asks: { interactionId: id(40) },
    reply: { interaction },
    answers: { run_id: uuid(41) },
    refuses: [[{ interaction: { ...interaction, interactionId: id(99) } }, 'INTERACTION_AUTHORITY_MISMATCH']],
  },
  {
    call: ['getArtifact', uuid(30)],
    asks: { artifactId: id(30) },
    reply: { artifact, versions: [version] },
    answers: { versions: [{ version: '1' }] },
    refuses: [
      [
        {
          artifact: { ...artifact, artifactId: id(99), currentVersionView: { ...version, artifactId: id(99) } },
          versions: [{ ...version, artifactId: id(99) }],
        },
        'ARTIFACT_AUTHORITY_MISMATCH',
      ],
    ],
  },
  {
    call: ['listArtifacts', CONVERSATION, { beforeArtifactId: uuid(33) }],
    method: 'listConversationArtifacts',
    asks: { conversationId, limit: 100, beforeArtifactId: id(33) },
    reply: { artifacts: [artifact] },
    answers: { artifacts: [{ title: 'Plan' }] },
    refuses: [[{ artifacts: [{ ...artifact, conversationId: id(99) }] }, 'ARTIFACT_AUTHORITY_MISMATCH']],
  },
  {
    call: ['getConversationProjection', CONVERSATION, uuid(1)],
    asks: { conversationId, preferredSnapshotId: id(1) },
    reply: { snapshot, snapshotCursor: latestCursor },
    answers: { through_conversation_seq: '9' },
    refuses: [[{ snapshot: { ...snapshot, homeEpoch: 2n } }, 'AGENT_RUNTIME_PRODUCT_PROTOCOL_INVALID']],
  },
  {
    call: ['getConversationProjectionWindow', CONVERSATION],
    asks: { limit: 40 },
    reply: window,
    answers: { projection: { through_conversation_seq: '9' } },
    refuses: [],
  },
  {
    call: ['getConversationReadBootstrap', CONVERSATION, { limit: 100, preferredSnapshotId: uuid(1) }],
    asks: { limit: 100, preferredSnapshotId: id(1) },
    reply: { conversation: conversationReply(), window },
    answers: { conversation: { conversation_id: CONVERSATION }, projection: { through_conversation_seq: '9' } },
    refuses: [
      [{ conversation: conversationReply() }, 'CONVERSATION_AUTHORITY_MISMATCH'],
      [{ window }, 'CONVERSATION_AUTHORITY_MISMATCH'],
    ],
  },
  {
    call: ['listRecords', CONVERSATION, CURSOR_TEXT],
    method: 'listConversationRecords',
    asks: { cursor: latestCursor, limit: 1000 },
    reply: { nextCursor: latestCursor, projectionCheckpoint: latestCursor },
    answers: { records: [], next_cursor: CURSOR_TEXT },
    refuses: [],
  },
]

function portFor(method: string, reply: object) {
  // Returns the same reply whatever it's asked. The parameter is there to give the recorded calls
  // a type with a first argument.
  const asked = vi.fn((_request: unknown) => reply)
  // The computed key puts the spy under the device's method name; for `getConversation` it takes
  // the place of the default answer.
  return { asked, port: createTestPort({ [method]: asked }) as unknown as Calls }
}

/**
 * A loose view of the port, needed because the rows call methods of different signatures by name.
 */
type Calls = Record<string, (...args: unknown[]) => Promise<object>>

// `method` falls back to the operation's own name, which works because `operation` is bound
// earlier in the same pattern.
describe.each(READS)('$call.0', ({ call: [operation, ...args], method = operation, asks, reply, answers, refuses }) => {
  test('asks the device, and answers its reply as a product record', async () => {
    const { asked, port } = portFor(method, reply)
    expect(await port[operation]!(...args)).toMatchObject(answers)
    // The actor is checked for each read, so none can reach the device without tenant and
    // principal.
    expect(asked.mock.calls[0]![0]).toMatchObject({ actor: { tenantId, principalId: { value: PRINCIPAL } }, ...asks })
  })

  test.each(refuses)('refuses the reply %#', async (altered, code) => {
    // Builds a fresh port with the altered reply but makes the same call, so the refusal can only
    // come from the change in the reply.
    await expect(portFor(method, altered).port[operation]!(...args)).rejects.toMatchObject({ code })
  })
})

// Several rows sit just past a limit: 101 conversations or workspaces, 129 tasks, 201 artifacts,
// 1001 records. `null` isn't treated alike everywhere: a `page_size` of `null` is accepted for
// conversations in the table above, but a `null` limit for records is refused. Identifiers must be
// in lower case, a revision may not have a leading zero as in `'04'`, and a workspace may not be
// named twice. A valid cursor is refused as well when it belongs to another conversation, as
// `uuid(99)` shows.
test.each<[string, [keyof RuntimeProductPort, ...unknown[]]]>([
  ['INVALID_CONVERSATION_ID', ['getConversation', CONVERSATION.toUpperCase().replace('0', 'A')]],
  ['INVALID_LIST_CONVERSATIONS_REQUEST', ['listConversations', undefined]],
  ['INVALID_LIST_CONVERSATIONS_REQUEST', ['listConversations', { page_size: 101 }]],
  ['INVALID_LIST_CONVERSATIONS_REQUEST', ['listConversations', { lifecycle: null }]],
  ['INVALID_LIST_CONVERSATIONS_REQUEST', ['listConversations', { after: { ...after, updated_at: 'soon' } }]],
  ['INVALID_LIST_CONVERSATION_CATALOG_V2_REQUEST', ['listConversationCatalogV2', {}]],
  ['INVALID_WORKSPACE_ACTIVITY_SCOPE', ['workspaceActivity', []]],
  ['INVALID_WORKSPACE_ACTIVITY_SCOPE', ['workspaceActivity', ['w1', 'w1']]],
  ['INVALID_WORKSPACE_ACTIVITY_SCOPE', ['workspaceActivity', Array.from({ length: 101 }, String)]],
  ['INVALID_IDENTIFIER', ['workspaceActivity', ['']]],
  ['INVALID_CONVERSATION_READ_RECEIPT', ['acknowledgeConversationSeenThrough', 'c', {}]],
  [
    'INVALID_CONVERSATION_READ_RECEIPT',
    [
      'acknowledgeConversationSeenThrough',
      CONVERSATION,
      { expected_home_epoch: '0', seen_through: '0', rendered_at: TIME_TEXT },
    ],
  ],
  ['INVALID_LIST_COORDINATION_PROJECTS_REQUEST', ['listCoordinationProjects', { include_archived: 'true' }]],
  ['INVALID_PROJECT_ID', ['listProjectTasks', null, null, {}]],
  ['INVALID_PROJECT_TASK_PAGE', ['listProjectTasks', uuid(20), CONVERSATION, { page_size: 129 }]],
  ['INVALID_PROJECT_TASK_CURSOR', ['listProjectTasks', uuid(20), CONVERSATION, { after: null }]],
  [
    'INVALID_PROJECT_TASK_CURSOR',
    ['listProjectTasks', uuid(20), CONVERSATION, { after: { work_item_id: uuid(21), project_revision: '04' } }],
  ],
  ['INVALID_ARTIFACT_ID', ['listArtifacts', CONVERSATION, { beforeArtifactId: null }]],
  ['INVALID_PAGE_LIMIT', ['listArtifacts', CONVERSATION, { limit: 201 }]],
  ['INVALID_PAGE_LIMIT', ['listRecords', CONVERSATION, CURSOR_TEXT, null]],
  ['INVALID_PAGE_LIMIT', ['listRecords', CONVERSATION, CURSOR_TEXT, 1001]],
  ['INVALID_CURSOR', ['listRecords', uuid(99), CURSOR_TEXT]],
  ['INVALID_CURSOR', ['getConversationProjectionWindow', CONVERSATION, { before: null }]],
  ['INVALID_PAGE_LIMIT', ['getConversationReadBootstrap', CONVERSATION, { limit: 101 }]],
])('%s: asks the device for nothing with %o', async (code, [operation, ...args]) => {
  // No handler is given for these reads, so a call that got through to the device would fail with
  // something other than the expected error.
  const port = createTestPort({}) as unknown as Calls
  // The name is checked along with the code, since an error of the runtime client has a different
  // name and would mean that the port had let the arguments pass.
  await expect(port[operation]!(...args)).rejects.toMatchObject({ name: 'RuntimeProductPortError', code })
})
