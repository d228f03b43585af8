import { normalizeMediaType } from '@quillstead/artifact-contract/media-types'
import { translate } from '../../shell/text/translate.ts'
import { ArtifactFailure } from '../model/artifact-failure.ts'

export interface DownloadContent {
  bytes?: Uint8Array<ArrayBuffer>
  /** Where the content lies, when there are no bytes. */
  sourceUrl?: string
  mimeType: string
  fileName: string
}

/** Saves a content as the browser saves files. */
export async function downloadPreviewContent({ bytes, sourceUrl, mimeType, fileName }: DownloadContent): Promise<void> {
  if (bytes) return downloadBlob(new Blob([bytes], { type: mimeType }), fileName)
  // Addresses come from documents: anything else could run as a script of this page.
  const protocol = URL.parse(sourceUrl ?? '')?.protocol ?? ''
  if (!sourceUrl || !['http:', 'https:', 'blob:', 'data:'].includes(protocol)) {
    throw new ArtifactFailure('nothingToDownload')
  }
  try {
    const response = await fetch(sourceUrl, { credentials: 'include' })
    if (!response.ok) throw new ArtifactFailure('downloadRefused', { status: response.status })
    downloadBlob(await response.blob(), fileName)
  } catch (error) {
    clickLink(sourceUrl, fileName, '_blank')
    if (protocol === 'blob:' || protocol === 'data:') throw error
  }
}

/** The title may name folders, and need not have an extension. */
export function downloadFileName(title: string, mimeType: string): string {
  const name = title.split(/[\\/]/).at(-1) || translate('desktop.shared.artifacts.unnamedFile', undefined, '未命名文件')
  return /\.[a-z0-9]{1,12}$/i.test(name) ? name : name + extensionOf(normalizeMediaType(mimeType))
}

function extensionOf(mediaType: string): string {
  if (mediaType === 'text/markdown') return '.md'
  if (mediaType.includes('presentationml')) return '.pptx'
  const [kind, subtype] = mediaType.split('/')
  // Of some pictures on the web nobody knows more than that they are pictures.
  if (kind !== 'image' || !subtype || subtype === '*') return ''
  return `.${subtype.replace('svg+xml', 'svg').replace('jpeg', 'jpg')}`
}

function downloadBlob(content: Blob, fileName: string): void {
  const address = URL.createObjectURL(content)
  try {
    clickLink(address, fileName)
  } finally {
    URL.revokeObjectURL(address)
  }
}

function clickLink(address: string, fileName: string, target = ''): void {
  const link = document.createElement('a')
  Object.assign(link, { href: address, download: fileName, rel: 'noopener noreferrer', target })
  document.body.append(link)
  link.click()
  link.remove()
}
