import { onScopeDispose, reactive } from 'vue'

/** Waits before a picture that didn't come is asked for again. */
export const IMAGE_LOAD_RETRY_DELAYS_MS: readonly number[] = [500, 1500, 4000, 10_000]

/** How the loading of one picture goes. Another source of it begins anew. */
interface ImageLoadRetryRecord {
  readonly source: string
  readonly attempts: number
  /** Each begins with an image element of its own, which asks for the picture again. */
  readonly generation: number
  readonly phase: 'idle' | 'retrying' | 'failed'
}

/** Asks again for pictures that didn't come, each under an id. */
export function useImageLoadRetry(delays: readonly number[] = IMAGE_LOAD_RETRY_DELAYS_MS) {
  const records = reactive(new Map<string, ImageLoadRetryRecord>())
  const timers = new Map<string, ReturnType<typeof setTimeout>>()

  function recordOf(id: string, source: string): ImageLoadRetryRecord {
    const record = records.get(id)
    return record?.source === source ? record : { source, attempts: 0, generation: 0, phase: 'idle' }
  }

  function settle(id: string, record: ImageLoadRetryRecord): void {
    clearTimeout(timers.get(id))
    timers.delete(id)
    records.set(id, record)
  }

  function clear(id: string): void {
    clearTimeout(timers.get(id))
    timers.delete(id)
    records.delete(id)
  }

  function reset(): void {
    for (const id of records.keys()) clear(id)
  }

  onScopeDispose(reset, true)

  return {
    clear,
    reset,
    isFailed: (id: string, source: string) => recordOf(id, source).phase === 'failed',
    isRetrying: (id: string, source: string) => recordOf(id, source).phase === 'retrying',
    elementKey: (id: string, source: string) => `${id}:${source}:${recordOf(id, source).generation}`,

    markFailed(id: string, source: string, retryable: boolean) {
      const before = recordOf(id, source)
      const attempts = before.attempts + 1
      const retryDelayMs = retryable ? delays[attempts - 1] : undefined
      if (retryDelayMs === undefined) {
        settle(id, { ...before, attempts, phase: 'failed' })
        return { attempts, phase: 'failed' as const }
      }
      settle(id, { ...before, attempts, phase: 'retrying' })
      const askAgain = () => settle(id, { ...before, attempts, generation: before.generation + 1, phase: 'idle' })
      timers.set(id, setTimeout(askAgain, retryDelayMs))
      return { attempts, phase: 'retrying' as const, retryDelayMs }
    },

    markLoaded(id: string, source: string): void {
      if (records.get(id)?.source === source) settle(id, { ...recordOf(id, source), attempts: 0, phase: 'idle' })
    },

    /** There is nothing that could be asked for again. */
    markTerminalFailure(id: string, source: string, attempts = 0): void {
      settle(id, { ...recordOf(id, source), attempts, phase: 'failed' })
    },
  }
}
