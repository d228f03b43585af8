import { computed, ref, type Ref, watch } from 'vue'
import { useRouter } from 'vue-router'
import type {
  ComposerOperation,
  ConversationController,
} from '../../../agent-runtime/workbench/conversation-controller.ts'
import type { ConversationCreationOptions } from '../../../agent-runtime/workbench/creation-options.ts'
import type { ConversationWorkbenchRuntime } from '../../../agent-runtime/workbench/workbench-runtime.ts'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { translate } from '../../../shell/text/translate.ts'
import { appDrafts } from '../state/drafts.ts'
import type { useConversationControllerBinding } from '../state/use-controller-binding.ts'
import { useConversationWorkbenchDraftState } from '../state/use-draft-state.ts'

export interface SendingInputs {
  runtime: ConversationWorkbenchRuntime
  binding: ReturnType<typeof useConversationControllerBinding>
  creation: Readonly<Ref<ConversationCreationOptions | undefined>>
  operationError: Ref<string>
  conversationId: Readonly<Ref<string>>
  followPlace: () => () => boolean
}

/** What the user writes in each conversation, and its way to the agent. */
export function useSending(inputs: SendingInputs) {
  const { runtime, binding, creation, operationError, conversationId, followPlace } = inputs
  const router = useRouter()
  const signIn = useAuthStore()
  const isPreparing = ref(false)
  /** The place in the text, while its field gives way to another. */
  const caret = ref<number>()

  const scope = () => conversationId.value || 'new'
  const drafts = useConversationWorkbenchDraftState({
    scope,
    ownerId: () => signIn.user?.id ?? 'anonymous',
    runtime,
    errorMessage: operationError,
    drafts: appDrafts(),
  })
  const { draft, attachments } = drafts
  watch(
    conversationId,
    (id) => {
      // A conversation that has just been made of this draft goes on with it.
      if (binding.controller.value?.id !== id) drafts.restore()
    },
    { immediate: true, flush: 'sync' },
  )

  const canSend = computed(() => {
    if (draft.value.trim() === '' && attachments.value.length === 0) return false
    const snapshot = binding.controllerSnapshot.value
    if (snapshot) return READY.has(snapshot.composerOperation)
    return creation.value !== undefined && !isPreparing.value
  })

  async function create(options: ConversationCreationOptions): Promise<ConversationController> {
    isPreparing.value = true
    return runtime.create(options).finally(() => (isPreparing.value = false))
  }

  async function submit(): Promise<void> {
    if (!canSend.value) return
    const message = { text: draft.value, attachments: attachments.value }
    const place = scope()
    const isStillHere = followPlace()
    operationError.value = ''
    let target = binding.controller.value
    try {
      const isNew = target === undefined
      target ??= await create(creation.value!)
      const held = target
      const shownBefore = pendingMessagesOf(held)
      // The user may have gone elsewhere meanwhile. What they said is sent all the same.
      if (isNew && isStillHere()) binding.bindController(held)
      const sending = binding.whileOpen(held, () => held.send({ ...message, requestedSkillRefs: [] }))
      drafts.removeSent(place, message)
      if (isNew && isStillHere()) {
        drafts.carryPresentationTemplate(held.id, drafts.presentationTemplate.value)
        void router.replace(`/workbench/conversations/${held.id}`)
      }
      await sending.catch((error: unknown) => {
        // A message that shows can be sent again from there.
        const isShown = pendingMessagesOf(held).some((id) => !shownBefore.includes(id))
        if (!isShown) drafts.giveBack(held.id, message)
        throw error
      })
    } catch (error) {
      // A conversation says itself what went wrong in it.
      if (!target) operationError.value = describeError(error, translate('desktop.vnext.conversation.sendFailed'))
    }
  }

  return { ...drafts, caret, canSend, submit, isPreparing }
}

function pendingMessagesOf({ snapshot }: ConversationController): string[] {
  return snapshot.entries.filter((entry) => entry.localSubmission).map(({ id }) => id)
}

/** Offline, too: the message waits in the conversation. */
const READY: ReadonlySet<ComposerOperation> = new Set(['idle', 'failed', 'offline'])
