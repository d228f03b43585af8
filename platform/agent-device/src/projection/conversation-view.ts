/*
 * Builds the view of a conversation that leaves out its messages, and the small pieces that other
 * views can share. The main function starts from a row that the caller has already read, asks the
 * store for open runs and branches, and replays the conversation's events to learn who takes part.
 * `describe`, `cursorAt` and `lifecycleOf` need nothing but the values passed in. Fields that are
 * null in the row become undefined, which leaves them unset in the message.
 */
import type { MessageInitShape } from '@bufbuild/protobuf'
import { ConversationLifecycle } from '@quillstead/agent-protocol/conversation_records'
import type { LedgerRecord } from '@quillstead/agent-protocol/records'
import { ContextBranchOrigin } from '@quillstead/agent-protocol/resource_records'
import type { GetConversationResponseSchema, ParticipantSchema } from '@quillstead/agent-protocol/runtime'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import type { ContentStore } from '../content/content-store.ts'
import { HOME_EPOCH, type Ledger } from '../ledger/ledger.ts'
import type { RunReader } from '../ledger/run-reader.ts'
import type { BranchRow, ConversationRow } from '../ledger/tables/conversations.ts'
import { otherWaysOf } from './other-ways.ts'

export interface ConversationViewDependencies {
  ledger: Ledger
  contents: ContentStore
  reader: RunReader
}

/** A conversation without its messages. */
export function conversationView(
  dependencies: ConversationViewDependencies,
  conversation: ConversationRow,
): MessageInitShape<typeof GetConversationResponseSchema> {
  const { contents, reader } = dependencies
  const { store } = dependencies.ledger
  // `head_at` serves as the time of the last update, so that time belongs to the head which
  // `latestCursor` names.
  const { id, agent_participant, created_at, head_at, archived_at } = conversation
  // A run is open as long as it has no `ended_revision`. Both id lists below come from this one
  // result, so the run and the activity at the same index belong together.
  const open = store.all<{ id: string; activity: string }>(
    'SELECT id, activity FROM run WHERE conversation = ? AND ended_revision IS NULL ORDER BY first_seq',
    id,
  )
  // Read once for two uses: the list of forks in the reply and `otherWaysOf`.
  const branches = store.all<BranchRow>('SELECT * FROM branch WHERE conversation = ? ORDER BY created_seq', id)
  // Ended runs count here, unlike in `open`, so a conversation that is idle keeps its active
  // branch. One without any run has none to name.
  const hasBegun = store.first('SELECT 1 FROM run WHERE conversation = ?', id) !== undefined
  return {
    conversation: {
      ...describe(conversation),
      homeEpoch: HOME_EPOCH,
      executionOwnerParticipantId: { value: agent_participant },
      participants: participantsOf(reader.conversationEvents(id)),
      createdAt: timestampFromMs(created_at),
      updatedAt: timestampFromMs(head_at),
      archivedAt: archived_at === null ? undefined : timestampFromMs(archived_at),
    },
    latestCursor: cursorAt(conversation, conversation.head),
    activeActivityIds: open.map(({ activity }) => ({ value: activity })),
    activeRunIds: open.map((run) => ({ value: run.id })),
    // The first branch begins with the first message. It was never forked, so only its id is known.
    activeContextBranchId: hasBegun ? { value: conversation.branch } : undefined,
    contextBranches: branches.map((branch) => ({
      branchId: { value: branch.id },
      parentBranchId: { value: branch.parent },
      forkFromRecordId: { value: branch.fork_record },
      forkFromSequence: BigInt(branch.fork_seq),
      branchSummaryRef: branch.summary === null ? undefined : contents.named(branch.summary),
      origin: ContextBranchOrigin.FORK,
      createdBy: { value: branch.created_by },
      createdSequence: BigInt(branch.created_seq),
      createdAt: timestampFromMs(branch.created_at),
    })),
    otherWays: otherWaysOf(dependencies, conversation, branches),
  }
}

/** What all views of a conversation say of it. */
export function describe(conversation: ConversationRow) {
  // A conversation without a workspace has null in its row and leaves the field unset.
  const { id, tenant, workspace, kind, title } = conversation
  return {
    tenantId: { value: tenant },
    conversationId: { value: id },
    workspaceId: workspace === null ? undefined : { value: workspace },
    kind,
    title,
    lifecycle: lifecycleOf(conversation),
  }
}

/**
 * Takes the position apart from the row, so a cursor can point to other places than the head.
 * `seq` must be a whole number, because BigInt throws on fractions and on Infinity.
 */
export function cursorAt({ id }: Pick<ConversationRow, 'id'>, seq: number) {
  return { conversationId: { value: id }, homeEpoch: HOME_EPOCH, afterConversationSeq: BigInt(seq) }
}

/**
 * Depends on `archived_at` alone, so clearing that column makes a conversation active again.
 */
export function lifecycleOf({ archived_at }: ConversationRow): ConversationLifecycle {
  return archived_at === null ? ConversationLifecycle.ACTIVE : ConversationLifecycle.ARCHIVED
}

/** In the order in which they came. */
function participantsOf(records: readonly LedgerRecord[]): Participant[] {
  // A Map keeps a key at its first place when it is set again. Somebody who joins, leaves and
  // joins again keeps the old place, but the entry is replaced as a whole: `joinedAt` is new and
  // `leftAt` is gone.
  const participants = new Map<string, Participant>()
  for (const { participantId, occurredAt, payload } of records) {
    if (payload.case !== 'domainEvent') continue
    const { event } = payload.value
    // Read before the kind of event is known, so every domain event handed in must name a
    // participant, or this throws.
    const id = participantId!.value
    // Adds the time of leaving to what joining has set. Without an earlier entry the spread of
    // undefined adds nothing, and `leftAt` stands alone.
    if (event.case === 'participantLeft') participants.set(id, { ...participants.get(id), leftAt: occurredAt })
    if (event.case !== 'participantJoined') continue
    const { kind, displayName, principalRef, agentRef } = event.value
    participants.set(id, { participantId, kind, displayName, principalRef, agentRef, joinedAt: occurredAt })
  }
  return [...participants.values()]
}

type Participant = MessageInitShape<typeof ParticipantSchema>
