import { translate } from '../../../shell/text/translate.ts'

/** Shows the images that an agent announces by "MEDIA:" and an address. Other references stay as they are, and code. */
export function rewriteMediaReferences(text: string): string {
  if (!/\bMEDIA:/i.test(text)) return text
  let isCode = false
  return text
    .split(/(\r?\n)/)
    .map((line) => {
      const isFence = /^\s*```/.test(line)
      if (isFence) isCode = !isCode
      return isFence || isCode ? line : line.replaceAll(MEDIA_REFERENCE, asImage)
    })
    .join('')
}

/** Whether an address leads to an image, as far as it can tell. */
export function isMediaImageReference(address: string): boolean {
  const plain = withoutPunctuation(address)
  if (/^data:image\//i.test(plain)) return true
  if (IMAGE_EXTENSION.test(plain)) return ACCEPTED.test(plain)
  return /\/images?\//i.test(URL.parse(plain)?.pathname ?? '')
}

/** Whether an image can be shown from there. */
export function isInlineImageSource(source: string): boolean {
  const plain = source.trim()
  return ACCEPTED.test(plain) || IMAGE_EXTENSION.test(plain)
}

export function isImageAttachmentLike(file: {
  kind?: string | undefined
  mimeType?: string | undefined
  name?: string | undefined
  path?: string | undefined
}): boolean {
  const { kind, mimeType = '', name, path = '' } = file
  const isNamedSo = IMAGE_EXTENSION.test(name?.trim() || path.trim())
  return kind === 'image' || mimeType.trim().toLowerCase().startsWith('image/') || isNamedSo
}

const ADDRESS_START = String.raw`(?:https?:\/\/|data:image\/|blob:|quillstead-attachment:\/\/|file:\/\/)`
const ACCEPTED = new RegExp(`^${ADDRESS_START}`, 'i')
const MEDIA_REFERENCE = new RegExp(String.raw`\bMEDIA:\s*(${ADDRESS_START}[^\s<>"')\]]*)`, 'gi')
const IMAGE_EXTENSION = /\.(?:png|jpe?g|gif|webp|bmp|svg|tiff?|heic|heif)(?:[?#].*)?$/i

function asImage(reference: string, address: string): string {
  if (!isMediaImageReference(address)) return reference
  const label = translate('desktop.vnext.conversation.timeline.artifactType.image')
  return `![${label}](${withoutPunctuation(address)})`
}

/** What ends a sentence doesn't belong to the address. */
function withoutPunctuation(address: string): string {
  const plain = address.trim()
  let end = plain.length
  while (end > 0 && ',.，。；;:'.includes(plain[end - 1]!)) end--
  return plain.slice(0, end)
}
