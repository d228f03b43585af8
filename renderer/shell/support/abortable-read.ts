/**
 * Gives up waiting when the signal aborts. Whatever the promise stands for goes on, and its outcome is dropped.
 */
export function abortableRead<Value>(promise: Promise<Value>, signal?: AbortSignal): Promise<Value> {
  if (!signal) return promise
  return new Promise((resolve, reject) => {
    const abort = () => reject(readAbortReason(signal))
    if (signal.aborted) abort()
    else signal.addEventListener('abort', abort, { once: true })
    promise.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort))
  })
}

/** Whoever aborts says why, with an error as a rule. */
export function readAbortReason(signal: AbortSignal): Error {
  return signal.reason ?? new DOMException('Agent Runtime read was aborted', 'AbortError')
}

export function throwIfReadAborted(signal?: AbortSignal): void {
  if (signal?.aborted) throw readAbortReason(signal)
}
