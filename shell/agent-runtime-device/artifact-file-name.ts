import path from 'node:path'
import { extensionForMediaType, PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'

/** In UTF-8. Leaves room for what is added when a name is taken. */
const MAX_FILE_NAME_BYTES = 180

/** The name by which the user knows an artifact, as every file system takes it. */
export function artifactFileName(title: string | undefined, mediaType: string, kind: string): string {
  const fallback = kind.trim().toLowerCase() || 'artifact'
  return shortened(withExtension(usable(title || fallback) || fallback, mediaType))
}

/** The name itself, then "Deck (1).pptx", "Deck (2).pptx" and so on. */
export function numberedName(fileName: string, number: number): string {
  const { name, ext } = path.parse(fileName)
  return number === 0 ? fileName : `${name} (${number})${ext}`
}

function usable(title: string): string {
  return (
    title
      .normalize('NFKC')
      // oxlint-disable-next-line no-control-regex
      .replace(/[\0-\x1f\x7f]/g, '')
      .replace(/[\\/:*?"<>|]/g, '-')
      .replace(/\s+/g, ' ')
      // Together, or " .. " would be left as the folder above.
      .replace(/^[. ]+|[. ]+$/g, '')
  )
}

function withExtension(name: string, mediaType: string): string {
  const extension = path.extname(name)
  if (mediaType !== PPTX_MEDIA_TYPE) return extension ? name : name + extensionForMediaType(mediaType)
  return extension.toLowerCase() === '.pptx' ? name : `${path.parse(name).name}.pptx`
}

/** Takes characters away in front of the extension, and from the end once nothing else is left. */
function shortened(fileName: string): string {
  let name = fileName
  while (Buffer.byteLength(name) > MAX_FILE_NAME_BYTES) {
    const extension = path.extname(name)
    const stem = Array.from(name.slice(0, name.length - extension.length))
    name = stem.slice(0, -1).join('') + extension
  }
  return name
}
