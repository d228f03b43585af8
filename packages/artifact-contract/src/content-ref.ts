/*
 * Two references are the same only when id, length, media type and digest all agree.
 */
import type { ContentRef } from '@quillstead/types/product-record'

export function sameContentRef(left: ContentRef, right: ContentRef): boolean {
  return (
    left.content_id === right.content_id &&
    left.byte_length === right.byte_length &&
    left.media_type === right.media_type &&
    left.sha256 === right.sha256
  )
}
