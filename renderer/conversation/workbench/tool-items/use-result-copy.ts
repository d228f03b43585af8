/*
 * Writes the text of the current result to the clipboard and keeps a state that falls back to idle
 * after a while. Each reset raises `attempt`, and a copy that finds another number after its wait
 * leaves the state alone.
 */
import { onScopeDispose, ref, type Ref, watch } from 'vue'
import { useConversationUiContext } from '../../../shell/state/conversation-ui-context.ts'
import { COPY_FEEDBACK_MS } from '../../../workbench-surfaces/tool-results/execution-panel.ts'
import { sameToolResultSurfaceItem } from '../../../workbench-surfaces/tool-results/surface-item.ts'
import type { ToolResultSurfaceItem } from '../../../workbench-surfaces/tool-results/types/results.ts'

export type CopyState = 'idle' | 'copying' | 'copied' | 'failed'

/** Copies a result and says for a moment how that went, as long as the result is the same. */
export function useResultCopy(item: () => ToolResultSurfaceItem | undefined): {
  state: Readonly<Ref<CopyState>>
  isBusy: Readonly<Ref<boolean>>
  copy(): Promise<void>
} {
  const { clipboard } = useConversationUiContext()
  const state = ref<CopyState>('idle')
  const isBusy = ref(false)
  let attempt = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function reset(): void {
    attempt++
    clearTimeout(timer)
    state.value = 'idle'
  }

  // Another object for the same result leaves the feedback standing.
  watch(item, (now, before) => {
    if (!now || !before || !sameToolResultSurfaceItem(now, before)) reset()
  })
  onScopeDispose(reset)

  async function copy(): Promise<void> {
    const copied = item()
    // `isBusy` outlasts a reset, so a new result can't be copied until the former write has ended.
    if (isBusy.value || !copied) return
    reset()
    const current = attempt
    isBusy.value = true
    state.value = 'copying'
    try {
      // Thrown inside the `try`, so a missing clipboard shows as failed like a refused write.
      if (!clipboard) throw new Error('Clipboard capability is unavailable')
      await clipboard.writeText(copied.text)
      if (current !== attempt) return
      state.value = 'copied'
      timer = setTimeout(reset, COPY_FEEDBACK_MS)
    } catch {
      if (current === attempt) state.value = 'failed'
    } finally {
      isBusy.value = false
    }
  }

  return { state, isBusy, copy }
}
