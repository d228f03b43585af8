import { create, fromBinary } from '@bufbuild/protobuf'
import { PrincipalKind } from '@quillstead/agent-protocol/common'
import { ParticipantKind } from '@quillstead/agent-protocol/conversation_records'
import {
  type CommandAck,
  CommandAckSchema,
  type CommandMetadata,
  CommandMetadataSchema,
} from '@quillstead/agent-protocol/runtime'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import { replyUnder } from '../../../commands/command-executor.ts'
import type { SharedCommands } from '../../../conversations.ts'
import type { Answer } from '../../../handlers.ts'
import { HOME_EPOCH } from '../../../ledger/ledger.ts'
import { HomeRefusal, REFUSAL } from '../../contract.ts'
import type { Visit } from './visit.ts'

/**
 * Gives a member's commands to the handlers of the owner's own. Who speaks follows from the lane, whatever a command
 * says. Therefore each is built anew from the few things that a member may say in it.
 */
export interface Speaker {
  /** Each counts once, by its command id. */
  give<Name extends keyof SharedCommands>(name: Name, command: Parameters<SharedCommands[Name]>[0]): CommandAck
  /** What was answered to a command that has been carried out. */
  answered(name: keyof SharedCommands, commandId: string): CommandAck | undefined
  metadata(given: CommandMetadata | undefined, conversationId: string): CommandMetadata
  /** Under which name the member speaks in a conversation. Whoever hasn't taken part yet joins it. */
  join(conversationId: string): string
}

export function createSpeaker(visit: Visit): Speaker {
  const { home, principalId, isOwner } = visit
  const { project } = home
  const { ledger, reader, store, commandsBy } = home.ledger
  const handlers = commandsBy({ participantId: isOwner ? undefined : principalId })

  function hasJoined(conversationId: string): boolean {
    return reader.conversationEvents(conversationId).some(({ participantId, payload }) => {
      const event = payload.case === 'domainEvent' ? payload.value.event.case : undefined
      return event === 'participantJoined' && participantId!.value === principalId
    })
  }

  return {
    give(name, command) {
      const handler = handlers[name] as (given: typeof command, call: object) => Answer<typeof CommandAckSchema>
      return fromBinary(CommandAckSchema, handler(command, {}) as Uint8Array)
    },

    answered(name, commandId) {
      const reply = replyUnder(store, project.tenant, commandId, name)
      return reply && fromBinary(CommandAckSchema, reply)
    },

    metadata(given, conversationId) {
      const { commandId, conversationGuard } = given ?? {}
      if (!commandId?.value) throw new HomeRefusal(REFUSAL.invalid)
      return create(CommandMetadataSchema, {
        commandId,
        actor: {
          tenantId: { value: project.tenant },
          principalId: { value: project.principal },
          principalKind: PrincipalKind.USER,
        },
        idempotencyKey: commandId.value,
        issuedAt: timestampFromMs(ledger.now()),
        correlationId: { value: commandId.value },
        conversationGuard: {
          conversationId: { value: conversationId },
          expectedHomeEpoch: HOME_EPOCH,
          expectedConversationSeq: conversationGuard?.expectedConversationSeq,
        },
      })
    },

    join(conversationId) {
      if (isOwner) return ledger.conversation(conversationId)!.user_participant
      if (!hasJoined(conversationId)) {
        const displayName = visit.require().name || 'Member'
        ledger.append(
          { conversationId, participantId: principalId },
          {
            case: 'participantJoined',
            value: { kind: ParticipantKind.USER, displayName, principalRef: { value: principalId } },
          },
        )
      }
      return principalId
    },
  }
}
