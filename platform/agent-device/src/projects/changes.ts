import type { Ledger } from '../ledger/ledger.ts'

/** Tells members what has changed in a project's conversations. */
export interface Changes {
  /** Answers how to stop. */
  watch(principalId: string, tell: (conversationId: string) => void): () => void
  /** For one member, in all their windows: they have seen more. */
  tell(principalId: string, conversationId: string): void
}

/** While an answer grows, its conversation changes many times a second. */
const MIN_INTERVAL_MS = 500

export function createChanges(ledger: Ledger, isShared: (conversationId: string) => boolean): Changes {
  const watchers = new Set<{ principalId: string; tell(conversationId: string): void }>()
  /** Those that were just told of, and whether they have changed again since. */
  const resting = new Map<string, { timer: NodeJS.Timeout; hasChanged: boolean }>()
  let unfollow: (() => void) | undefined

  function notice(conversationId: string): void {
    const rest = resting.get(conversationId)
    if (rest) {
      rest.hasChanged = true
      return
    }
    const timer = setTimeout(() => {
      const { hasChanged } = resting.get(conversationId)!
      resting.delete(conversationId)
      if (hasChanged) notice(conversationId)
    }, MIN_INTERVAL_MS)
    resting.set(conversationId, { timer, hasChanged: false })
    if (isShared(conversationId)) for (const { tell } of watchers) tell(conversationId)
  }

  function rest(): void {
    unfollow?.()
    unfollow = undefined
    for (const { timer } of resting.values()) clearTimeout(timer)
    resting.clear()
  }

  return {
    watch(principalId, tell) {
      const watcher = { principalId, tell }
      watchers.add(watcher)
      unfollow ??= ledger.onRecord(notice)
      return () => {
        watchers.delete(watcher)
        if (watchers.size === 0) rest()
      }
    },
    tell(principalId, conversationId) {
      for (const watcher of watchers) if (watcher.principalId === principalId) watcher.tell(conversationId)
    },
  }
}
