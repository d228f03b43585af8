import { type Ref, watch } from 'vue'
import { appDrafts, type Drafts } from '../../../conversation/workbench/state/drafts.ts'
import { useConversationWorkbenchDraftState } from '../../../conversation/workbench/state/use-draft-state.ts'
import { messageScope } from './unsent-messages.ts'

interface Options {
  /** Of the member. */
  principalId: string
  projectId: string
  /** The conversation on the screen. */
  conversationId: Readonly<Ref<string>>
  /** What the member reads of the last failure. */
  error: Ref<string>
  drafts?: Drafts
}

export type MessageDrafts = ReturnType<typeof useMessageDrafts>

/** What a member writes in the conversations of a project. It is kept as in their own ones, until it is sent. */
export function useMessageDrafts({ principalId, projectId, conversationId, error, drafts = appDrafts() }: Options) {
  const scopeOf = (conversation: string) => messageScope(projectId, conversation)
  const { draft, restore, removeSent, giveBack } = useConversationWorkbenchDraftState({
    scope: () => scopeOf(conversationId.value),
    ownerId: () => principalId,
    runtime: NO_ATTACHMENTS,
    errorMessage: error,
    drafts,
  })
  watch(conversationId, () => restore(), { immediate: true, flush: 'sync' })

  return {
    /** The one on the screen. */
    draft,
    removeSent: (conversation: string, text: string) => removeSent(scopeOf(conversation), { text, attachments: [] }),
    /** For a message that was not sent after all. */
    giveBack: (conversation: string, text: string) => giveBack(scopeOf(conversation), { text, attachments: [] }),
  }
}

/** Shared conversations take text only. */
const NO_ATTACHMENTS = { pickAttachments: async () => [], importAttachments: async () => [] }
