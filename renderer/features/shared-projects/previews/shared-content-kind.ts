/*
 * Decides from the media type and the declared size alone, without the bytes, whether and how a
 * content can be shown.
 */
import { normalizeMediaType } from '@quillstead/artifact-contract/media-types'
import type { ContentRef } from '@quillstead/types/product-record'

export type SharedContentKind = 'text' | 'image' | 'video'

const MIB = 1024 * 1024
/**
 * The +json ending lets the JSON root of an application count as text, which is how it gets as far
 * as its own preview.
 */
const KINDS: readonly { kind: SharedContentKind; types: RegExp; maximum: number }[] = [
  { kind: 'text', types: /^text\/|^application\/json$|\+json$/, maximum: MIB },
  { kind: 'image', types: /^image\/(png|jpeg|gif|webp|avif)$/, maximum: 16 * MIB },
  { kind: 'video', types: /^video\/(mp4|webm)$/, maximum: 32 * MIB },
]

/** How a content can be looked at here, if at all. */
export function sharedContentPreviewKind({
  media_type,
  byte_length,
}: Pick<ContentRef, 'media_type' | 'byte_length'>): SharedContentKind | undefined {
  const type = normalizeMediaType(media_type)
  // A length that is no number fails the comparison, so no kind is found.
  return KINDS.find(({ types, maximum }) => types.test(type) && Number(byte_length) <= maximum)?.kind
}

export function isMarkdown(mediaType: string, name: string): boolean {
  const type = normalizeMediaType(mediaType)
  return type === 'text/markdown' || (type === 'text/plain' && /\.(md|markdown)$/i.test(name))
}
