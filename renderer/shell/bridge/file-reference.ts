import type { FileQueryTarget, FileReference } from '@quillstead/types/file-reference'
import type { ContentRef } from '@quillstead/types/product-record'
import { hasUuidForm } from '@quillstead/types/uuid'

export { fileReferenceTarget, fileTargetKey } from '@quillstead/agent-runtime-product-client/file-reference'

export interface MessageAttachment {
  messageId: string
  contentRef: Pick<ContentRef, 'content_id' | 'sha256'>
}

/** Names the file behind an attachment, or nothing when an identifier or the digest isn't in its plain form. */
export function buildAttachmentFileReference(
  conversationId: string,
  { messageId, contentRef }: MessageAttachment,
): FileReference | undefined {
  const { content_id, sha256 } = contentRef
  if (![conversationId, messageId, content_id].every(hasUuidForm) || !/^[0-9a-f]{64}$/.test(sha256)) return undefined
  return {
    schema: 'quillstead.file-reference.v1',
    conversation_id: conversationId,
    scope: 'conversation',
    source: { kind: 'attachment', message_id: messageId, content_id },
    revision: sha256,
  }
}

export type FileQueryAction = 'content' | 'prepare-archive' | 'prepare' | 'open' | 'list' | 'inspect' | 'read'

/** Where the product API answers questions about files, below its root. */
export function fileQueryEndpointPath(target: FileQueryTarget, action: FileQueryAction): string {
  return target.conversation_id === undefined
    ? `/workspaces/${encodeURIComponent(target.workspace_id)}/files/${action}`
    : `/v1/chat/conversations/${encodeURIComponent(target.conversation_id)}/files/${action}`
}
