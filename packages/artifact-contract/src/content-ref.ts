import type { ContentRef } from '@quillstead/types/product-record'

export function sameContentRef(left: ContentRef, right: ContentRef): boolean {
  return (
    left.content_id === right.content_id &&
    left.byte_length === right.byte_length &&
    left.media_type === right.media_type &&
    left.sha256 === right.sha256
  )
}

/** In lower-case hexadecimal digits. */
export async function sha256Of(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
