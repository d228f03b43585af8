/*
 * Writes an entry's text to the clipboard and then holds its id in `copiedEntryId` for 1600 ms,
 * after which the id goes back to empty. Failures end up in the `errorMessage` passed in, and
 * leave the id as it was.
 */
import { onScopeDispose, ref, type Ref } from 'vue'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { useConversationUiContext } from '../../../shell/state/conversation-ui-context.ts'
import { translate } from '../../../shell/text/translate.ts'
import { messageTextWithToolSelection } from '../../../workbench-surfaces/tool-results/timeline-notices.ts'
import type { ConversationEntry } from '../../domain/entry.ts'

const FEEDBACK_MS = 1600

/** Copies what was said, and knows for a moment which entry that was. */
export function useEntryCopy(errorMessage: Ref<string>): {
  copiedEntryId: Readonly<Ref<string>>
  copyEntry(entry: ConversationEntry): Promise<void>
} {
  const { clipboard } = useConversationUiContext()
  const copiedEntryId = ref('')
  let timer: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(timer))

  async function copyEntry(entry: ConversationEntry): Promise<void> {
    const failed = translate('desktop.vnext.conversation.clipboardUnavailable')
    try {
      // Thrown into the catch below, so a missing clipboard and a refused write are told in the
      // same way.
      if (!clipboard) throw new Error(failed)
      await clipboard.writeText(messageTextWithToolSelection(entry))
      copiedEntryId.value = entry.id
      // Copying A at 0 ms and B at 1000 ms would otherwise let A's timer blank B at 1600; now B
      // stays until 2600.
      clearTimeout(timer)
      timer = setTimeout(() => (copiedEntryId.value = ''), FEEDBACK_MS)
    } catch (error) {
      errorMessage.value = describeError(error, failed)
    }
  }

  return { copiedEntryId, copyEntry }
}
