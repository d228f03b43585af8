/*
 * Checks the decoders for a conversation, a page of conversations, an interaction and the receipt
 * of a command. Each group has a small message that is accepted and a `decode` helper that lays a
 * test's changes over it, encodes it with its schema and decodes the bytes. Conversation 2 at home
 * epoch 3 is used throughout, because `cursorText` builds the expected cursors for just that pair.
 * The tables of refusals name the reported field, and where several things are broken at once they
 * also fix the order of the checks.
 */
import { ParticipantKind } from '@quillstead/agent-protocol/conversation_records'
import { ContextBranchOrigin } from '@quillstead/agent-protocol/resource_records'
import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import {
  CommandAckSchema,
  CommandDisposition,
  GetConversationResponseSchema,
  GetInteractionResponseSchema,
  ListConversationsResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import { InteractionKind, InteractionStatus } from '@quillstead/agent-protocol/tool_records'
import { describe, expect, it, test } from 'vitest'
import { decodeCommandAck, decodeConversation, decodeConversationPage, decodeInteraction } from './conversations.ts'
import { encodeAgentLedgerCursor } from './ledger-cursor.ts'
import { content, contentRecord, encode, id, refusedField, TIME, TIME_TEXT, uuid } from './messages.fixture.ts'

/**
 * Written out here, not imported from the code under test, so a change of the schema name makes
 * these tests fail.
 */
const SCHEMA = 'quillstead.product.agent.v1'
/**
 * Cursors are opaque text in the records, so the expected text comes from the same encoder. Only
 * the sequence varies.
 */
const cursorText = (sequence: string) =>
  encodeAgentLedgerCursor({ conversation_id: uuid(2), home_epoch: '3', after_conversation_seq: sequence })

describe('a conversation', () => {
  const conversation = {
    tenantId: id(1),
    conversationId: id(2),
    kind: 1,
    lifecycle: 1,
    homeEpoch: 3n,
    executionOwnerParticipantId: id(5),
    createdAt: TIME,
    updatedAt: TIME,
  }
  // Stands beside the conversation in the reply and must agree with it on id and home epoch. The
  // sequence is left unset and reads as 0, hence `cursorText('0')` in the record.
  const latestCursor = { conversationId: id(2), homeEpoch: 3n }
  // `part` changes the conversation and `replyPart` the reply around it. The latter is spread
  // last, so it can also replace the conversation or the cursor as a whole.
  const decode = (part: object, replyPart?: object) =>
    decodeConversation(
      encode(GetConversationResponseSchema, { conversation: { ...conversation, ...part }, latestCursor, ...replyPart }),
    )
  // Lists stay in the record when they are empty, whereas single members without a value have no
  // key.
  const record = {
    schema_version: SCHEMA,
    tenant_id: uuid(1),
    conversation_id: uuid(2),
    kind: 'direct',
    title: '',
    lifecycle: 'active',
    home_epoch: '3',
    latest_cursor: cursorText('0'),
    active_activity_ids: [],
    active_run_ids: [],
    execution_owner_participant_id: uuid(5),
    participants: [],
    context_branches: [],
    created_at: TIME_TEXT,
    updated_at: TIME_TEXT,
  }

  it('has only the keys that have a value', () => {
    expect(decode({ workspaceId: { value: '' } })).toStrictEqual(record)
  })

  it('names its participants, its work and its branches', () => {
    const participant = { participantId: id(5), kind: ParticipantKind.AGENT, agentRef: id(6), joinedAt: TIME }
    // An edit branch, so it names both the edit group and the target message. The numbers all
    // differ, except that participant 5 is also its creator, so a mix-up of the ids would show.
    const branch = {
      branchId: id(7),
      forkFromRecordId: id(8),
      forkFromSequence: 9n,
      origin: ContextBranchOrigin.EDIT_REPLACEMENT,
      editGroupId: id(10),
      editTargetMessageId: id(11),
      createdBy: id(5),
      createdSequence: 12n,
      createdAt: TIME,
    }
    const owner = { ...participant, serviceRef: '', avatarRef: content(13) }
    // Runs and branches belong to the reply and participants to the conversation, so they go into
    // `decode` by different arguments.
    const work = { activeRunIds: [id(14)], activeContextBranchId: id(7), contextBranches: [branch] }
    expect(decode({ participants: [owner] }, work)).toStrictEqual({
      ...record,
      participants: [
        {
          participant_id: uuid(5),
          kind: 'agent',
          agent_id: uuid(6),
          display_name: '',
          avatar_ref: contentRecord(13),
          joined_at: TIME_TEXT,
        },
      ],
      active_run_ids: [uuid(14)],
      active_context_branch_id: uuid(7),
      context_branches: [
        {
          branch_id: uuid(7),
          fork_from_record_id: uuid(8),
          fork_from_sequence: '9',
          origin: 'edit_replacement',
          edit_group_id: uuid(10),
          edit_target_message_id: uuid(11),
          created_by: uuid(5),
          created_sequence: '12',
          created_at: TIME_TEXT,
        },
      ],
    })
  })

  // Many rows also drop the tenant, which shows that conversation id, home epoch and latest cursor
  // are checked before it. In the fourth row conversation 3 meets a cursor of conversation 2, in
  // the fifth epoch 4 meets epoch 3. A cursor epoch of 0 is reported as bad in itself, not as a
  // mismatch. The time of 2 to the power of 62 seconds fits the 64-bit field but lies far beyond
  // what a JavaScript date can hold.
  test.each([
    [{ conversationId: undefined, tenantId: undefined }, {}, 'conversation_id'],
    [{ homeEpoch: 0n, tenantId: undefined }, {}, 'conversation home_epoch'],
    [{ tenantId: undefined }, { latestCursor: undefined }, 'conversation latest_cursor'],
    [{ tenantId: undefined, conversationId: id(3) }, {}, 'conversation latest_cursor authority'],
    [{ tenantId: undefined, homeEpoch: 4n }, {}, 'conversation latest_cursor authority'],
    [{}, { latestCursor: { ...latestCursor, homeEpoch: 0n } }, 'latest cursor home_epoch'],
    [{ tenantId: { value: uuid(10).toUpperCase() } }, {}, 'conversation tenant_id'],
    [{ archivedAt: { seconds: 2n ** 62n } }, {}, 'timestamp'],
    [{}, { conversation: undefined }, 'conversation'],
  ])('with %o and %o is refused', (part, replyPart, field) => {
    expect(refusedField(() => decode(part, replyPart))).toBe(field)
  })

  // The origin decides which edit ids are accepted. A fork with only the group passes, but with
  // both ids it is refused; a preserved edit that names only the group is refused as well.
  test.each([
    [ContextBranchOrigin.FORK, { editGroupId: id(1) }, undefined],
    [ContextBranchOrigin.FORK, { editGroupId: id(1), editTargetMessageId: id(2) }, 'context branch edit identity'],
    [ContextBranchOrigin.EDIT_PRESERVED, { editGroupId: id(1) }, 'context branch edit identity'],
    [ContextBranchOrigin.UNSPECIFIED, {}, 'context branch origin'],
  ])('whose branch of origin %i names %o', (origin, edit, field) => {
    const branch = { branchId: id(7), forkFromRecordId: id(8), forkFromSequence: 9n, createdBy: id(5) }
    // `edit` holds only the ids under test, so a row without them leaves both unset.
    const contextBranches = [{ ...branch, createdSequence: 12n, createdAt: TIME, origin, ...edit }]
    const map = () => decode({}, { contextBranches })
    // A row without a field name expects the branch to be accepted.
    if (field) expect(refusedField(map)).toBe(field)
    else expect(map).not.toThrow()
  })
})

describe('a page of conversations', () => {
  // Here the latest cursor is inside the summary, and the home epoch is known only from it. Kind 2
  // and lifecycle 2 give 'team' and 'archived'.
  const summary = {
    tenantId: id(1),
    conversationId: id(2),
    kind: 2,
    title: 'Notes',
    lifecycle: 2,
    latestCursor: { conversationId: id(2), homeEpoch: 3n, afterConversationSeq: 4n },
    createdAt: TIME,
    updatedAt: TIME,
  }
  const decode = (part: object, pagePart?: object) =>
    decodeConversationPage(
      encode(ListConversationsResponseSchema, { conversations: [{ ...summary, ...part }], ...pagePart }),
    )

  it('tells how busy each one is', () => {
    // What a summary without `operational` gives: zeros and empty lists, not a missing member.
    const idle = {
      active_run_count: 0,
      queued_run_count: 0,
      running_run_count: 0,
      waiting_run_count: 0,
      cancelling_run_count: 0,
      wait_reasons: [],
      pending_interaction_count: 0,
      pending_interaction_kinds: [],
    }
    expect(decode({}, { nextCursor: { updatedAt: TIME, conversationId: id(2) } })).toStrictEqual({
      schema_version: SCHEMA,
      conversations: [
        {
          schema_version: SCHEMA,
          tenant_id: uuid(1),
          conversation_id: uuid(2),
          kind: 'team',
          title: 'Notes',
          lifecycle: 'archived',
          latest_cursor: cursorText('4'),
          has_active_run: false,
          operational: idle,
          created_at: TIME_TEXT,
          updated_at: TIME_TEXT,
        },
      ],
      next_cursor: { updated_at: TIME_TEXT, conversation_id: uuid(2) },
    })
    const { BUDGET, DELEGATION, DELEGATION_COMPLETIONS } = RunWaitReason
    // Three reasons go in and two come out: BUDGET is left out of the record, and both delegation
    // reasons become 'delegation', without the duplicate being removed.
    const operational = {
      activeRunCount: 3,
      waitReasons: [BUDGET, DELEGATION, DELEGATION_COMPLETIONS],
      pendingInteractionKinds: [InteractionKind.SELECTION],
    }
    expect(decode({ operational }).conversations[0]?.operational).toStrictEqual({
      ...idle,
      active_run_count: 3,
      wait_reasons: ['delegation', 'delegation'],
      pending_interaction_kinds: ['selection'],
    })
  })

  // Number 12 is refused, unlike BUDGET above, which is known and merely dropped.
  test.each([
    [{ latestCursor: undefined }, 'conversation summary latest_cursor'],
    [{ operational: { waitReasons: [12] } }, 'run wait reason'],
    [{ operational: { pendingInteractionKinds: [0] } }, 'interaction kind'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => decode(part))).toBe(field)
  })
})

describe('an interaction', () => {
  // Prompt, response schema and expiry are all required, even while the interaction is still
  // pending.
  const interaction = {
    interactionId: id(1),
    runId: id(2),
    kind: InteractionKind.APPROVAL,
    status: InteractionStatus.PENDING,
    promptRef: content(3),
    responseSchema: { schemaKey: 'approval@1' },
    requestedAt: TIME,
    expiresAt: TIME,
  }
  const decode = (part: object) =>
    decodeInteraction(encode(GetInteractionResponseSchema, { interaction: { ...interaction, ...part } }))

  it('names its prompt and the form of its response', () => {
    // Of the response schema only its key reaches the record, as plain text.
    expect(decode({})).toStrictEqual({
      schema_version: SCHEMA,
      interaction_id: uuid(1),
      run_id: uuid(2),
      kind: 'approval',
      status: 'pending',
      prompt_ref: contentRecord(3),
      response_schema_ref: 'approval@1',
      requested_at: TIME_TEXT,
      expires_at: TIME_TEXT,
    })
  })

  test.each([
    [{ promptRef: undefined }, 'interaction prompt_ref'],
    [{ responseSchema: undefined }, 'interaction response_schema_ref'],
    [{ expiresAt: undefined }, 'interaction expires_at'],
  ])('with %o is refused', (part, field) => {
    expect(refusedField(() => decode(part))).toBe(field)
  })
})

describe('the receipt of a command', () => {
  const ack = { commandId: id(1), disposition: CommandDisposition.COMMITTED, committedAt: TIME }
  // The receipt carries bare sequence numbers, so the caller has to supply the conversation and
  // the epoch that turn them into cursors. The defaults match those in `cursorText`.
  const decode = (part: object, conversation = uuid(2), epoch = '3') =>
    decodeCommandAck(encode(CommandAckSchema, { ...ack, ...part }), conversation, epoch)

  it('has cursors of the conversation that the command was for', () => {
    const record = { schema_version: SCHEMA, command_id: uuid(1), disposition: 'committed', committed_at: TIME_TEXT }
    expect(decode({})).toStrictEqual({ ...record, resources: [] })
    // A first sequence of 0 that is set gives a cursor, while one that is not set gives no key, so
    // the decoder must not treat 0 as absent.
    expect(decode({ firstConversationSeq: 0n, lastConversationSeq: 4n })).toStrictEqual({
      ...record,
      first_cursor: cursorText('0'),
      last_cursor: cursorText('4'),
      resources: [],
    })
  })

  it('names what the command created or changed', () => {
    // Pairs the name of the oneof case with the word in the record. `contextSnapshotId`, for
    // instance, becomes 'context_snapshot'.
    const cases = [
      ['conversationId', 'conversation'],
      ['messageId', 'message'],
      ['activityId', 'activity'],
      ['runId', 'run'],
      ['interactionId', 'interaction'],
      ['artifactId', 'artifact'],
      ['contextSnapshotId', 'context_snapshot'],
    ]
    // Each reference gets its index as id, so the result also proves that the order is kept.
    // Content is listed apart because its value is a whole content reference, from which only the
    // id is taken.
    const resourceRefs = [
      ...cases.map(([name], index) => ({ resource: { case: name, value: id(index) } })),
      { resource: { case: 'content', value: content(9) } },
    ]
    expect(decode({ resourceRefs }).resources).toEqual([
      ...cases.map(([, kind], index) => ({ kind, id: uuid(index) })),
      { kind: 'content', id: uuid(9) },
    ])
    // A reference that names nothing refuses the receipt; it is not skipped.
    expect(refusedField(() => decode({ resourceRefs: [{}] }))).toBe('command resource ref')
  })

  // The command id is missing in each row, yet it is reported only in the last, where both
  // arguments are good. The first row has a bad conversation and a bad epoch, and the conversation
  // comes first. An epoch must be above 0 and written without leading zeros, so '01' is refused
  // although it stands for 1.
  test.each([
    [uuid(10).toUpperCase(), '0', 'command conversation_id'],
    [uuid(2), '01', 'command home_epoch'],
    [uuid(2), '0', 'command home_epoch'],
    [uuid(2), '3', 'command_id'],
  ])('is refused for conversation %s and epoch %s before its own fields are read', (conversation, epoch, field) => {
    expect(refusedField(() => decode({ commandId: undefined }, conversation, epoch))).toBe(field)
  })
})
