/*
 * Turns a parsed media document into what a viewer can show: an address on the web, or else the
 * bytes of a content that the document refers to. An address wins and costs no read, because
 * readAssets returns before it looks at references. Bytes are handed on only if their number is
 * the one that the reference states.
 */
import { isJsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import { readContentRef } from '@quillstead/artifact-contract/editable-manifest-fields'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type { ReadContent } from '../playback/verified-content.ts'

export type MediaKind = 'image' | 'video'

/** Either an address on the web, or bytes. */
export type MediaContent =
  | { previewUrl: string; mimeType: string; size: 0; isBinary: true }
  | { previewUrl?: undefined; bytes: Uint8Array<ArrayBuffer>; mediaType: string }

/** Images and films are often small documents, which name the picture itself. */
export async function readMediaArtifactContent(
  document: unknown,
  kind: MediaKind,
  read: ReadContent,
): Promise<MediaContent> {
  const { url, reference } = readAssets(document)
  if (url) return { previewUrl: url, mimeType: mediaTypeFromUrl(url, kind), size: 0, isBinary: true }
  if (!reference) throw new ArtifactFailure(kind === 'image' ? 'imageMissing' : 'videoMissing')
  const bytes = await read(reference)
  // BigInt takes a number or a decimal text alike, so five bytes match a byte_length of 5 as well
  // as of '5'.
  if (BigInt(bytes.length) !== BigInt(reference.byte_length)) throw new ArtifactFailure('mediaLength')
  return { bytes, mediaType: reference.media_type }
}

export function mediaTypeFromUrl(url: string, kind: MediaKind): string {
  const extension = new URL(url).pathname.split('.').at(-1)?.toLowerCase() ?? ''
  return MEDIA_TYPES[kind].get(extension) ?? `${kind}/*`
}

const MEDIA_TYPES: Record<MediaKind, ReadonlyMap<string, string>> = {
  image: new Map([
    ['avif', 'image/avif'],
    ['bmp', 'image/bmp'],
    ['gif', 'image/gif'],
    ['jpeg', 'image/jpeg'],
    ['jpg', 'image/jpeg'],
    ['png', 'image/png'],
    ['svg', 'image/svg+xml'],
    ['webp', 'image/webp'],
  ]),
  video: new Map([
    ['mov', 'video/quicktime'],
    ['mp4', 'video/mp4'],
    ['webm', 'video/webm'],
  ]),
}

/** The first address and the first content that the document names. */
function readAssets(document: unknown): { url?: string; reference?: ContentRef } {
  const assets = isJsonObject(document) && Array.isArray(document.assets) ? document.assets.filter(isJsonObject) : []
  const url = assets.map((asset) => asset.url).find(isWebAddress)
  if (url) return { url }
  // The first asset with an object here decides. If that object can't be read as a reference, the
  // caller gets none and fails with imageMissing or videoMissing.
  const named = assets.find((asset) => isJsonObject(asset.content_ref))
  return { reference: named && contentRefOf(named.content_ref) }
}

function isWebAddress(value: unknown): value is string {
  // URL.parse gives null instead of throwing, which becomes '' and fails the pattern. The protocol
  // includes its colon, so the pattern has to as well.
  return typeof value === 'string' && /^https?:$/.test(URL.parse(value)?.protocol ?? '')
}

/** A document that isn't as it should be names nothing. */
function contentRefOf(value: unknown): ContentRef | undefined {
  try {
    return readContentRef('content_ref', value)
  } catch {
    return undefined
  }
}
