/*
 * Collects the conversations of one workspace into a growing list, so that some can be picked for
 * sharing. loadMore follows the cursor through the active ones and then through the archived ones.
 * The cursor, the lifecycle and the generation live between calls, and reset sets them back, so
 * that a reply asked for before it is thrown away.
 */
import { ref, shallowRef } from 'vue'
import type { ConversationCatalogCursorV2 } from '@quillstead/types/conversation-catalog'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import type { SharingDevice } from './sharing-device.ts'
import { sharingErrorMessage } from './sharing-error-message.ts'

export interface ConversationChoice {
  id: string
  title: string
  isArchived: boolean
}

const PAGE = 100

/** The conversations of a workspace, page by page: first those in use, then the archived ones. */
export function useConversationChoices(workspaceId: string, device: Pick<SharingDevice, 'listConversations'>) {
  const choices = shallowRef<ConversationChoice[]>([])
  const hasMore = ref(true)
  const isLoading = ref(false)
  const error = ref('')
  let lifecycle: 'active' | 'archived' = 'active'
  let after: ConversationCatalogCursorV2 | undefined
  /** Pages that were asked for earlier don't count any more. */
  let generation = 0

  async function loadMore(): Promise<void> {
    if (isLoading.value || !hasMore.value) return
    const asked = generation
    isLoading.value = true
    error.value = ''
    try {
      while (hasMore.value) {
        const options = { workspace_id: workspaceId, lifecycle, after, page_size: PAGE }
        const page = await device.listConversations(options)
        // reset may have run during the wait. Its empty list must not receive these rows, and
        // isLoading may by now belong to a newer load, which is why the finally block checks the
        // same number.
        if (asked !== generation) return
        const isArchived = lifecycle === 'archived'
        // A conversation archived between two pages can turn up in both lists. The first entry
        // stays, with isArchived as it was.
        const known = new Set(choices.value.map(({ id }) => id))
        const added = page.conversations.filter(({ conversation_id }) => !known.has(conversation_id))
        choices.value = [
          ...choices.value,
          ...added.map(({ conversation_id: id, title }) => ({ id, title, isArchived })),
        ]
        after = page.next_cursor
        // A cursor means this call has done its page. Without one the loop goes on, so the last
        // active page brings the first archived page with it.
        if (after) return
        // Nobody should have to ask for archived ones that may not exist.
        if (isArchived) hasMore.value = false
        lifecycle = 'archived'
      }
    } catch (failure) {
      if (asked !== generation) return
      getLogger('ProjectSharing').warn('conversation_choices', failure)
      error.value = sharingErrorMessage(failure)
    } finally {
      if (asked === generation) isLoading.value = false
    }
  }

  function reset(): void {
    generation++
    choices.value = []
    hasMore.value = true
    isLoading.value = false
    error.value = ''
    lifecycle = 'active'
    after = undefined
  }

  return { choices, hasMore, isLoading, error, loadMore, reset }
}
