/*
 * Settles a question that the agent has put to the user, either with an answer or by calling it
 * off. Both commands first look the question up and make sure that it belongs to the conversation
 * and is still pending, then leave the change itself to runs.settleQuestion and return the
 * question's id.
 */
import { CancelInteractionCommandSchema, RespondInteractionCommandSchema } from '@quillstead/agent-protocol/runtime'
import { InteractionKind, type InteractionResponse, InteractionStatus } from '@quillstead/agent-protocol/tool_records'
import type { ContentStore } from '../content/content-store.ts'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { Ledger } from '../ledger/ledger.ts'
import type { Runs } from '../ledger/runs.ts'
import type { ConversationRow, InteractionRow } from '../ledger/tables/conversations.ts'
import type { CommandExecutor } from './command-executor.ts'

/** What the user answers to the agent. */
export function questionCommands(
  ledger: Ledger,
  executor: CommandExecutor,
  contents: ContentStore,
  runs: Runs,
): DeviceHandlers {
  // The conversation is checked before the status, so nobody learns from another conversation
  // whether a question there is still open.
  function openQuestion(conversation: ConversationRow, id: { value: string } | undefined): InteractionRow {
    const question = ledger.store.first<InteractionRow>('SELECT * FROM interaction WHERE id = ?', id?.value ?? '')
    // An interaction knows only its run, and the run knows the conversation. The lookup counts on
    // that run being in the ledger.
    if (!question || ledger.run(question.run)!.conversation !== conversation.id) {
      throw new DeviceFailure('INTERACTION_NOT_FOUND', 'This question does not belong to the conversation')
    }
    // Expiry has a code of its own, so it must be asked before the general check below, which
    // would report it as settled.
    if (question.status === InteractionStatus.EXPIRED) {
      throw new DeviceFailure('INTERACTION_EXPIRED', 'This question has expired')
    }
    if (question.status !== InteractionStatus.PENDING) {
      throw new DeviceFailure('INTERACTION_NOT_PENDING', 'This question has been settled')
    }
    return question
  }

  return {
    respondInteraction: (command) =>
      executor.executeIn(
        { operation: 'respondInteraction', schema: RespondInteractionCommandSchema, command },
        (conversation, { participantId }) => {
          const question = openQuestion(conversation, command.interactionId)
          const answer = requireAnswer(question, command.response)
          // Comes before the question is settled: if the content is refused, the question stays
          // pending and can still be answered.
          if (answer.response.case === 'content') contents.require(answer.response.value)
          runs.settleQuestion(question, { answer }, participantId)
          return [{ case: 'interactionId', value: { value: question.id } }]
        },
      ),

    cancelInteraction: (command) =>
      executor.executeIn(
        { operation: 'cancelInteraction', schema: CancelInteractionCommandSchema, command },
        (conversation, { participantId }) => {
          const question = openQuestion(conversation, command.interactionId)
          // The word stands where an answer would be; the participant is recorded in the same way
          // for both.
          runs.settleQuestion(question, 'cancelled', participantId)
          return [{ case: 'interactionId', value: { value: question.id } }]
        },
      ),
  }
}

function requireAnswer({ kind }: InteractionRow, response: InteractionResponse | undefined): InteractionResponse {
  // Approvals and confirmations take an approval, and every other kind takes a content. A content
  // sent to a confirmation is refused, and so is a missing response, whose case is undefined.
  const isDecision = kind === InteractionKind.APPROVAL || kind === InteractionKind.CONFIRMATION
  if (response?.response.case === (isDecision ? 'approval' : 'content')) return response
  throw new DeviceFailure('INTERACTION_RESPONSE_INVALID', 'This is no answer to the question')
}
