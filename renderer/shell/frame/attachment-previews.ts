import type { ContentRef } from '@quillstead/types/product-record'
import { AttachmentPreviewError, isImageAttachment } from '../bridge/attachment-media.ts'
import { memberOf, messageOf } from '../diagnostics/thrown-values.ts'

export interface PreviewedAttachment {
  mediaType?: string | null
  /** Where the attachment may be shown from. */
  source?: string | null
  contentRef?: ContentRef | null
  /** The conversation that keeps the content. */
  conversationId?: string | null
}

export interface AttachmentPreviewLease {
  url: string
  /** From then on the URL may show nothing. */
  release(): void
}

export interface AttachmentPreviews {
  /** Answers a URL for an image. Rejects with an `AttachmentPreviewError`. */
  acquire(attachment: PreviewedAttachment): Promise<AttachmentPreviewLease>
}

export type ReadContent = (reference: ContentRef, conversationId: string) => Promise<Uint8Array<ArrayBuffer>>

interface KeptAddress {
  readonly url: Promise<string>
  users: number
}

const MAX_UNUSED = 32

/**
 * Stored pictures are read once. Those that were let go last stay for a while, since whoever scrolls back, or sends a
 * message with a picture, asks for them again.
 */
export function createAttachmentPreviews(readContent: ReadContent): AttachmentPreviews {
  /** What was let go last comes last. */
  const kept = new Map<string, KeptAddress>()

  async function read(reference: ContentRef, conversationId: string): Promise<string> {
    const bytes = await readContent(reference, conversationId).catch((cause: unknown) => {
      throw readFailure(cause)
    })
    return URL.createObjectURL(new Blob([bytes], { type: reference.media_type }))
  }

  function forgetOldest(): void {
    const unused = [...kept].filter(([, { users }]) => users === 0)
    for (const [key, { url }] of unused.slice(0, -MAX_UNUSED)) {
      kept.delete(key)
      void url.then((address) => URL.revokeObjectURL(address))
    }
  }

  return {
    async acquire(attachment) {
      const { contentRef, conversationId } = attachment
      if (!isImageAttachment(attachment)) {
        throw new AttachmentPreviewError('unsupported_source', '非图片附件不需要物化预览')
      }
      const source = attachment.source?.trim() ?? ''
      if (!contentRef && SHOWN_AS_IT_IS.test(source)) return { url: source, release() {} }
      if (!contentRef || !conversationId) {
        throw new AttachmentPreviewError('invalid_reference', '附件预览缺少持久内容引用')
      }
      const key = JSON.stringify([conversationId, contentRef.content_id, contentRef.sha256])
      const address = kept.get(key) ?? { url: read(contentRef, conversationId), users: 0 }
      kept.set(key, address)
      address.users++
      let isHeld = true
      const release = () => {
        if (!isHeld) return
        isHeld = false
        address.users--
        kept.delete(key)
        kept.set(key, address)
        forgetOldest()
      }
      try {
        return { url: await address.url, release }
      } catch (error) {
        if (kept.get(key) === address) kept.delete(key)
        throw error
      }
    },
  }
}

/** The page's policy lets images come from there. */
const SHOWN_AS_IT_IS = /^(https?:|blob:|data:image\/|(quillstead|tavel)-(attachment|avatar|preview):)/i

function readFailure(cause: unknown): AttachmentPreviewError {
  const isRetryable = memberOf(cause, 'retryable') === true
  const error = new AttachmentPreviewError('read_failed', messageOf(cause) || '附件预览读取失败', isRetryable)
  error.cause = cause
  return error
}
