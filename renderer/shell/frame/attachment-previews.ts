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

export function createAttachmentPreviews(readContent: ReadContent): AttachmentPreviews {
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
      const bytes = await readContent(contentRef, conversationId).catch((cause: unknown) => {
        throw readFailure(cause)
      })
      const url = URL.createObjectURL(new Blob([bytes], { type: contentRef.media_type }))
      return { url, release: () => URL.revokeObjectURL(url) }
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
