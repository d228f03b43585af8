import { ApiError } from './api-error.ts'

/** Ends a request in time. Without a usable time-out it only hands the caller's signal on. */
export interface RequestDeadline {
  readonly signal: AbortSignal | undefined
  /** Settles as the work does, but says so when the time was up. */
  watch<Result>(work: Promise<Result>): Promise<Result>
  end(): void
}

export function startDeadline(timeoutMs: number | undefined, callerSignal: AbortSignal | undefined): RequestDeadline {
  if (!Number.isFinite(timeoutMs) || Number(timeoutMs) <= 0) {
    return { signal: callerSignal, watch: (work) => work, end: () => {} }
  }
  const message = `请求超时: ${timeoutMs}ms`
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(new Error(message)), timeoutMs)
  return {
    signal: AbortSignal.any(callerSignal ? [controller.signal, callerSignal] : [controller.signal]),
    async watch(work) {
      try {
        return await work
      } catch (error) {
        clearTimeout(timer)
        throw controller.signal.aborted ? new ApiError(message, 0, error) : error
      }
    },
    end: () => clearTimeout(timer),
  }
}
