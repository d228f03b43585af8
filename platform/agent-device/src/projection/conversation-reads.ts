/*
 * Answers the read requests for a conversation: its view, its whole projection, one window of it,
 * the two together for a first load, and a single question. Handlers get the row through
 * `ownConversation`, which ties it to the actor, and hand that same row on to whatever builds the
 * reply. `readWindow` is shared by the window and the first load and leaves the ownership check to
 * its callers. A question is looked up the other way round, from its own row to its run and from
 * there to the conversation.
 */
import type { MessageInitShape } from '@bufbuild/protobuf'
import type {
  ConversationProjectionWindowCursor,
  GetConversationProjectionWindowResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import { InteractionStatus } from '@quillstead/agent-protocol/tool_records'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import { ownConversation } from '../ledger/own-conversation.ts'
import type { ConversationRow, InteractionRow } from '../ledger/tables/conversations.ts'
import { conversationView, type ConversationViewDependencies, cursorAt } from './conversation-view.ts'
import type { WindowReader } from './conversation-windows.ts'

/**
 * Stands in for a limit of 0, which is what an unset number in a protobuf message reads as. A
 * limit of 0 gives 40, 7 stays 7, and 250 is cut to 100.
 */
const DEFAULT_WINDOW = 40
const MAX_WINDOW = 100

export interface ConversationReadDependencies extends ConversationViewDependencies {
  windows: WindowReader
}

/** How pages see a conversation. All parts of a reply show it at the same moment. */
export function conversationReads(dependencies: ConversationReadDependencies): DeviceHandlers {
  const { ledger, reader, windows } = dependencies

  // Expects a row whose ownership has been checked. Without `before` it gives the newest window.
  function readWindow(
    conversation: ConversationRow,
    limit: number,
    before?: ConversationProjectionWindowCursor,
  ): MessageInitShape<typeof GetConversationProjectionWindowResponseSchema> {
    const { snapshot, olderBefore } = windows.read(conversation, {
      messages: Math.min(limit || DEFAULT_WINDOW, MAX_WINDOW),
      before: before && Number(before.beforeConversationSeq),
    })
    const { conversationId, homeEpoch } = snapshot
    // The head cursor names the head of the conversation even for an older window. `hasOlder` and
    // `olderCursor` come from the same value, so a cursor is present exactly when there is more to
    // read.
    return {
      projection: snapshot,
      headCursor: cursorAt(conversation, conversation.head),
      authoritySnapshotId: snapshot.snapshotId,
      hasOlder: olderBefore !== undefined,
      ...(olderBefore !== undefined && {
        olderCursor: { conversationId, homeEpoch, beforeConversationSeq: BigInt(olderBefore) },
      }),
    }
  }

  return {
    getConversation: ({ actor, conversationId }) =>
      conversationView(dependencies, ownConversation(ledger, actor, conversationId)),

    getConversationProjection({ actor, conversationId }) {
      const conversation = ownConversation(ledger, actor, conversationId)
      // No count of messages reaches Infinity, so the reader goes back to the first run and takes
      // the same path as for a window.
      const { snapshot } = windows.read(conversation, { messages: Infinity })
      return { snapshot, snapshotCursor: cursorAt(conversation, conversation.head) }
    },

    getConversationProjectionWindow: ({ actor, conversationId, limit, before }) =>
      readWindow(ownConversation(ledger, actor, conversationId), limit, before),

    getConversationReadBootstrap({ actor, conversationId, limit }) {
      // Looked up once for both halves of the reply, so the view and the window name the same
      // head.
      const conversation = ownConversation(ledger, actor, conversationId)
      return {
        conversation: conversationView(dependencies, conversation),
        window: readWindow(conversation, limit),
      }
    },

    getInteraction({ actor, interactionId }) {
      const id = interactionId?.value ?? ''
      const question = ledger.store.first<InteractionRow>('SELECT * FROM interaction WHERE id = ?', id)
      if (!question) throw new DeviceFailure('INTERACTION_NOT_FOUND', 'This question does not exist on this device')
      // A question knows just its run, and the run knows the conversation. Ownership is checked
      // before any record is read.
      const { conversation } = ledger.run(question.run)!
      ownConversation(ledger, actor, { value: conversation })

      // The table holds the state of the question and where it was asked. What was asked is in the
      // ledger record at that place.
      const requested = reader.record(conversation, question.requested_seq)
      const event = requested.payload.case === 'domainEvent' ? requested.payload.value.event : undefined
      // A row that points to some other record means a damaged ledger, not a bad request, hence a
      // plain error instead of a `DeviceFailure`.
      if (event?.case !== 'interactionRequested') throw new Error('The ledger names a wrong record')
      const { kind, promptRef, responseSchema, expiresAt } = event.value
      // With any other status `settled_seq` is not read, so it may be null then.
      const isAnswered = question.status === InteractionStatus.RESPONDED
      return {
        interaction: {
          interactionId,
          runId: { value: question.run },
          kind,
          status: question.status,
          promptRef,
          responseSchema,
          requestedAt: requested.occurredAt,
          expiresAt,
          respondedAt: isAnswered ? reader.record(conversation, question.settled_seq!).occurredAt : undefined,
        },
      }
    },
  }
}
