/*
 * Prepares pictures for the panel of images: completes the partial records it was opened with,
 * finds out which must be read from the disk, and names a picture that is saved. A local path
 * counts before the source, and whatever the page can show by itself has no path to read. Entries
 * without any address are dropped, while the others keep their original position as order.
 */
import type { ConversationEntryArtifact } from '../../conversation/domain/entry.ts'
import { imageArtifactSource } from '../../conversation/projections/artifact-images.ts'
import { isDisplayAddress } from '../../conversation/workbench/media/use-display-source.ts'
import { translate } from '../../shell/text/translate.ts'
import type { ConversationPreviewImage, SurfaceInstance } from '../surfaces/surface-types.ts'

/** What the panel of images shows: those that it was opened with, or else the artifact that it names. */
export function listPreviewImages(
  { input, conversationId }: Pick<SurfaceInstance, 'input' | 'conversationId'>,
  artifact?: ConversationEntryArtifact,
): ConversationPreviewImage[] {
  const images = (input.payload?.images ?? []).flatMap((image, index) => completeImage(image, index, conversationId))
  if (images.length > 0 || !artifact) return images
  const source = imageArtifactSource(artifact) || artifact.name
  return [
    {
      id: artifact.id,
      src: source,
      title: artifact.name,
      alt: artifact.name,
      source: 'artifact',
      messageId: conversationId,
      messageRole: 'assistant',
      order: 0,
      mimeType: artifact.mediaType,
      ...(!isDisplayAddress(source) && { localPath: source }),
    },
  ]
}

/** The path of a picture that the page can't load by itself, else an empty text. */
export function localImagePath({ localPath, src }: Pick<ConversationPreviewImage, 'localPath' | 'src'>): string {
  const path = (localPath || src).trim()
  if (isDisplayAddress(path)) return ''
  const url = /^file:\/\//i.test(path) ? URL.parse(path) : null
  return url ? decodeURIComponent(url.pathname).replace(/^\/(?=[a-z]:)/i, '') : path
}

const DEFAULT_NAME = 'quillstead-image'
const MAX_NAME_LENGTH = 80

/** By which a picture from that address is saved. */
export function imageFileName(
  { title, alt }: Pick<ConversationPreviewImage, 'title' | 'alt'>,
  address: string,
): string {
  const name = (title || alt || DEFAULT_NAME)
    .replaceAll(/[\\/:*?"<>|]+/g, '-')
    .replaceAll(/\s+/g, ' ')
    .trim()
    .slice(0, MAX_NAME_LENGTH)
  // The name was cut to 80 characters before, so an ending beyond them is gone and one is added
  // here. A title of spaces alone is empty by now and gets the default name.
  return /\.[a-z0-9]{2,5}$/i.test(name) ? name : `${name || DEFAULT_NAME}.${extensionOf(address)}`
}

function completeImage(image: Partial<ConversationPreviewImage>, index: number, conversationId: string) {
  const src = (image.src || image.localPath || '').trim()
  if (!src) return []
  const title = (
    image.title ||
    image.alt ||
    src.split(/[\\/]/).at(-1) ||
    translate('desktop.vnext.surface.imageFallback')
  ).trim()
  // Fields before the spread are defaults that the image may replace. Those after it were worked
  // out with fallbacks for empty values, and must win.
  const complete: ConversationPreviewImage = {
    source: 'artifact',
    messageId: conversationId,
    messageRole: 'assistant',
    order: index,
    ...image,
    id: image.id || `surface-image-${index}`,
    src,
    title,
    alt: image.alt || title,
  }
  return [complete]
}

function extensionOf(address: string): string {
  const [, subtype] = /^data:image\/([^;,]+)/i.exec(address) ?? []
  // A relative address can't be parsed, so its query and hash are cut off by hand.
  const path = URL.parse(address)?.pathname ?? address.replace(/[?#].*$/s, '')
  const extension = (subtype ?? /\.([a-z0-9]{2,5})$/i.exec(path)?.[1] ?? '').toLowerCase()
  const known: Partial<Record<string, string>> = { jpeg: 'jpg', 'svg+xml': 'svg' }
  return known[extension] ?? (extension.replaceAll(/[^a-z0-9]/g, '') || 'png')
}
