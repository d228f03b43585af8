import { onScopeDispose, shallowRef } from 'vue'
import type {
  ConversationController,
  ConversationControllerSnapshot,
} from '../../../agent-runtime/open-conversation/conversation-controller.ts'

/** Holds the conversation that the screen shows, and closes each one that is left. */
export function useConversationControllerBinding() {
  const controller = shallowRef<ConversationController>()
  const controllerSnapshot = shallowRef<ConversationControllerSnapshot>()
  /** Questions that the user has answered, until the conversation says so, too. */
  const resolvingApprovalIds = shallowRef<readonly string[]>([])
  const respondingInteractionIds = shallowRef<readonly string[]>([])
  const atWork = new Set<ConversationController>()
  let stopFollowing = () => {}
  onScopeDispose(releaseController)

  function bindController(next: ConversationController): void {
    if (controller.value !== next) releaseController()
    stopFollowing()
    controller.value = next
    stopFollowing = next.subscribe(follow)
  }

  function releaseController(): void {
    const left = controller.value
    stopFollowing()
    stopFollowing = () => {}
    controller.value = undefined
    controllerSnapshot.value = undefined
    resolvingApprovalIds.value = []
    respondingInteractionIds.value = []
    if (left && !atWork.has(left)) left.close()
  }

  /** Closing a conversation would keep from the agent what is on its way, so one that is left stays open for the work. */
  async function whileOpen<Result>(held: ConversationController, work: () => Promise<Result>): Promise<Result> {
    atWork.add(held)
    try {
      return await work()
    } finally {
      atWork.delete(held)
      if (controller.value !== held) held.close()
    }
  }

  function follow(snapshot: ConversationControllerSnapshot): void {
    controllerSnapshot.value = snapshot
    const isAnswering = resolvingApprovalIds.value.length + respondingInteractionIds.value.length > 0
    if (!isAnswering) return
    const questions = snapshot.conversation.entries.flatMap((entry) => entry.blocks ?? [entry])
    const approvals = questions.filter(({ approvalStatus }) => approvalStatus === 'pending')
    const interactions = questions.filter(({ interaction }) => interaction?.status === 'pending')
    const isOpen = (ids: readonly (string | undefined)[]) => (id: string) => ids.includes(id)
    resolvingApprovalIds.value = resolvingApprovalIds.value.filter(isOpen(approvals.map((entry) => entry.approvalId)))
    respondingInteractionIds.value = respondingInteractionIds.value.filter(
      isOpen(interactions.map((entry) => entry.interaction?.id)),
    )
  }

  return {
    bindController,
    controller,
    controllerSnapshot,
    releaseController,
    resolvingApprovalIds,
    respondingInteractionIds,
    whileOpen,
  }
}
