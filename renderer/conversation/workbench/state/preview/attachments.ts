import type { ComposerAttachment } from '../../../../agent-runtime/open-conversation/composer-attachments.ts'

/** Files beside the message that is being written. */

export function buildConversationPreviewAttachments(): ComposerAttachment[] {
  return [
    { id: 'preview-hero', name: 'hero.png', mediaType: 'image/png', size: 184320, status: 'queued' },
    { id: 'preview-screen', name: '截图', mediaType: 'image/png', size: 96768, status: 'queued' },
    {
      id: 'preview-brief',
      name: 'pricing-brief.pdf',
      mediaType: 'application/pdf',
      size: 1257472,
      status: 'queued',
    },
    { id: 'preview-copy', name: 'faq-copy.md', mediaType: 'text/markdown', size: 18432, status: 'uploading' },
    { id: 'preview-rates', name: 'rates.csv', mediaType: 'text/csv', size: 24576, status: 'queued' },
    { id: 'preview-reference', name: 'ref-02.jpg', mediaType: 'image/jpeg', size: 212992, status: 'queued' },
  ]
}

export function buildLandingPreviewAttachments(): ComposerAttachment[] {
  return [
    { id: 'preview-cover', name: '封面图', mediaType: 'image/png', size: 184320, status: 'queued' },
    { id: 'preview-screenshot', name: '截图', mediaType: 'image/png', size: 96768, status: 'queued' },
    { id: 'preview-brief', name: '需求 brief.pdf', mediaType: 'application/pdf', size: 253952, status: 'queued' },
  ]
}
