/*
 * Checks the control plane against a cloud service started by the tests and against the device's
 * own grant checks. A table of writes is prepared, decoded, compared with the expected protocol
 * JSON and sent to a device that takes a command only once it trusts the bootstrap. Further tests
 * cover model routes, work without a session, sign-ins that are kept while the cloud is away or
 * silent, and the proof by which a service names itself. The shared control plane is signed in and
 * enrolled before each test; two tests make their own, to play several starts of the application.
 */
import { generateKeyPairSync, randomUUID } from 'node:crypto'
import { type DescMessage, type Message, toBinary, toJson } from '@bufbuild/protobuf'
import { createExecutionGrants } from '@quillstead/agent-device/src/execution-grants'
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { grantKeyOf } from '@quillstead/agent-device/wire/grant-key'
import { DEVICE_METHODS } from '@quillstead/agent-device/wire/methods'
import { provenService, serviceStatement } from '@quillstead/agent-device/wire/service-proof'
import { PermissionMode } from '@quillstead/agent-protocol/snapshot'
import { signInByCode, startTestService } from '@quillstead/cloud/service.fixture'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { wireActor } from '../../../shell/agent-runtime-device/product-port/contract/authority.ts'
import {
  assertPreparedMetadata,
  decodePreparedCommand,
} from '../../../shell/agent-runtime-device/product-port/contract/prepared-commands.ts'
import {
  PROCESS_BOOTSTRAP_SCHEMA,
  type ProcessBootstrap,
  type ProcessBootstrapBindings,
} from '../runtime/process-bootstrap.ts'
import { CONVERSATION_COMMANDS } from './conversation-commands.ts'
import { fetchFrom, sessionOf } from './cloud.fixture.ts'
import { DeviceProductControlPlane, type PrepareRequest } from './product-control-plane.ts'
import { RESOURCE_COMMANDS } from './resource-commands.ts'
import type { StoredConnection } from './stored-connection.ts'

const deviceId = randomUUID()
/**
 * Gives readable ids in the form of a UUID: `id(9)` ends in `000000000009`, so equal numbers mean
 * the same id in the request and in the command.
 */
const id = (number: number) => `01982f80-0000-7000-8000-${String(number).padStart(12, '0')}`
const conversationId = id(1)
const participantId = id(2)
/**
 * The sequence is the largest unsigned 64-bit number. It is written as text because a JavaScript
 * number can't hold it exactly, so a conversion that goes through one shows up.
 */
const cursor = { conversation_id: conversationId, home_epoch: '1', after_conversation_seq: '18446744073709551615' }
const content_ref = { content_id: id(3), media_type: 'text/plain', byte_length: '5', sha256: 'ab'.repeat(32) }

/**
 * What the user has stored, by connection id. `mine` names a context window for the model `m`,
 * which is where the 32,000 in the expected commands comes from.
 */
const STORED: Readonly<Record<string, StoredConnection>> = {
  mine: { baseUrl: 'https://models.test/v1', credentialRef: 'ref', contextWindows: { m: 32_000 } },
  open: { baseUrl: 'http://localhost:1234/v1', credentialRef: '' },
}

/**
 * Made anew before each test, so that one which clears the session leaves nothing behind for the
 * next.
 */
let controlPlane: DeviceProductControlPlane
let bootstrap: ProcessBootstrap

beforeEach(async () => {
  const service = await startTestService()
  controlPlane = new DeviceProductControlPlane({
    deviceCatalogHead: 'head',
    fetchImpl: fetchFrom(service),
    // An id that isn't in the table gives null, as for a connection the user never stored;
    // `unknown` below relies on it.
    storedConnection: async (connectionId) => STORED[connectionId] ?? null,
  })
  // The session comes first, since the device is enrolled under its account. The bootstrap then
  // carries the actor that the commands are checked against.
  controlPlane.configureSession(sessionOf(await signInByCode(service)))
  await controlPlane.enrolDevice(deviceId)
  bootstrap = await controlPlane.createProcessBootstrap({
    deviceId,
    acceptedProcessBootstrapSchema: PROCESS_BOOTSTRAP_SCHEMA,
    resolveLocalBindings: async () => ({ workspaceRoots: [] }) as unknown as ProcessBootstrapBindings,
  })
})

const model = {
  requested_model_class: 'chat.balanced',
  reasoning_summary: true,
  reasoning_effort: 'high',
  permission_mode: 'trusted',
}
/**
 * It has no context window of its own: the one in the command is looked up by connection and
 * model.
 */
const route = {
  route_kind: 'device_direct',
  connection_id: 'mine',
  model_id: 'm',
  credential_ref: 'ref',
  vision: true,
  provider: { base_url: 'https://models.test/v1', api_format: 'openai' },
}
const message = {
  ...model,
  message_id: id(4),
  content: { kind: 'text', text: 'Hi' },
  attachment_refs: [{ display_name: 'a.txt', content_ref }],
  requested_skill_refs: ['a@1', 'b@2'],
  presentation_template: { template_id: id(5), version: 3, sha256: 'cd'.repeat(32) },
  project_task_target: {
    project_id: id(6),
    work_item_id: id(7),
    project_revision: '1',
    work_item_revision: '2',
    controller_conversation_id: conversationId,
    controller_fencing_token: '3',
    assignment_epoch: '4',
  },
  model_selection: route,
}
/**
 * A full node goes into the folder, file, move and trash mutations alike, and the expected command
 * shows what each one keeps: a move drops the `sort_key`, and a trash keeps nothing but the id.
 */
const node = { node_id: id(8), name: 'a.md', sort_key: 'a' }
const artifact = { artifact_id: id(10), artifact_version_id: id(11), content_ref }
const edit = { expected_session_revision: '3' }

/** The same in commands, where digests are in base64 as in all JSON of the protocol. */
const contentRef = {
  contentId: id(3),
  mediaType: 'text/plain',
  byteLength: '5',
  sha256: Buffer.alloc(32, 0xab).toString('base64'),
}
const attachmentRefs = [{ displayName: 'a.txt', contentRef }]
/**
 * In protobuf's JSON a oneof shows up as the field that is set, so the scope has no `case` or
 * `value` here.
 */
const modelFields = {
  requestedModelClass: 'chat.balanced',
  requestedFeatures: {
    reasoningSummary: true,
    reasoningEffort: 'high',
    permissionMode: 'PERMISSION_MODE_TRUSTED',
  },
  participantId,
  executionScope: { devicePrivate: { deviceId } },
  modelSelection: {
    connectionId: 'mine',
    modelId: 'm',
    credentialRef: 'ref',
    vision: true,
    provider: { baseUrl: 'https://models.test/v1', apiFormat: 'openai' },
    contextWindow: 32_000,
  },
}
/**
 * The text of `content` stands directly in the command as `text`, being one branch of a oneof. A
 * reference stands there as `contentRef` instead, as `enqueueRunControl` expects.
 */
const messageFields = {
  ...modelFields,
  messageId: id(4),
  text: 'Hi',
  attachmentRefs,
  admissionSelection: { surface: 'ADMISSION_SURFACE_DESKTOP', requestedSkillRefs: ['a@1', 'b@2'] },
  presentationTemplate: { templateId: id(5), version: 3, sha256: 'cd'.repeat(32) },
  projectTaskTarget: {
    projectId: id(6),
    workItemId: id(7),
    projectRevision: '1',
    workItemRevision: '2',
    controllerConversationId: conversationId,
    controllerFencingToken: '3',
    assignmentEpoch: '4',
  },
}
const nodeFields = { nodeId: id(8), name: 'a.md', sortKey: 'a' }
const artifactFields = { artifactId: id(10), artifactVersionId: id(11), contentRef }
/**
 * Not asked for in the request: the plan for `respondInteraction` sets it whichever way the answer
 * goes.
 */
const responseAuthority = 'INTERACTION_RESPONSE_AUTHORITY_DEVICE_USER_PRESENCE'

/**
 * For each write a request that fills every field: which identifiers stand beside it, what it says, and what the command
 * has to say.
 */
const WRITES: [operation: string, ids: Record<string, string>, request: object, command: object][] = [
  ['submitMessage', {}, message, messageFields],
  [
    'editAndResubmitMessage',
    { targetMessageId: id(9) },
    { ...message, preserved_branch_id: id(10), replacement_branch_id: id(11) },
    { ...messageFields, targetMessageId: id(9), preservedBranchId: id(10), replacementBranchId: id(11) },
  ],
  [
    'retryRun',
    { sourceRunId: id(9) },
    { ...model, source_message_id: id(4), expected_attempt_number: 2, model_selection: route },
    {
      ...modelFields,
      sourceRunId: id(9),
      sourceMessageId: id(4),
      expectedAttemptNumber: 2,
      admissionSelection: { surface: 'ADMISSION_SURFACE_DESKTOP' },
    },
  ],
  [
    'forkConversationContext',
    {},
    { branch_id: id(9), parent_branch_id: id(10), fork_from_record_id: id(11), branch_summary_ref: content_ref },
    { branchId: id(9), parentBranchId: id(10), forkFromRecordId: id(11), branchSummaryRef: contentRef },
  ],
  ['activateContextBranch', { branchId: id(9) }, {}, { branchId: id(9) }],
  [
    'retractMessage',
    { messageId: id(9) },
    { reason: 'user_requested_edit' },
    { messageId: id(9), reason: 'user_requested_edit' },
  ],
  [
    'respondInteraction',
    { interactionId: id(9) },
    { response: { kind: 'approval', decision: 'approve_session' } },
    { interactionId: id(9), responseAuthority, response: { approval: 'APPROVAL_DECISION_APPROVE_SESSION' } },
  ],
  [
    'respondInteraction',
    { interactionId: id(9) },
    { response: { kind: 'content', content_ref } },
    { interactionId: id(9), responseAuthority, response: { content: contentRef } },
  ],
  [
    'cancelInteraction',
    { interactionId: id(9) },
    { reason: 'user_requested' },
    { interactionId: id(9), reason: 'CANCEL_REASON_USER_REQUESTED' },
  ],
  [
    'enqueueRunControl',
    { runId: id(9) },
    {
      kind: 'steering',
      message_id: id(4),
      content: { kind: 'content_ref', content_ref },
      attachment_refs: message.attachment_refs,
    },
    {
      kind: 'RUN_CONTROL_KIND_STEERING',
      runId: id(9),
      messageId: id(4),
      participantId,
      contentRef,
      attachmentRefs,
    },
  ],
  [
    'resumeRun',
    { runId: id(9) },
    { action: 'retry_dependency', expected_attempt_number: 3 },
    { runId: id(9), participantId, expectedAttemptNumber: 3, action: 'RUN_RECOVERY_ACTION_RETRY_DEPENDENCY' },
  ],
  [
    'cancelRun',
    { runId: id(9) },
    { reason: 'user_requested' },
    { runId: id(9), reason: 'CANCEL_REASON_USER_REQUESTED' },
  ],
  [
    'archiveConversation',
    {},
    { active_run_policy: 'cancel_then_archive' },
    { activeRunPolicy: 'ACTIVE_RUN_ARCHIVE_POLICY_CANCEL_THEN_ARCHIVE' },
  ],
  [
    'setConversationTitle',
    {},
    { title: 'Überschrift' },
    { title: 'Überschrift', origin: 'CONVERSATION_TITLE_ORIGIN_USER' },
  ],
  [
    'mutateResourceNode',
    {},
    { ...node, change_set_id: id(9), operation: 'link_file', expected_revision: '2', file_artifact_id: id(10) },
    {
      ...nodeFields,
      changeSetId: id(9),
      operation: 'RESOURCE_MUTATION_KIND_LINK_FILE',
      expectedRevision: '2',
      fileArtifactId: id(10),
    },
  ],
  [
    'createResourceFile',
    {},
    { ...node, ...artifact, change_set_id: id(9), expected_revision: '1' },
    { ...nodeFields, ...artifactFields, changeSetId: id(9), expectedRevision: '1', participantId },
  ],
  [
    'commitResourceChangeSet',
    {},
    {
      change_set_id: id(9),
      expected_revision: '1',
      mutations: [
        { mutation_key: '1', operation: 'create_folder', ...node, parent_node_id: id(10) },
        { mutation_key: '2', operation: 'create_file', ...node, ...artifact },
        {
          mutation_key: '3',
          operation: 'publish_edit',
          command_id: id(9),
          session_id: id(10),
          ...edit,
          expected_file_version: '2',
          artifact_version_id: id(11),
        },
        { mutation_key: '4', operation: 'move', ...node, target_parent_node_id: id(10) },
        { mutation_key: '5', operation: 'trash', ...node },
      ],
    },
    {
      changeSetId: id(9),
      expectedRevision: '1',
      mutations: [
        { mutationKey: '1', createFolder: { ...nodeFields, parentNodeId: id(10) } },
        { mutationKey: '2', createFile: { ...nodeFields, ...artifactFields, committedBy: participantId } },
        {
          mutationKey: '3',
          publishEdit: {
            commandId: id(9),
            sessionId: id(10),
            expectedSessionRevision: '3',
            expectedFileVersion: '2',
            artifactVersionId: id(11),
            committedBy: participantId,
          },
        },
        { mutationKey: '4', move: { nodeId: id(8), name: 'a.md', targetParentNodeId: id(10) } },
        { mutationKey: '5', trash: { nodeId: id(8) } },
      ],
    },
  ],
  [
    'beginFileEdit',
    {},
    {
      session_id: id(9),
      file_node_id: id(10),
      base_version: '1',
      format_adapter: 'text',
      expires_at: '2030-01-01T00:00:00.123Z',
    },
    {
      sessionId: id(9),
      fileNodeId: id(10),
      baseVersion: '1',
      formatAdapter: 'text',
      expiresAt: '2030-01-01T00:00:00.123Z',
    },
  ],
  [
    'applyFileEdits',
    { sessionId: id(9) },
    {
      operation_id: id(10),
      ...edit,
      expected_sequence: '4',
      operations: [
        { operation: 'insert', byte_offset: '7', expected_before: 'ab'.repeat(32), text: 'a' },
        { operation: 'replace', start_byte: '1', end_byte: '2', text: 'b' },
        { operation: 'delete', start_byte: '1', end_byte: '2', expected_sha256: 'ab'.repeat(32) },
      ],
    },
    {
      sessionId: id(9),
      operationId: id(10),
      expectedSessionRevision: '3',
      expectedSequence: '4',
      operations: [
        { insert: { byteOffset: '7', expectedBefore: contentRef.sha256, text: 'a' } },
        { replace: { startByte: '1', endByte: '2', text: 'b' } },
        { delete: { startByte: '1', endByte: '2', expectedSha256: contentRef.sha256 } },
      ],
    },
  ],
  [
    'finalizeFileEdit',
    { sessionId: id(9) },
    { ...edit, artifact_version_id: id(11) },
    { sessionId: id(9), artifactVersionId: id(11), committedBy: participantId, expectedSessionRevision: '3' },
  ],
  ['abortFileEdit', { sessionId: id(9) }, edit, { sessionId: id(9), expectedSessionRevision: '3' }],
]

/** Identifiers and digests are messages of their own, here they stand for themselves. */
function contentsOf(schema: DescMessage, command: Message): unknown {
  // The metadata holds times and random ids that differ from run to run, so it is left out here
  // and checked by `assertPreparedMetadata`.
  const { metadata: _, ...contents } = toJson(schema, command) as Record<string, unknown>
  // The reviver works from the inside out and replaces an object whose sole key is `value` by that
  // value: `{ deviceId: { value: 'x' } }` becomes `{ deviceId: 'x' }`. An object with further keys
  // stays as it is, and null has no keys and passes through.
  return JSON.parse(JSON.stringify(contents), (_name, member: Record<string, unknown> | null) =>
    typeof member === 'object' && Object.keys(member ?? {}).join() === 'value' ? member!.value : member,
  )
}

/**
 * Resource commands share a single method that takes the operation's name, while the others each
 * have a method of their own, so the operation decides which way the request goes.
 */
function prepare(operation: string, ids: Record<string, string>, fields: object) {
  const request = { schema_version: 'quillstead.product.agent.v1', ...fields, expected_cursor: cursor }
  const preparation = { deviceId, ...ids, participantId, conversationId, request, idempotencyKey: `key-${operation}` }
  if (operation in RESOURCE_COMMANDS) {
    return controlPlane.prepareResourceCommand({ ...preparation, expectedCursor: cursor, method: operation })
  }
  // `cancelRun` becomes `prepareCancelRun`. The cast to one of the names lets the compiler take
  // the call for all of them.
  const name = `prepare${operation[0]!.toUpperCase()}${operation.slice(1)}` as 'prepareSubmitMessage'
  return controlPlane[name](preparation)
}

test.each(WRITES)(
  '%s is the command that was asked for, and the device takes it',
  async (name, ids, request, expected) => {
    // The types of one stand for all.
    const operation = name as 'cancelRun'
    const { schema } = { ...CONVERSATION_COMMANDS, ...RESOURCE_COMMANDS }[operation]
    const command = decodePreparedCommand(await prepare(operation, ids, request), operation, schema)
    // The same place as `cursor`, now as big integers: 2^64 − 1 is 18446744073709551615. A
    // conversion through a floating-point number would end up at 2^64.
    const guard = { homeEpoch: 1n, afterConversationSeq: 2n ** 64n - 1n }
    const actor = wireActor({ ...bootstrap.actor, principalKind: 1 })
    assertPreparedMetadata(command.metadata, actor, `key-${operation}`, conversationId, guard)
    expect(contentsOf(schema, command)).toEqual(expected)

    // The device's method is found by the schema it takes and not by the operation's name, because
    // the two names can differ: `activateContextBranch` is `activateConversationContextBranch` in
    // the protocol.
    const [method] = [...DEVICE_METHODS].find(([, { input }]) => input === schema)!
    const received: Uint8Array[] = []
    const grants = createExecutionGrants(deviceId)
    const handlers: DeviceHandlers = {
      [method]: (taken: typeof command) => {
        received.push(toBinary(schema, taken))
        return {}
      },
    }
    // The guard wraps the handlers, so a command that it turns down never gets as far as
    // `received`.
    const send = inMemoryClient(grants.guard(handlers))[method as typeof operation]
    // No grant counts before `trust`, not even one that will be accepted right after it.
    await expect(send(command)).rejects.toMatchObject({ code: 'POLICY_DENIED' })
    grants.trust(bootstrap)
    await send(command)
    // Exactly one entry: the refused attempt left no trace, and the accepted one arrived byte for
    // byte.
    expect(received).toEqual([toBinary(schema, command)])

    // One letter more in the metadata is enough to break the grant, since the digest it signs
    // covers the metadata too. This changes `command` in place, so it has to come after the
    // comparison above.
    command.metadata!.idempotencyKey += 'x'
    await expect(send(command)).rejects.toMatchObject({ code: 'POLICY_DENIED' })
  },
)

// On the left are the modes a request can name, on the right the protocol's. `request_approval`
// and `supervised` meet in the same one, and `approve_for_me` ends up where `trusted` does in the
// table of writes.
test.each([
  ['request_approval', 'SUPERVISED'],
  ['supervised', 'SUPERVISED'],
  ['approve_for_me', 'TRUSTED'],
  ['full_access', 'FULL_ACCESS'],
  ['deny', 'DENY'],
] as const)('“%s” lets the agent do no more than that', async (permission_mode, expected) => {
  const prepared = await prepare('submitMessage', {}, { ...message, permission_mode })
  const { schema } = CONVERSATION_COMMANDS.submitMessage
  const { requestedFeatures } = decodePreparedCommand(prepared, 'submitMessage', schema)
  expect(requestedFeatures?.permissionMode).toBe(PermissionMode[expected])
})

test('a key only goes where the user has it stored for', async () => {
  // The stored key with another host. Both hosts begin with `models.test`, so a check that
  // compared only the beginning would let this one through.
  const elsewhere = { ...route, provider: { base_url: 'https://models.test.evil/v1' } }
  const stranger = { ...route, credential_ref: 'other' }
  // The main route is in order here and the foreign credential sits in a helper's, so the helpers'
  // routes have to be checked as well.
  const helpers = [
    { ...route, vision_aux: stranger },
    { ...route, picture_maker: stranger },
  ]
  // The spread brings `credential_ref: 'ref'` along, which is stored for `mine` and not for
  // `open`.
  const open = {
    ...route,
    connection_id: 'open',
    provider: { base_url: 'http://localhost:1234', api_format: 'openai' },
  }
  for (const model_selection of [elsewhere, ...helpers, open, { ...route, connection_id: 'unknown' }]) {
    await expect(prepare('submitMessage', {}, { ...message, model_selection })).rejects.toMatchObject({
      code: 'MODEL_SELECTION_ROUTE_INVALID',
    })
  }
  // The same route passes once it names no credential, so it was the borrowed one that failed
  // above, and not the address without its `/v1`.
  for (const credential_ref of ['', undefined]) {
    await prepare('submitMessage', {}, { ...message, model_selection: { ...open, credential_ref } })
  }
})

test('the device learns how much the model takes, and not from the page', async () => {
  // `constructor` is a name that plain objects inherit, so a bare lookup in the stored windows
  // would find a function there. It has to count as unknown, and the window is then 0, not the 7
  // that the request claims.
  for (const [model_id, contextWindow] of [
    ['m', 32_000],
    ['constructor', 0],
  ] as const) {
    const model_selection = { ...route, model_id, context_window: 7 }
    const { schema } = CONVERSATION_COMMANDS.submitMessage
    const prepared = await prepare('submitMessage', {}, { ...message, model_selection })
    expect(decodePreparedCommand(prepared, 'submitMessage', schema).modelSelection).toMatchObject({ contextWindow })
  }
})

test('without a session nothing is prepared', async () => {
  controlPlane.clearSession()
  const request: PrepareRequest = { deviceId, request: {}, idempotencyKey: 'k' }
  // The caller learns that a later attempt can succeed, just as when the cloud is away.
  await expect(controlPlane.prepareCancelRun(request)).rejects.toMatchObject({ retryable: true })
})

test('while the cloud is away a sign-in counts that it has confirmed here, until the user signs out', async () => {
  const service = await startTestService()
  const reach = fetchFrom(service)
  let isAway = false
  // Stands for the storage that outlives the application: the control planes from `start` share
  // it, but each has a memory of its own.
  let kept: unknown = null
  const start = () =>
    new DeviceProductControlPlane({
      deviceCatalogHead: 'head',
      // A `TypeError` is what `fetch` itself rejects with when the network fails, so this looks
      // like a cloud that can't be reached.
      fetchImpl: (...request) => (isAway ? Promise.reject(new TypeError('fetch failed')) : reach(...request)),
      signIns: { read: async () => structuredClone(kept), write: async (value) => (kept = value) },
    })
  const session = sessionOf(await signInByCode(service), 'refresh')
  const before = start()
  before.configureSession(session)
  const account = await before.account()
  // What is stored is a SHA-256 digest in hex, where the token's own text can't turn up.
  expect(JSON.stringify(kept)).not.toContain('refresh')

  isAway = true
  const after = start()
  // The rest of the session is unchanged; a known sign-in is looked up by its refresh token alone.
  after.configureSession({ ...session, refreshToken: 'somebody else’s' })
  await expect(after.account()).rejects.toMatchObject({ retryable: true })
  await expect(after.enrolDevice(deviceId)).rejects.toMatchObject({ retryable: true })
  after.configureSession(session)
  expect(await after.account()).toEqual(account)
  expect(await after.enrolDevice(deviceId)).toBe('enrolled')
  // With `fetch` failing, a command that comes out here was made and signed without the cloud.
  await after.prepareCancelRun({
    deviceId,
    runId: id(9),
    conversationId,
    request: { reason: 'user_requested' },
    idempotencyKey: 'k',
  })

  // Whoever can't sign out after all goes on in the same start, and nobody in a later one.
  await after.endSession()
  // `forget` takes the digest out of storage but leaves the memory of this start alone, so the
  // same user can go on here.
  after.configureSession(session)
  expect(await after.account()).toEqual(account)
  await after.endSession()
  // A new start has nothing but storage to go by, and there the sign-in is gone.
  const later = start()
  later.configureSession(session)
  await expect(later.account()).rejects.toMatchObject({ retryable: true })
})

test('a service that accepts and never answers holds a known sign-in up once, and is asked until it answers', async () => {
  const service = await startTestService()
  const reach = fetchFrom(service)
  let isSilent = false
  // While the service is silent, a request settles only when its signal aborts, so the caller has
  // to pass one.
  const fetchImpl = vi.fn<typeof fetch>((input, init) => {
    if (!isSilent) return reach(input, init)
    return new Promise((_, reject) => init!.signal!.addEventListener('abort', () => reject(init!.signal!.reason)))
  })
  let kept: unknown = null
  const start = () =>
    new DeviceProductControlPlane({
      deviceCatalogHead: 'head',
      fetchImpl,
      signIns: { read: async () => structuredClone(kept), write: async (value) => (kept = value) },
    })
  const session = sessionOf(await signInByCode(service), 'refresh')
  const before = start()
  before.configureSession(session)
  const account = await before.account()

  isSilent = true
  const after = start()
  after.configureSession(session)
  const hostedAccount = vi.fn(async () => ({}))
  const client = { hostedAccount } as unknown as Parameters<typeof after.configureHostedAccount>[0]
  // Taken before the first call, so that the limit below holds for the account, the enrolment and
  // the hosted account together.
  const startedAt = performance.now()
  expect(await after.account()).toEqual(account)
  expect(await after.enrolDevice(deviceId)).toBe('enrolled')
  // Faked only now, and only these two: the calls above wait in real time, `performance.now` goes
  // on measuring, and a timer set from here on for the next attempt is under the test's control.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  await after.configureHostedAccount(client)
  expect(performance.now() - startedAt).toBeLessThan(4000)

  // The service has to answer again before the clock moves on, or the repeated attempt would run
  // into silence once more.
  isSilent = false
  await vi.advanceTimersByTimeAsync(15_000)
  vi.useRealTimers()
  await vi.waitFor(() => expect(hostedAccount).toHaveBeenCalledOnce())
  expect(after.serviceName()).toEqual(expect.any(String))
  after.clearSession()
})

test('a service proves which one it is, and no other can use its answer', () => {
  const service = grantKeyOf(generateKeyPairSync('ed25519').privateKey)
  const [accountId, other] = [id(20), id(21)]
  const asked = { accountId, deviceId, challenge: 'drawn now' }
  // One key signs each of these statements, so where null comes out it is the statement that
  // doesn't fit, not the key.
  const prove = (statement: typeof asked) => service.sign(serviceStatement(statement)).toString('base64')
  // On success the result is the service's id and not a mere yes, so the caller learns which
  // service has answered.
  expect(provenService(service.publicKey, prove(asked), asked)).toBe(service.id)
  // An impostor can pass the question on, but signs in there under an account of its own.
  expect(provenService(service.publicKey, prove({ ...asked, accountId: other }), asked)).toBeNull()
  // An answer to an earlier question doesn't fit, since the challenge is part of what is signed.
  expect(provenService(service.publicKey, prove({ ...asked, challenge: 'drawn before' }), asked)).toBeNull()
  expect(provenService('', '', asked)).toBeNull()
})
