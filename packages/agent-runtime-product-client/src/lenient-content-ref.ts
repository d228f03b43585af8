import { isJsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { POSITIVE_DECIMAL_U64_PATTERN } from './scalars.ts'

/** The reference to a piece of content that a tool's result may hold, if it is of the media family, such as "image". */
export function lenientContentRef(value: unknown, mediaFamily: string): ContentRef | undefined {
  if (!isJsonObject(value)) return undefined
  const content_id = textOrEmpty(value.content_id).trim()
  const media_type = textOrEmpty(value.media_type).trim().toLowerCase()
  const byte_length = Number.isSafeInteger(value.byte_length)
    ? String(value.byte_length)
    : textOrEmpty(value.byte_length)
  const sha256 = textOrEmpty(value.sha256).toLowerCase()
  const isUsable =
    isCanonicalUuid(content_id) &&
    media_type.startsWith(`${mediaFamily}/`) &&
    POSITIVE_DECIMAL_U64_PATTERN.test(byte_length) &&
    /^[0-9a-f]{64}$/.test(sha256)
  return isUsable ? { content_id, media_type, byte_length, sha256 } : undefined
}
