import { createHash } from 'node:crypto'
import {
  create,
  type DescMessage,
  fromBinary,
  type MessageInitShape,
  type MessageShape,
  toBinary,
} from '@bufbuild/protobuf'
import {
  CommandAckSchema,
  CommandDisposition,
  type CommandMetadata,
  CommandMetadataSchema,
  type CommandResourceRefSchema,
} from '@quillstead/agent-protocol/runtime'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import { DeviceFailure } from '../failure.ts'
import { HOME_EPOCH, type Ledger } from '../ledger/ledger.ts'
import { ownConversation } from '../ledger/own-conversation.ts'
import type { ConversationRow } from '../ledger/tables/conversations.ts'
import type { Store } from '../storage/store.ts'

/** Carries out each command once, however often it comes. */
export interface CommandExecutor {
  /**
   * One transaction, with the reply in it: the same command gets the same reply again, also after a crash. The action
   * answers what the command has created or changed.
   */
  execute<Schema extends DescMessage>(
    order: CommandOrder<Schema>,
    action: (metadata: CommandMetadata) => CommandResource[],
  ): Uint8Array
  /** Like `execute`, for a conversation that exists and has not changed its meaning since the sender saw it. */
  executeIn<Schema extends DescMessage>(
    order: CommandOrder<Schema>,
    action: (conversation: ConversationRow, origin: CommandOrigin) => CommandResource[],
  ): Uint8Array
  /** Like `executeIn`, for commands with a reply of their own. The second time that says that it is a duplicate. */
  answerIn<Schema extends DescMessage, Reply extends DescMessage>(
    order: CommandOrder<Schema>,
    reply: Reply,
    action: (conversation: ConversationRow, origin: CommandOrigin) => MessageInitShape<Reply>,
  ): Uint8Array
  /** The reply to a command that has been carried out, if it has. */
  recall<Schema extends DescMessage>(order: CommandOrder<Schema>): Uint8Array | undefined
}

export interface CommandOrder<Schema extends DescMessage> {
  operation: string
  schema: Schema
  command: MessageShape<Schema> & { metadata?: CommandMetadata }
  /** Stands for fields that may differ between two builds of the same command. */
  sameAs?: Partial<MessageShape<Schema>>
}

/** Whoever gives commands by way of a shared project. Without a participant of their own they are the owner. */
export interface SharedSpeaker {
  participantId?: string
}

/** What all records of a command have in common. */
export interface CommandOrigin {
  conversationId: string
  participantId: string
  /** Whether it came by way of a shared project. */
  isShared: boolean
  correlationId: string
  causationId: string
}

type CommandResource = NonNullable<MessageInitShape<typeof CommandResourceRefSchema>['resource']>

/** Commands are the owner's own, unless there is a speaker. */
export function createCommandExecutor(ledger: Ledger, speaker?: SharedSpeaker): CommandExecutor {
  const { store } = ledger

  const executor: CommandExecutor = {
    execute: (order, action) =>
      store.transaction(() => {
        const known = executor.recall(order)
        if (known) return known
        const metadata = metadataOf(order)
        const { commandId, conversationGuard } = metadata
        const conversationId = conversationGuard?.conversationId?.value ?? ''
        const before = ledger.conversation(conversationId)?.head ?? 0
        const resources = action(metadata)
        const { head, head_at } = ledger.conversation(conversationId)!
        const ack = create(CommandAckSchema, {
          commandId,
          disposition: CommandDisposition.COMMITTED,
          committedAt: timestampFromMs(head_at),
          // Without records of its own the command has no place in the ledger.
          ...(head > before && { firstConversationSeq: BigInt(before + 1), lastConversationSeq: BigInt(head) }),
          resourceRefs: resources.map((resource) => ({ resource })),
        })
        return keepReply(order, toBinary(CommandAckSchema, ack))
      }),

    executeIn: (order, action) =>
      executor.execute(order, (metadata) => {
        const conversation = guardedConversation(metadata)
        return action(conversation, originIn(conversation, metadata))
      }),

    answerIn: (order, schema, action) =>
      store.transaction(() => {
        const known = keptReply(order)
        if (known) return toBinary(schema, { ...fromBinary(schema, known), duplicate: true })
        const metadata = metadataOf(order)
        const conversation = guardedConversation(metadata)
        const reply = action(conversation, originIn(conversation, metadata))
        return keepReply(order, toBinary(schema, create(schema, reply)))
      }),

    recall(order) {
      const known = keptReply(order)
      if (!known) return undefined
      const ack = fromBinary(CommandAckSchema, known)
      return toBinary(CommandAckSchema, { ...ack, disposition: CommandDisposition.DUPLICATE })
    },
  }

  function keepReply<Schema extends DescMessage>(order: CommandOrder<Schema>, reply: Uint8Array): Uint8Array {
    const { actor, idempotencyKey } = metadataOf(order)
    store.run(
      'INSERT INTO command (tenant, operation, key, identity, ack) VALUES (?, ?, ?, ?, ?)',
      actor!.tenantId!.value,
      order.operation,
      idempotencyKey,
      identityOf(order),
      reply,
    )
    return reply
  }

  function keptReply<Schema extends DescMessage>(order: CommandOrder<Schema>): Uint8Array | undefined {
    const { actor, idempotencyKey } = metadataOf(order)
    const known = store.first<{ identity: Uint8Array; ack: Uint8Array }>(
      'SELECT identity, ack FROM command WHERE tenant = ? AND operation = ? AND key = ?',
      actor!.tenantId!.value,
      order.operation,
      idempotencyKey,
    )
    if (known && Buffer.compare(known.identity, identityOf(order)) !== 0) {
      throw new DeviceFailure('IDEMPOTENCY_CONFLICT', 'Another command has been carried out under this key')
    }
    return known?.ack
  }

  function originIn({ id, user_participant }: ConversationRow, metadata: CommandMetadata): CommandOrigin {
    return {
      conversationId: id,
      participantId: speaker?.participantId ?? user_participant,
      isShared: speaker !== undefined,
      correlationId: metadata.correlationId!.value,
      causationId: metadata.commandId!.value,
    }
  }

  function guardedConversation({ actor, conversationGuard: guard }: CommandMetadata): ConversationRow {
    const conversation = ownConversation(ledger, actor, guard?.conversationId)
    if (guard?.expectedHomeEpoch !== HOME_EPOCH) {
      throw new DeviceFailure('CONVERSATION_EPOCH_STALE', 'This conversation has moved')
    }
    // Whoever cancels or approves while an answer streams is always a little behind. That is no conflict.
    const seen = Number(guard.expectedConversationSeq ?? conversation.head)
    if (seen < conversation.binding_seq || seen > conversation.head) {
      const message = 'This conversation has changed in the meantime'
      throw new DeviceFailure('CONVERSATION_SEQ_CONFLICT', message, { retryable: true })
    }
    return conversation
  }

  return executor
}

/** The first reply to whatever was done under a key, encoded. */
export function replyUnder(store: Store, tenant: string, key: string, operation: string): Uint8Array | undefined {
  const one = 'SELECT ack FROM command WHERE tenant = ? AND operation = ? AND key = ?'
  return store.first<{ ack: Uint8Array }>(one, tenant, operation, key)?.ack
}

function metadataOf<Schema extends DescMessage>({ command: { metadata } }: CommandOrder<Schema>): CommandMetadata {
  const isComplete =
    metadata?.actor?.tenantId &&
    metadata.actor.principalId &&
    metadata.commandId &&
    metadata.correlationId &&
    metadata.idempotencyKey !== ''
  if (!isComplete) throw new DeviceFailure('INVALID_COMMAND', 'The command is incomplete')
  return metadata
}

/**
 * What makes two commands the same. A command that is sent again is built afresh: at another time, from a newer state
 * of the conversation, with another grant.
 */
function identityOf<Schema extends DescMessage>(order: CommandOrder<Schema>): Uint8Array {
  const { schema, command, sameAs } = order
  const { actor, conversationGuard } = metadataOf(order)
  const metadata = create(CommandMetadataSchema, {
    actor,
    conversationGuard: { conversationId: conversationGuard?.conversationId },
  })
  return createHash('sha256')
    .update(toBinary(schema, { ...command, ...sameAs, metadata }))
    .digest()
}
