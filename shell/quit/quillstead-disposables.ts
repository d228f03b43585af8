/** Named clean-ups of owners that the shell's entry doesn't hold itself. One registry for the process. */
import { TIMED_OUT, withDeadline } from './deadline.ts'
import { type ErrorSummary, summarizeError } from './error-summary.ts'

export type Dispose = (reason: string) => unknown

export interface DisposeAllResult {
  reason: string
  disposedCount: number
  failed: { name: string; error: ErrorSummary }[]
}

const disposables = new Map<string, Dispose>()

/** Replaces an earlier entry of the name. The answer removes the entry, unless it was replaced meanwhile. */
export function registerDisposable(name: string, dispose: Dispose): () => void {
  const key = name.trim()
  if (!key) throw new Error('disposable name required')
  if (typeof dispose !== 'function') throw new Error(`disposable ${key} requires a dispose function`)
  disposables.set(key, dispose)
  return () => {
    if (disposables.get(key) === dispose) disposables.delete(key)
  }
}

export function snapshot(): { count: number; names: string[] } {
  return { count: disposables.size, names: [...disposables.keys()].toSorted() }
}

/** Runs every clean-up once, all side by side. Those registered meanwhile wait for a later call. */
export async function disposeAll(
  reason = 'dispose',
  { logger = console, timeoutMs = 5000 }: { logger?: Pick<Console, 'info' | 'warn'>; timeoutMs?: number } = {},
): Promise<DisposeAllResult> {
  const startedAt = performance.now()
  const running = [...disposables]
  disposables.clear()

  const failed: DisposeAllResult['failed'] = []
  await Promise.all(
    running.map(async ([name, dispose]) => {
      try {
        await disposeInTime(name, dispose, reason, timeoutMs)
      } catch (error) {
        failed.push({ name, error: summarizeError(error) })
      }
    }),
  )

  const disposedCount = running.length - failed.length
  const elapsedMs = Math.round(performance.now() - startedAt)
  if (failed.length > 0) {
    logger.warn('[disposables] cleanup completed with failures', { reason, elapsedMs, disposedCount, failed })
  } else if (disposedCount > 0) {
    logger.info('[disposables] cleanup completed', { reason, elapsedMs, disposedCount })
  }
  return { reason, disposedCount, failed }
}

async function disposeInTime(name: string, dispose: Dispose, reason: string, timeoutMs: number): Promise<void> {
  const work = (async () => dispose(reason))()
  if ((await withDeadline(work, timeoutMs)) !== TIMED_OUT) return
  throw Object.assign(new Error(`Disposable ${name} exceeded its ${timeoutMs}ms cleanup deadline`), {
    code: 'QUILLSTEAD_DISPOSABLE_TIMEOUT',
  })
}
