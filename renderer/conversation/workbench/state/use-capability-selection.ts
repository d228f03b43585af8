import { computed, type Ref, shallowRef, watch } from 'vue'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { translate, translateValue } from '../../../shell/text/translate.ts'
import type { SelectedCapability } from '../definitions/composer-selections.ts'
import type { CapabilitySelectionPort } from '../services/capability-selection.ts'

export interface CapabilitySelectionInputs {
  /** Empty while the conversation isn't there yet. */
  conversationId: () => string
  errorMessage: Ref<string>
  port: CapabilitySelectionPort
}

/** Which abilities of the product the agent gets in each conversation, such as "terminal". */
export function useConversationCapabilitySelection({ conversationId, errorMessage, port }: CapabilitySelectionInputs) {
  const selectedIds = shallowRef<readonly string[]>([])
  /** What holds when a change fails. */
  let confirmed: readonly string[] = []
  /** The conversation that was made with what is selected, until it is on the screen. */
  let boundId = ''
  let visits = 0
  let writes = 0
  let lastWrite: Promise<unknown> = Promise.resolve()

  watch(
    conversationId,
    (id) => {
      visits++
      const isBound = id !== '' && id === boundId
      boundId = ''
      if (isBound) return
      selectedIds.value = confirmed = []
      if (id) void load(id)
    },
    { immediate: true, flush: 'sync' },
  )

  async function load(id: string): Promise<void> {
    const [visit, write] = [visits, writes]
    try {
      const stored = await port.read(id)
      // Whoever has chosen meanwhile knows better.
      if (visit === visits && write === writes) selectedIds.value = confirmed = inOrder(stored)
    } catch (error) {
      if (visit === visits) explain(error)
    }
  }

  async function choose(ids: readonly string[]): Promise<void> {
    selectedIds.value = inOrder(ids)
    const id = conversationId()
    if (id) await store(id)
    else confirmed = selectedIds.value
  }

  /** One after the other, so that the last choice is the one that stays. */
  async function store(id: string): Promise<void> {
    const wanted = selectedIds.value
    const [visit, write] = [visits, ++writes]
    const writing = lastWrite.then(() => port.write(id, wanted))
    lastWrite = writing.catch(() => {})
    try {
      await writing
      if (visit === visits) confirmed = wanted
    } catch (error) {
      if (visit === visits) explain(error)
      if (visit === visits && write === writes) selectedIds.value = confirmed
      throw error
    }
  }

  function explain(error: unknown): void {
    errorMessage.value = describeError(error, translate('desktop.vnext.conversation.capabilitySelectionFailed'))
  }

  return {
    selectedIds,
    selectedCapabilities: computed(() =>
      selectedIds.value.map((id): SelectedCapability => {
        const label = translateValue('desktop.chat.operation', id)
        return { id, label, source: id === 'terminal' ? 'builtin' : 'plugin' }
      }),
    ),
    isSelected: (id: string) => selectedIds.value.includes(id),
    async select(id: string): Promise<void> {
      if (!selectedIds.value.includes(id)) await choose([...selectedIds.value, id])
    },
    async deselect(id: string): Promise<void> {
      if (selectedIds.value.includes(id)) await choose(selectedIds.value.filter((each) => each !== id))
    },
    /** The new conversation goes on with what was chosen for it. */
    async bindConversation(id: string): Promise<void> {
      if (conversationId() || !id) return
      if (selectedIds.value.length > 0) await store(id)
      boundId = id
    },
  }
}

function inOrder(ids: readonly string[]): readonly string[] {
  return [...new Set(ids)].toSorted()
}
