import { IndexedDBStorage } from '../../../shell/cache/indexed-db-storage.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { DRAFT_LIFETIME_MS, type Draft, readDraft, type StoredDraft } from './draft-store.ts'

/**
 * A second place for drafts. The page's storage reaches the disk late: who loses the page engine loses what they wrote
 * last. Emptied drafts stay here as empty ones, or a text that was sent would come back.
 */
export interface DraftJournal {
  /** Is on the disk soon, however long the user goes on writing. */
  record(key: string, draft: Draft): void
  read(key: string): Promise<StoredDraft | undefined>
  /** Writes at once. */
  flush(): Promise<void>
}

const WRITE_WITHIN_MS = 250

export function createDraftJournal(now: () => number = Date.now): DraftJournal {
  const storage = new IndexedDBStorage('drafts', 'quillstead-drafts')
  const waiting = new Map<string, StoredDraft>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let hasTidied = false

  function record(key: string, { text, attachments }: Draft): void {
    const ready = attachments.filter(({ status }) => status === 'ready')
    waiting.set(key, { text, attachments: ready.map((attachment) => ({ ...attachment })), updatedAt: now() })
    if (timer) return
    timer = setTimeout(flushNow, WRITE_WITHIN_MS)
    window.addEventListener('pagehide', flushNow)
    document.addEventListener('visibilitychange', flushNow)
  }

  const flushNow = () => void flush()

  async function flush(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    window.removeEventListener('pagehide', flushNow)
    document.removeEventListener('visibilitychange', flushNow)
    const drafts = [...waiting]
    if (drafts.length === 0) return
    const expiresAt = now() + DRAFT_LIFETIME_MS
    const metadata = { domain: 'draft', staleAt: expiresAt, expiresAt, priority: 'high' } as const
    try {
      await storage.setMany(drafts.map(([key, value]) => ({ key, value, metadata })))
      for (const [key, draft] of drafts) if (waiting.get(key) === draft) waiting.delete(key)
      if (!hasTidied) await storage.clear({ domain: 'draft', expiredOnly: true })
      hasTidied = true
    } catch (error) {
      // They wait for the next change. The page's storage has them, too.
      getLogger('Drafts').warn('Drafts could not be written to their journal', error)
    }
  }

  async function read(key: string): Promise<StoredDraft | undefined> {
    const waits = waiting.get(key)
    if (waits) return waits
    try {
      const draft = readDraft((await storage.get(key))?.value)
      return draft && now() - draft.updatedAt <= DRAFT_LIFETIME_MS ? draft : undefined
    } catch (error) {
      getLogger('Drafts').warn('The journal of drafts could not be read', error)
      return undefined
    }
  }

  return { record, read, flush }
}
