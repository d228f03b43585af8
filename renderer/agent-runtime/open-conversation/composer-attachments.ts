import type { ContentRef } from '@quillstead/types/product-record'
import type { LocalAttachment, LocalAttachmentSelection } from '@quillstead/types/workspace-files'
import { formatByteSize } from '../../locales/number-format.ts'
import { askDesktop } from '../../shell/bridge/desktop-bridge.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { codeOf } from '../../shell/diagnostics/thrown-values.ts'
import { interfaceLocale } from '../../shell/text/i18n.ts'
import { type MessageKey, translate } from '../../shell/text/translate.ts'
import { storeLocalAttachmentBytes } from '../../workspace-files/local-attachment-client.ts'
import { MAX_CONTENT_BYTES } from './attachment-import.ts'

/** A file beside the message that the user writes. */
export interface ComposerAttachment {
  readonly id: string
  readonly name: string
  readonly mediaType: string
  readonly size: number
  readonly status: 'queued' | 'uploading' | 'removing' | 'failed' | 'ready'
  /** How far the agent can read a document, where that is known. */
  readonly documentState?: { readonly state: string }
  readonly contentRef?: ContentRef
  readonly previewUrl?: string
  readonly error?: string
}

/** A file that the user has chosen, but that isn't kept yet. */
export interface PendingComposerAttachment {
  readonly attachment: ComposerAttachment
  /** Keeps it on this computer, once. */
  prepare(): Promise<ComposerAttachment>
  /** What is kept stays. */
  cancel(): Promise<void>
}

/** Has the user choose files. */
export async function pickAttachments(): Promise<PendingComposerAttachment[]> {
  const { items } = await askDesktop('local_attachment_select_files').catch(failInWords)
  const chosen = items.map(pendingAttachment)
  try {
    refuseTooLarge(items)
  } catch (error) {
    await Promise.all(chosen.map((each) => each.cancel()))
    throw error
  }
  return chosen
}

/** Keeps files that were dropped or pasted, all or none. */
export async function importAttachments(files: readonly File[]): Promise<ComposerAttachment[]> {
  refuseTooLarge(files)
  return Promise.all(
    files.map(async (file) => {
      const bytes = new Uint8Array(await file.arrayBuffer().catch(failToRead))
      const kept = storeLocalAttachmentBytes({ bytes, fileName: file.name, mimeType: file.type })
      return readyAttachment(await kept.catch(failInWords))
    }),
  )
}

function pendingAttachment({ selectionId, fileName, mimeType, size }: LocalAttachmentSelection) {
  let storing: Promise<LocalAttachment> | undefined
  return {
    attachment: { id: selectionId, name: fileName, mediaType: mimeType, size, status: 'uploading' },
    async prepare() {
      storing ??= askDesktop('local_attachment_store_selection', { selectionId }).catch(failInWords)
      try {
        return readyAttachment(await storing)
      } catch (error) {
        storing = undefined
        throw error
      }
    },
    async cancel() {
      if (storing) return
      try {
        await askDesktop('local_attachment_release_selection', { selectionId })
      } catch (error) {
        const logger = getLogger('ConversationWorkbenchRuntime')
        logger.warn('Failed to release a pending local attachment selection', { error })
      }
    },
  } satisfies PendingComposerAttachment
}

/** The agent could never get them with a message. */
function refuseTooLarge(files: ReadonlyArray<{ readonly size: number }>): void {
  if (files.every(({ size }) => size <= MAX_CONTENT_BYTES)) return
  const size = formatByteSize(MAX_CONTENT_BYTES, interfaceLocale.value)
  throw new Error(translate('desktop.vnext.conversation.attachmentTooLarge', { size }))
}

/** The shell has only one language. */
function failInWords(error: unknown): never {
  const text = FAILURE_TEXTS[codeOf(error) ?? '']
  throw text ? new Error(translate(text), { cause: error }) : error
}

const FAILURE_TEXTS: Partial<Record<string, MessageKey>> = {
  ATTACHMENT_EMPTY: 'desktop.vnext.conversation.attachmentEmpty',
  ATTACHMENT_NOT_A_FILE: 'desktop.vnext.conversation.attachmentNotAFile',
  ATTACHMENT_SELECTION_EXPIRED: 'desktop.vnext.conversation.attachmentSelectionExpired',
}

/** The engine hands on dropped folders as files, too. */
function failToRead(cause: unknown): never {
  throw new Error(translate('desktop.vnext.conversation.attachmentUnreadable'), { cause })
}

/** The agent gets the content only with the message: until then it is known by the file that is kept. */
function readyAttachment({ id, fileName, mimeType, size, localUri }: LocalAttachment): ComposerAttachment {
  return { id, name: fileName, mediaType: mimeType, size, previewUrl: localUri, status: 'ready' }
}
