import { type Ref, watch } from 'vue'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'

export interface WorkbenchNoticeInputs {
  /** Empty while the conversation isn't there yet. */
  conversationId: Readonly<Ref<string>>
  /** The conversation that goes on from what was written before it was there. */
  heldId: () => string | undefined
  operationError: Ref<string>
  /** Whether the composer is there, below which errors stand. */
  hasComposer: () => boolean
}

/** Tells the user what went wrong while a question has the composer's place. Elsewhere it is over. */
export function useWorkbenchNotices(inputs: WorkbenchNoticeInputs): void {
  const { conversationId, heldId, operationError, hasComposer } = inputs
  watch(conversationId, (id) => {
    if (heldId() !== id) operationError.value = ''
  })
  watch(operationError, (error) => {
    const text = error.trim()
    if (!text || hasComposer()) return
    const key = `conversation-workbench:error:${conversationId.value || 'new'}:${text}`
    clientFeedback.warning(text, { key, source: 'ConversationWorkbenchRoute' })
  })
}
