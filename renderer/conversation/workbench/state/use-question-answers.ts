/*
 * Sends the user's decisions and answers to the controller that is open at that moment, and keeps
 * a text for those that can't be sent. Both id lists belong to the caller: an id is added before
 * its call and taken out here only when the call fails, so after a success it stays until
 * something outside removes it. A failed approval call is swallowed, while answering or cancelling
 * an interaction rejects to the caller.
 */
import { ref, type Ref } from 'vue'
import type { ConversationController } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { ConversationEntry } from '../../domain/entry.ts'
import { interactionAnswer } from './interaction-answer.ts'

export interface QuestionAnswerInputs {
  controller: Readonly<Ref<ConversationController | undefined>>
  /** Each stays in its list until the conversation says that it is settled. */
  resolvingApprovalIds: Ref<readonly string[]>
  respondingInteractionIds: Ref<readonly string[]>
}

/** Takes the user's answers to the agent, each question's only once at a time. */
export function useQuestionAnswers(inputs: QuestionAnswerInputs) {
  const { controller, resolvingApprovalIds, respondingInteractionIds } = inputs
  /** Why the last answer didn't even leave. */
  const answerError = ref('')

  /** The conversation says how it went. */
  async function resolveApproval(entry: ConversationEntry, decision: string): Promise<void> {
    const { approvalId, approvalResponseMode = 'decision' } = entry
    const held = controller.value
    // A second click on an approval that is still listed ends here without a text, unlike a second
    // answer to an interaction, which throws.
    if (!held || !approvalId || resolvingApprovalIds.value.includes(approvalId)) return
    if (approvalResponseMode !== 'decision' || !DECISIONS.has(decision)) {
      answerError.value = translate('desktop.vnext.conversation.approvalFailed')
      return
    }
    // By the time the rejection is swallowed, the id has left the list, so the user can decide
    // again.
    await whileListed(resolvingApprovalIds, approvalId, () => held.resolveApproval(approvalId, decision)).catch(
      () => {},
    )
  }

  async function respondInteraction(
    entry: ConversationEntry,
    optionIds: readonly string[],
    userInput?: string,
  ): Promise<void> {
    const { held, interaction } = openQuestion(entry)
    const answer = interactionAnswer(interaction, optionIds, userInput)
    // Refused before the id is listed, so an unusable answer doesn't block the next one.
    if (!answer) throw refuse()
    await whileListed(respondingInteractionIds, interaction.id, () => held.respondInteraction(interaction.id, answer))
  }

  async function cancelInteraction(entry: ConversationEntry): Promise<void> {
    const { held, interaction } = openQuestion(entry)
    await whileListed(respondingInteractionIds, interaction.id, () => held.cancelInteraction(interaction.id))
  }

  function openQuestion({ interaction }: ConversationEntry) {
    const held = controller.value
    if (!held || interaction?.status !== 'pending') throw refuse()
    if (respondingInteractionIds.value.includes(interaction.id)) {
      throw new Error('Interaction response is already being submitted')
    }
    return { held, interaction }
  }

  function refuse(): Error {
    answerError.value = translate('desktop.vnext.conversation.interactionFailed')
    return new Error(answerError.value)
  }

  return { answerError, resolveApproval, respondInteraction, cancelInteraction }
}

const DECISIONS: ReadonlySet<string> = new Set(['once', 'session', 'deny'])

async function whileListed(ids: Ref<readonly string[]>, id: string, send: () => Promise<void>): Promise<void> {
  // A new array replaces the old one, which even a shallow ref notices.
  ids.value = [...ids.value, id]
  try {
    await send()
  } catch (error) {
    // Filters the list as it is after the wait, so other ids that came or went meanwhile are
    // respected.
    ids.value = ids.value.filter((each) => each !== id)
    throw error
  }
}
