import { onScopeDispose, ref } from 'vue'
import { type MessageKey, translate } from '../../shell/text/translate.ts'

export type SingleAction = (signal: AbortSignal) => Promise<void>

/**
 * Runs one action of a panel at a time, and drops those that are asked for meanwhile. When the panel goes away, the
 * signal aborts, and nobody is told of failures any more.
 */
export function useSingleAction(fallback: MessageKey) {
  const isBusy = ref(false)
  const error = ref('')
  const life = new AbortController()
  onScopeDispose(() => life.abort())

  async function run(action: SingleAction): Promise<void> {
    if (isBusy.value || life.signal.aborted) return
    isBusy.value = true
    error.value = ''
    try {
      await action(life.signal)
    } catch (failure) {
      if (!life.signal.aborted) error.value = (failure instanceof Error && failure.message) || translate(fallback)
    } finally {
      isBusy.value = false
    }
  }

  return { isBusy, error, run }
}
