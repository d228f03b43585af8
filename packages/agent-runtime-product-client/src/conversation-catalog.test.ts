/*
 * Checks how the catalog decoders turn Protobuf replies into plain records. Messages are written
 * as partial objects, encoded with their schema and decoded from the bytes, so parsing and mapping
 * are tested together. `summary` is a small conversation that is accepted and `summaryRecord` is
 * exactly what it gives; the tests of pages and changes reuse both. Refusals are told apart by the
 * field name that `refusedField` returns.
 */
import {
  CatalogActionKind,
  CatalogAttentionKind,
  CatalogExecutionOutcomeKind,
  CatalogGoalPursuitStatus,
  CatalogRecoverability,
  CatalogStandingGoalStatus,
  CatalogWaitReason,
  ConversationCatalogChangeV2Schema,
  ConversationReadReceiptAckSchema,
  ListConversationCatalogV2ResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import { describe, expect, it, test } from 'vitest'
import {
  decodeConversationCatalogChangeV2Bytes,
  decodeConversationCatalogPageV2,
  decodeConversationReadReceiptAck,
} from './conversation-catalog.ts'
import { encode, id, refusedField, TIME, TIME_TEXT, uuid } from './messages.fixture.ts'

/**
 * Four different numbers, so that swapped fields would show. The names are the same in message and
 * record, so this object serves as input and as expectation.
 */
const counts = { queued: 1, running: 2, waiting: 3, cancelling: 4 }
/**
 * `child` and `pursuit` are empty but present: an empty message reads as four zeros, while a
 * missing one is refused.
 */
const execution = { root: counts, child: {}, pursuit: {}, waitReasons: [CatalogWaitReason.COMPLETIONS] }

/**
 * Takes the id as an object, not a number, so that a malformed one can be passed too.
 */
const onDevice = (deviceId: object) => ({ home: { case: 'device', value: { deviceId } } })

/**
 * `execution`, `actionRequired` and `unread` have to be there even with nothing in them, and the
 * home epoch must be above 0. The revision and the activity position are left unset and come out
 * as '0'.
 */
const summary = {
  tenantId: id(1),
  conversationId: id(2),
  kind: 1,
  lifecycle: 1,
  controlHome: { home: { case: 'cloud', value: {} } },
  homeEpoch: 3n,
  lastUserVisibleActivityAt: TIME,
  metadataUpdatedAt: TIME,
  execution,
  actionRequired: {},
  unread: {},
}

/**
 * 64-bit numbers are decimal strings here, while the 32-bit counts stay numbers. Optional members
 * such as `pursuit_status` are missing altogether, which `toStrictEqual` tells apart from
 * undefined.
 */
const summaryRecord = {
  schema_version: 'quillstead.product.agent.v1',
  tenant_id: uuid(1),
  conversation_id: uuid(2),
  kind: 'direct',
  title: '',
  lifecycle: 'active',
  control_home: { kind: 'cloud' },
  home_epoch: '3',
  catalog_revision: '0',
  last_activity_position: '0',
  last_user_visible_activity_at: TIME_TEXT,
  metadata_updated_at: TIME_TEXT,
  execution: {
    root: counts,
    child: { queued: 0, running: 0, waiting: 0, cancelling: 0 },
    pursuit: { queued: 0, running: 0, waiting: 0, cancelling: 0 },
    wait_reasons: ['completions'],
  },
  action_required: { count: 0, kinds: [] },
  unread: { count: 0, seen_through: '0', latest_visible_revision: '0' },
}

const decodePage = (page: object) =>
  decodeConversationCatalogPageV2(encode(ListConversationCatalogV2ResponseSchema, page))
/**
 * The spread is shallow: a part replaces a whole member, so a test that changes one count group
 * must repeat the rest of `execution`. A member set to undefined is left out of the message.
 */
const decodeSummary = (part: object) => decodePage({ conversations: [{ ...summary, ...part }] }).conversations[0]

describe('a conversation of the catalog', () => {
  it('has only the keys that have a value', () => {
    expect(decodeSummary({ workspaceId: { value: '' } })).toStrictEqual(summaryRecord)
  })

  it('tells what the user must know', () => {
    // Used with a recoverability in `latestOutcome` and without one in `latestUnreadOutcome`, so
    // the test covers both the key and its absence. UNKNOWN is a value like the others and gives
    // the word 'unknown'.
    const outcome = { kind: CatalogExecutionOutcomeKind.FAILED, errorClass: 'quota' }
    const full = {
      workspaceId: id(3),
      controlHome: onDevice(id(4)),
      actionRequired: { count: 2, highestPriority: CatalogActionKind.USER_INPUT, kinds: [CatalogActionKind.OAUTH] },
      standingGoalStatus: CatalogStandingGoalStatus.ACHIEVED,
      pursuitStatus: CatalogGoalPursuitStatus.PENDING,
      latestOutcome: { ...outcome, recoverability: CatalogRecoverability.UNKNOWN },
      unread: {
        count: 5,
        seenThrough: 6n,
        latestVisibleRevision: 7n,
        latestUnreadKind: CatalogAttentionKind.CHILD_REPORT,
        latestUnreadOutcome: outcome,
      },
    }
    expect(decodeSummary(full)).toStrictEqual({
      ...summaryRecord,
      workspace_id: uuid(3),
      control_home: { kind: 'device', device_id: uuid(4) },
      action_required: { count: 2, highest_priority: 'user_input', kinds: ['oauth'] },
      standing_goal_status: 'achieved',
      pursuit_status: 'pending',
      latest_outcome: { kind: 'failed', error_class: 'quota', recoverability: 'unknown' },
      unread: {
        count: 5,
        seen_through: '6',
        latest_visible_revision: '7',
        latest_unread_kind: 'child_report',
        latest_unread_outcome: { kind: 'failed', error_class: 'quota' },
      },
    })
  })

  // The first three rows break several members at once and so fix the order of the checks:
  // execution, actions, unread, and only then the identifiers. The first lacks execution, actions
  // and tenant, and must report execution. Further down, an identifier in upper case is refused,
  // and so are enum numbers without a word, such as 0, 8 and 13.
  test.each([
    [{ execution: undefined, actionRequired: undefined, tenantId: undefined }, 'execution'],
    [{ actionRequired: undefined, unread: undefined }, 'actions'],
    [{ unread: undefined, tenantId: undefined }, 'unread'],
    [{ workspaceId: { value: 'ABC' } }, 'workspace_id'],
    [{ controlHome: {} }, 'control_home'],
    [{ controlHome: onDevice({ value: uuid(10).toUpperCase() }) }, 'device_id'],
    [{ homeEpoch: 0n }, 'home_epoch'],
    [{ execution: { ...execution, child: undefined } }, 'child counts'],
    [{ execution: { ...execution, waitReasons: [0] } }, 'wait reason'],
    [{ actionRequired: { highestPriority: 0 } }, 'action kind'],
    [{ standingGoalStatus: 0 }, 'Goal status'],
    [{ pursuitStatus: 8 }, 'Pursuit status'],
    [{ latestOutcome: {} }, 'outcome'],
    [{ latestOutcome: { kind: 1, recoverability: 0 } }, 'recoverability'],
    [{ unread: { latestUnreadKind: 13 } }, 'attention kind'],
  ])('with %o is refused', (part, field) => {
    // The rows leave out the prefix that these field names share.
    expect(refusedField(() => decodeSummary(part))).toBe(`Conversation Catalog ${field}`)
  })
})

describe('a page of the catalog', () => {
  it('says where the next one begins', () => {
    const nextCursor = { snapshotPosition: 8n, afterActivityAt: TIME, afterConversationId: id(2) }
    expect(decodePage({ snapshotPosition: 8n, conversations: [summary], nextCursor })).toStrictEqual({
      schema_version: 'quillstead.product.agent.v1',
      snapshot_position: '8',
      conversations: [summaryRecord],
      next_cursor: { snapshot_position: '8', after_activity_at: TIME_TEXT, after_conversation_id: uuid(2) },
    })
    // Without a cursor in the reply the key is missing, not undefined.
    expect(decodePage({})).not.toHaveProperty('next_cursor')
  })

  it('is refused whole when one conversation is broken', () => {
    // The sound conversation before it is not returned either. This field name has no catalog
    // prefix because `conversationKind` reports it without one.
    const broken = { ...summary, kind: 5 }
    expect(refusedField(() => decodePage({ conversations: [summary, broken] }))).toBe('conversation kind')
  })
})

describe('a change of the catalog', () => {
  // `change` may be undefined, which encodes a message whose oneof is not set.
  const decode = (change?: object) =>
    decodeConversationCatalogChangeV2Bytes(encode(ConversationCatalogChangeV2Schema, { latestPosition: 9n, ...change }))
  const head = { schema_version: 'quillstead.product.agent.v1', latest_position: '9' }

  // The value of the oneof turns up under a different key for each kind. For a resync the boolean
  // is only checked, and the record has nothing but its kind.
  test.each([
    [
      { case: 'upsert', value: summary },
      { kind: 'upsert', conversation: summaryRecord },
    ],
    [
      { case: 'remove', value: id(2) },
      { kind: 'remove', conversation_id: uuid(2) },
    ],
    [{ case: 'resyncRequired', value: true }, { kind: 'resync_required' }],
  ])('%o', (change, record) => {
    expect(decode({ change })).toStrictEqual({ ...head, ...record })
  })

  // A oneof remembers which case was set even if its value is false, so the third row reaches the
  // resync branch and is refused there, not as a missing change.
  test.each([
    [undefined, 'change'],
    [{ case: 'remove', value: {} }, 'removal'],
    [{ case: 'resyncRequired', value: false }, 'resync'],
  ])('%o is refused', (change, field) => {
    expect(refusedField(() => decode({ change }))).toBe(`Conversation Catalog ${field}`)
  })
})

it('reads the receipt for what the user has seen', () => {
  // Ids 1 and 2 differ so that swapping principal and conversation would be noticed.
  const receipt = { principalId: id(1), conversationId: id(2), seenThrough: 3n, changed: true }
  expect(decodeConversationReadReceiptAck(encode(ConversationReadReceiptAckSchema, receipt))).toStrictEqual({
    schema_version: 'quillstead.product.agent.v1',
    principal_id: uuid(1),
    conversation_id: uuid(2),
    seen_through: '3',
    changed: true,
  })
})
