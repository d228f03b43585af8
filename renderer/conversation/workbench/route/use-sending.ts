import { computed, reactive, ref, type Ref } from 'vue'
import { useRouter } from 'vue-router'
import type {
  ComposerOperation,
  ConversationController,
} from '../../../agent-runtime/workbench/conversation-controller.ts'
import type { ConversationCreationOptions } from '../../../agent-runtime/workbench/creation-options.ts'
import type { ConversationWorkbenchRuntime } from '../../../agent-runtime/workbench/workbench-runtime.ts'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { useConversationControllerBinding } from '../state/use-controller-binding.ts'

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
  const isPreparing = ref(false)
  const drafts = reactive(new Map<string, string>())

  const draft = computed({
    get: () => drafts.get(conversationId.value) ?? '',
    set: (text) => void drafts.set(conversationId.value, text),
  })

  const canSend = computed(() => {
    if (draft.value.trim() === '') return false
    const snapshot = binding.controllerSnapshot.value
    if (snapshot) return READY.has(snapshot.composerOperation)
    return creation.value !== undefined && !isPreparing.value
  })

  async function create(options: ConversationCreationOptions): Promise<ConversationController> {
    const isStillHere = followPlace()
    isPreparing.value = true
    const created = await runtime.create(options).finally(() => (isPreparing.value = false))
    // The user may have gone elsewhere meanwhile. What they said is sent all the same.
    if (!isStillHere()) return created
    binding.bindController(created)
    void router.push(`/workbench/conversations/${created.id}`)
    return created
  }

  async function submit(): Promise<void> {
    if (!canSend.value) return
    const text = draft.value
    const place = conversationId.value
    operationError.value = ''
    drafts.delete(place)
    let target = binding.controller.value
    try {
      target ??= await create(creation.value!)
      const sending = target
      await binding.whileOpen(sending, () => sending.send({ text, attachments: [], requestedSkillRefs: [] }))
    } catch (error) {
      // A message that shows can be sent again from there.
      const isShown = target?.snapshot.entries.some((entry) => entry.localSubmission && entry.text === text.trim())
      if (!isShown) drafts.set(target?.id ?? place, text)
      if (!target) operationError.value = describeError(error, translate('desktop.vnext.conversation.sendFailed'))
    }
  }

  return { draft, canSend, submit, isPreparing }
}

/** Offline, too: the message waits in the conversation. */
const READY: ReadonlySet<ComposerOperation> = new Set(['idle', 'failed', 'offline'])
