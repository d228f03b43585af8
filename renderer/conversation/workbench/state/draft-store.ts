import type { ComposerAttachment } from '../../../agent-runtime/open-conversation/composer-attachments.ts'

/** What stands in a composer and hasn't been sent. */
export interface Draft {
  readonly text: string
  readonly attachments: readonly ComposerAttachment[]
}

export interface StoredDraft extends Draft {
  /** Milliseconds since the epoch. */
  readonly updatedAt: number
}

export interface DraftStore {
  load(key: string): StoredDraft | undefined
  /** Whether it is stored. One for which there is no room is kept for as long as the page lives. */
  save(key: string, draft: Draft): boolean
  clear(key: string): void
}

/** Drafts that nobody has looked at for a year are gone. */
export const DRAFT_LIFETIME_MS = 365 * 24 * 60 * 60 * 1000

export function createDraftStore(
  storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>,
  now: () => number = Date.now,
): DraftStore {
  const unstored = new Map<string, StoredDraft>()

  function load(key: string): StoredDraft | undefined {
    const draft = unstored.get(key) ?? parseDraft(storage.getItem(itemOf(key)))
    const isKept = draft && now() - draft.updatedAt <= DRAFT_LIFETIME_MS && !isEmptyDraft(draft)
    if (isKept) return draft
    clear(key)
    return undefined
  }

  function save(key: string, { text, attachments }: Draft): boolean {
    const draft = { text, attachments: attachments.filter(({ status }) => status === 'ready'), updatedAt: now() }
    if (isEmptyDraft(draft)) {
      clear(key)
      return true
    }
    try {
      storage.setItem(itemOf(key), JSON.stringify(draft))
      unstored.delete(key)
      return true
    } catch {
      unstored.set(key, draft)
      return false
    }
  }

  function clear(key: string): void {
    unstored.delete(key)
    storage.removeItem(itemOf(key))
  }

  return { load, save, clear }
}

/** Tells when another window has cleared a draft. Answers how to stop. */
export function followClearedDrafts(onCleared: (key: string) => void): () => void {
  const prefix = itemOf('')
  const hear = ({ key, newValue }: StorageEvent) => {
    if (newValue === null && key?.startsWith(prefix)) onCleared(key.slice(prefix.length))
  }
  window.addEventListener('storage', hear)
  return () => window.removeEventListener('storage', hear)
}

/** Drafts belong to a user, and to a conversation or to the beginning of a new one. */
export function draftKeyOf(ownerId: string | undefined, scope: string): string {
  return ownerId ? JSON.stringify([ownerId, scope]) : scope
}

/** Where a user has left something, beginning with that text. */
export function draftScopesOf(ownerId: string, beginning: string, storage: Storage = localStorage): string[] {
  const [prefix, end] = itemOf(draftKeyOf(ownerId, `${beginning}*`)).split('*') as [string, string]
  const items = Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '')
  return items
    .filter((item) => item.startsWith(prefix))
    .map((item) => beginning + item.slice(prefix.length, -end.length))
}

/** Spaces are text, too. */
export function isEmptyDraft({ text, attachments }: Draft): boolean {
  return text === '' && attachments.length === 0
}

/** Leaves out attachments of which too little is known. */
export function readDraft(value: unknown): StoredDraft | undefined {
  const { text, attachments, updatedAt } = (value ?? {}) as Partial<Record<keyof StoredDraft, unknown>>
  if (typeof text !== 'string' || !Array.isArray(attachments) || typeof updatedAt !== 'number') return undefined
  return { text, attachments: attachments.filter(isReadyAttachment), updatedAt }
}

function parseDraft(item: string | null): StoredDraft | undefined {
  try {
    return readDraft(JSON.parse(item ?? 'null'))
  } catch {
    return undefined
  }
}

function isReadyAttachment(value: unknown): value is ComposerAttachment {
  const { id, name, mediaType, size, status } = (value ?? {}) as Partial<Record<keyof ComposerAttachment, unknown>>
  return (
    [id, name, mediaType].every((text) => typeof text === 'string') && typeof size === 'number' && status === 'ready'
  )
}

function itemOf(key: string): string {
  return `quillstead.conversation-draft:${key}`
}
