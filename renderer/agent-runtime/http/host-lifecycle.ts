import { readAbortReason, throwIfReadAborted } from '../../shell/support/abortable-read.ts'
import { SubscriptionSuspendedError } from '../port/errors.ts'

/** What the page's host tells streams about itself. */
export interface SubscriptionLifecycle {
  /** Streams can run now. */
  readonly available: boolean
  /** Why they can't: "host_inactive", which is meant without one, or "offline". */
  readonly suspensionReason?: string
  /** Tells of every change. Answers how to stop listening. */
  subscribe(listener: () => void): () => void
}

export interface LinkedSignal {
  readonly signal: AbortSignal
  abort(reason?: unknown): void
  /** Also ends whatever still goes on under the signal. */
  dispose(): void
}

/** A signal that aborts with the outer one, and can be aborted by itself. */
export function linkAbortSignal(outer: AbortSignal): LinkedSignal {
  throwIfReadAborted(outer)
  const controller = new AbortController()
  const follow = () => controller.abort(readAbortReason(outer))
  outer.addEventListener('abort', follow, { once: true })
  return {
    signal: controller.signal,
    abort: (reason) => controller.abort(reason),
    dispose() {
      outer.removeEventListener('abort', follow)
      controller.abort()
    },
  }
}

export function waitUntilAvailable(lifecycle: SubscriptionLifecycle, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    throwIfReadAborted(signal)
    if (lifecycle.available) return resolve()
    let unsubscribe = () => {}
    const settle = () => {
      if (!signal.aborted && !lifecycle.available) return
      signal.removeEventListener('abort', settle)
      unsubscribe()
      if (signal.aborted) reject(readAbortReason(signal))
      else resolve()
    }
    signal.addEventListener('abort', settle, { once: true })
    unsubscribe = lifecycle.subscribe(settle)
    settle()
  })
}

/** One try to follow a stream, under a signal that aborts when the host can't let it run any more. */
export type StreamAttempt<Item> = (signal: AbortSignal) => AsyncIterable<Item>

/** Waits for the host, and ends with a `SubscriptionSuspendedError` when it falls asleep or loses the network. */
export async function* runWhileHostActive<Item>(
  lifecycle: SubscriptionLifecycle | undefined,
  signal: AbortSignal,
  attempt: StreamAttempt<Item>,
): AsyncGenerator<Item, void, undefined> {
  if (!lifecycle) return yield* attempt(signal)
  await waitUntilAvailable(lifecycle, signal)
  const link = linkAbortSignal(signal)
  const suspended = new SubscriptionSuspendedError()
  let reason: string | undefined
  const follow = () => {
    if (lifecycle.available) return
    if (reason !== 'offline') reason = lifecycle.suspensionReason || 'host_inactive'
    link.abort(suspended)
  }
  const unsubscribe = lifecycle.subscribe(follow)
  try {
    follow()
    if (!link.signal.aborted) yield* attempt(link.signal)
    if (reason && !signal.aborted) throw suspended
  } catch (error) {
    throw error === suspended && reason && !signal.aborted ? new SubscriptionSuspendedError(reason) : error
  } finally {
    unsubscribe()
    link.dispose()
  }
}

/** Follows a stream that begins anew whenever its host wakes up. */
export async function* retryWhileHostInactive<Item>(
  lifecycle: SubscriptionLifecycle | undefined,
  signal: AbortSignal,
  attempt: StreamAttempt<Item>,
): AsyncGenerator<Item, void, undefined> {
  while (!signal.aborted) {
    try {
      return yield* runWhileHostActive(lifecycle, signal, attempt)
    } catch (error) {
      if (signal.aborted) return
      if (!(error instanceof SubscriptionSuspendedError && error.reason === 'host_inactive')) throw error
    }
  }
}
