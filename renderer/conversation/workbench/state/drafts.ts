import type { ComposerAttachment } from '../../../agent-runtime/open-conversation/composer-attachments.ts'
import { type AttachmentPreparation, createAttachmentPreparation } from './attachment-preparation.ts'
import { createDraftJournal, type DraftJournal } from './draft-journal.ts'
import { createDraftStore, type DraftStore } from './draft-store.ts'

/** All that a page keeps of unsent messages, whatever screen it shows. */
export interface Drafts {
  readonly store: DraftStore
  readonly journal: DraftJournal
  readonly preparation: AttachmentPreparation
}

export function createDrafts(
  store: DraftStore = createDraftStore(localStorage),
  journal: DraftJournal = createDraftJournal(),
): Drafts {
  const preparation = createAttachmentPreparation((key, attachment) => {
    const { text = '', attachments = [] } = store.load(key) ?? {}
    const draft = { text, attachments: mergeAttachments(attachments, [attachment]) }
    store.save(key, draft)
    journal.record(key, draft)
  })
  return { store, journal, preparation }
}

/** The page's own. */
export function appDrafts(): Drafts {
  return (drafts ??= createDrafts())
}

/** Each once, in the order in which they came, as they are now. */
export function mergeAttachments(
  known: readonly ComposerAttachment[],
  newer: readonly ComposerAttachment[],
): ComposerAttachment[] {
  return [...new Map([...known, ...newer].map((attachment) => [attachment.id, attachment])).values()]
}

let drafts: Drafts | undefined
