import { onScopeDispose, ref } from 'vue'
import { type MessageKey, translate } from '../../shell/text/translate.ts'

/**
 * Runs one action of a panel at a time, and drops those that are asked for meanwhile, or while the panel is blocked. When
 * it goes away, the signal aborts, and nobody is told of failures any more.
 */
export function useSingleAction(fallback: MessageKey, isBlocked: () => boolean = () => false) {
  const isBusy = ref(false)
  const error = ref('')
  /** What came of the last action. */
  const notice = ref('')
  const life = new AbortController()
  onScopeDispose(() => life.abort())

  async function run(action: (signal: AbortSignal) => Promise<void>): Promise<void> {
    if (isBusy.value || isBlocked() || life.signal.aborted) return
    isBusy.value = true
    error.value = ''
    notice.value = ''
    try {
      await action(life.signal)
    } catch (failure) {
      if (!life.signal.aborted) error.value = (failure instanceof Error && failure.message) || translate(fallback)
    } finally {
      isBusy.value = false
    }
  }

  /** Of an action that may have happened although it has failed. */
  async function orUnconfirmed<Result>(work: Promise<Result>, message: MessageKey): Promise<Result> {
    try {
      return await work
    } catch (failure) {
      if (!life.signal.aborted) notice.value = translate(message)
      throw failure
    }
  }

  return { isBusy, error, notice, run, orUnconfirmed }
}
