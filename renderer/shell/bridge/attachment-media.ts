import type { ContentRef } from '@quillstead/types/product-record'

export interface AttachmentMedia {
  contentRef?: Pick<ContentRef, 'media_type'> | null
  mediaType?: string | null
}

/** What an attachment holds, as exactly as anybody knows. */
export function attachmentMediaType({ contentRef, mediaType }: AttachmentMedia): string {
  const known = [contentRef?.media_type, mediaType].map((type) => type?.split(';')[0]?.trim().toLowerCase() ?? '')
  return known.find((type) => type && type !== 'application/octet-stream') ?? (known.find(Boolean) || '')
}

export function isImageAttachment(attachment: AttachmentMedia): boolean {
  return attachmentMediaType(attachment).startsWith('image/')
}

export class AttachmentPreviewError extends Error {
  override readonly name = 'AttachmentPreviewError'
  readonly code: string
  /** Whether the preview may succeed when it is asked for again. */
  readonly retryable: boolean

  constructor(code: string, message: string, retryable = false) {
    super(message)
    this.code = code
    this.retryable = retryable
  }
}
