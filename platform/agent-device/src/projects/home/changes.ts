import type { Ledger } from '../../ledger/ledger.ts'
import type { ProjectStore } from '../project-store.ts'

/** Tells members what has changed in a project: a conversation, or, by an empty name, something else. */
export interface Changes {
  /** Answers how to stop. */
  watch(principalId: string, tell: (conversationId: string) => void): () => void
  /** For one member, in all their windows: they have seen more. */
  tell(principalId: string, conversationId: string): void
}

/** While an answer grows, its conversation changes many times a second. */
const MIN_INTERVAL_MS = 500

export function createChanges(ledger: Ledger, store: Pick<ProjectStore, 'hasConversation' | 'onVersion'>): Changes {
  const watchers = new Set<{ principalId: string; tell(conversationId: string): void }>()
  /** Those that were just told of, and whether they have changed again since. */
  const resting = new Map<string, { timer: NodeJS.Timeout; hasChanged: boolean }>()
  let unfollow: (() => void)[] = []

  function tellAll(conversationId: string): void {
    for (const { tell } of watchers) tell(conversationId)
  }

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
    if (store.hasConversation(conversationId)) tellAll(conversationId)
  }

  function rest(): void {
    for (const stop of unfollow.splice(0)) stop()
    for (const { timer } of resting.values()) clearTimeout(timer)
    resting.clear()
  }

  return {
    watch(principalId, tell) {
      const watcher = { principalId, tell }
      watchers.add(watcher)
      if (unfollow.length === 0) unfollow = [ledger.onRecord(notice), store.onVersion(() => tellAll(''))]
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
