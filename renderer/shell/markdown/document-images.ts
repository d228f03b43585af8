import type { InjectionKey } from 'vue'

/** Answers an address from which the page can load an image that a document names in its own way, or an empty text. */
export type ImageLocator = (source: string) => Promise<string>

/** Whoever shows a file provides where the images beside it are. Documents keep what they say. */
export const DOCUMENT_IMAGE_LOCATOR: InjectionKey<ImageLocator> = Symbol('document-image-locator')

/** Whether the page may load an image from there by itself. */
export function isLoadableImage(source: string): boolean {
  return LOADABLE.test(source)
}

/** Shows an image that lies beside its document. Its address may have ended by the time when it comes into view. */
export function showLocatedImage(image: HTMLImageElement, source: string, locate: ImageLocator): void {
  image.dataset['source'] = source
  const showAgain = () => void show()
  image.addEventListener('error', showAgain, { once: true })
  void show()

  async function show() {
    const address = await locate(source).catch(() => '')
    // By now it may stand for another image.
    if (image.dataset['source'] !== source) return image.removeEventListener('error', showAgain)
    if (address) image.src = address
    else describeImage(image)
  }
}

/** Where there is no image, the styles draw its description. */
export function describeImage(image: HTMLImageElement): void {
  image.alt ||= fileNameOf(image.dataset['source'] ?? '') || fileNameOf(image.src)
  image.removeAttribute('src')
}

export function fileNameOf(source: string): string {
  return /[^/\\]+\.\w+$/.exec(source)?.[0] ?? ''
}

const LOADABLE = /^(?:https?:|blob:|data:image\/|(?:quillstead|tavel)-(?:attachment|avatar|preview):)/i
