/*
 * Carries out what the user asks for on an entry or on the conversation as a whole, from taking a
 * message back to loading older ones. Each command takes hold of the controller as it starts and
 * stays with it, so a switch of conversation in between doesn't redirect it. Recall and branch
 * also list the entry's id while they run, which blocks a second start, and go through
 * `binding.whileOpen`. Recall, branch and retry pass through `measured`, which reports the outcome
 * to telemetry and hands failures back. Apart from retry, a failure becomes a text for the user
 * through `tell`.
 */
import { type Ref, shallowRef } from 'vue'
import type { KeepDraft, OtherWay, RecalledDraft, TurnTarget } from '../../../agent-runtime/session/turn-recall.ts'
import type { ConversationController } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { startCommandAcknowledgement } from '../../../shell/telemetry/telemetry.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { ConversationEntry } from '../../domain/entry.ts'
import type { useConversationControllerBinding } from './use-controller-binding.ts'

export interface EntryActionInputs {
  binding: Pick<ReturnType<typeof useConversationControllerBinding>, 'controller' | 'whileOpen'>
  entries: Readonly<Ref<readonly ConversationEntry[]>>
  errorMessage: Ref<string>
  /** Puts a message that is being taken back where the user writes in that conversation. */
  restoreRecalledDraft: (conversationId: string, draft: RecalledDraft) => void
}

/** What the user can do with something that was said, each once at a time. */
export function useConversationWorkbenchActions(inputs: EntryActionInputs) {
  const { binding, entries, errorMessage, restoreRecalledDraft } = inputs
  const { controller } = binding
  const recallingEntryIds = shallowRef<readonly string[]>([])
  const branchingEntryIds = shallowRef<readonly string[]>([])

  async function recall(entry: ConversationEntry): Promise<void> {
    // Taken before the question is asked, since the user may be in another conversation by the
    // time it is answered.
    const held = controller.value
    if (!held || !entry.turnId || recallingEntryIds.value.includes(entry.id)) return
    // What never reached the agent goes alone.
    if (!entry.localSubmission && isFollowed(entry) && !(await askToRecall())) return
    await whileListed(recallingEntryIds, entry, async () => {
      try {
        // Bound to `held.id` and not to the current controller, so the text returns to the
        // conversation it was taken from.
        const keep: KeepDraft = (draft) => restoreRecalledDraft(held.id, draft)
        const recalled = binding.whileOpen(held, () => held.recallTurn(turnOf(entry), keep))
        await measured('message.recall', held, recalled)
      } catch (error) {
        tell(held, error, translate('desktop.vnext.conversation.recallFailed'))
      }
    })
  }

  /** All that came after a message goes with it. */
  function isFollowed({ id }: ConversationEntry): boolean {
    // With user, assistant, system, the first is followed by the assistant's entry and the answer
    // is true; for the second only a system entry is left, so false. An id that isn't listed gives
    // -1, the slice starts at 0, and the whole list counts as following.
    const index = entries.value.findIndex((entry) => entry.id === id)
    return entries.value.slice(index + 1).some(({ participantKind }) => participantKind !== 'system')
  }

  async function branch(entry: ConversationEntry): Promise<void> {
    const held = controller.value
    const turn = turnOf(entry)
    // `turnOf` leaves out ids that are missing, so an object without keys means there is nothing
    // to name the branching point by.
    if (!held || Object.keys(turn).length === 0 || branchingEntryIds.value.includes(entry.id)) return
    await whileListed(branchingEntryIds, entry, async () => {
      try {
        const branched = binding.whileOpen(held, () => held.branchTurn(turn))
        await measured('conversation.branch', held, branched)
      } catch (error) {
        tell(held, error, translate('desktop.vnext.conversation.branchFailed'))
      }
    })
  }

  async function takeOtherWay(way: OtherWay): Promise<void> {
    const held = controller.value
    await held
      ?.takeOtherWay(way)
      .catch((error: unknown) => tell(held, error, translate('desktop.vnext.conversation.timeline.otherWay.failed')))
  }

  /** The conversation says how it went. */
  async function retry({ runId, runAttempt, runRecovery }: ConversationEntry): Promise<void> {
    const held = controller.value
    // An attempt of 0 stops here too, not just a missing one.
    if (!held || !runId || !runAttempt) return
    const retried = runRecovery
      ? measured('run.resume', held, held.resume(runId, runAttempt, runRecovery.action))
      : measured('run.retry', held, held.retry(runId, runAttempt))
    // `measured` has already reported the failure and thrown it again; without this catch it would
    // reach the caller.
    await retried.catch(() => {})
  }

  async function openActivity(activityId: string): Promise<void> {
    const held = controller.value
    await held
      ?.openActivity(activityId)
      .catch((error: unknown) => tell(held, error, translate('desktop.vnext.conversation.activityOpenFailed')))
  }

  async function loadOlder(): Promise<void> {
    const held = controller.value
    await held
      ?.loadOlder()
      .catch((error: unknown) => tell(held, error, translate('desktop.vnext.conversation.loadFailed')))
  }

  /** Whoever has gone elsewhere meanwhile has nothing to do with it. */
  function tell(held: ConversationController, error: unknown, fallback: string): void {
    // Compares the controller itself, so a late failure can't put its text over another
    // conversation.
    if (controller.value === held) errorMessage.value = describeError(error, fallback)
  }

  return { recallingEntryIds, branchingEntryIds, recall, branch, takeOtherWay, retry, openActivity, loadOlder }
}

function turnOf({ messageId, turnId, runId, clientMessageId }: ConversationEntry): TurnTarget {
  // Keys with an undefined or empty id are dropped, not set: a `messageId` of 'm1' with an empty
  // `turnId` gives just { messageId: 'm1' }. `branch` counts on this when it looks for keys.
  return {
    ...(messageId && { messageId }),
    ...(turnId && { turnId }),
    ...(runId && { runId }),
    ...(clientMessageId && { clientMessageId }),
  }
}

async function whileListed(
  ids: Ref<readonly string[]>,
  { id }: ConversationEntry,
  work: () => Promise<void>,
): Promise<void> {
  // A new array each time, because a shallowRef doesn't notice a push.
  ids.value = [...ids.value, id]
  // `work` has to deal with its own failures, as both callers do: the id is taken out after it
  // returns, not in a finally.
  await work()
  // Filters the list as it is now, so an entry that joined during the wait stays: 'a' leaving 'a',
  // 'b' keeps 'b'.
  ids.value = ids.value.filter((each) => each !== id)
}

async function measured<Result>(kind: string, { id }: ConversationController, work: Promise<Result>): Promise<Result> {
  const acknowledgement = startCommandAcknowledgement(kind, { sessionId: id })
  try {
    const result = await work
    acknowledgement.acknowledged()
    return result
  } catch (error) {
    acknowledgement.failed(error)
    throw error
  }
}

function askToRecall(): Promise<boolean> {
  return clientFeedback.confirmAsync({
    title: translate('desktop.vnext.conversation.timeline.recallQuestion.title'),
    content: translate('desktop.vnext.conversation.timeline.recallQuestion.description'),
    okText: translate('desktop.vnext.conversation.timeline.recallQuestion.confirm'),
    variant: 'warning',
  })
}
