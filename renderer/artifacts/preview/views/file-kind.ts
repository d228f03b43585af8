import { normalizeMediaType } from '@quillstead/artifact-contract/media-types'
import { extensionOfArtifact } from '../../model/artifact-paths.ts'
import { chooseEditor } from '../../model/editor-choice.ts'
import type { PreviewArtifact } from '../../model/preview-artifact.ts'

export type FileKind =
  | 'text'
  | 'markdown'
  | 'table'
  | 'html'
  | 'workbook'
  | 'document'
  | 'slides'
  | 'picture'
  | 'sound'
  | 'film'
  | 'pdf'
  | 'other'

/** Which view a file gets, by what its name and its type say. */
export function kindOfFile(artifact: PreviewArtifact): FileKind {
  const extension = extensionOfArtifact(artifact)
  const mediaType = normalizeMediaType(artifact.mimeType)
  const choice = chooseEditor({ extension, mimeType: mediaType })
  if (choice?.kind === 'markdown') return 'markdown'
  if (choice?.kind === 'delimited-table') return 'table'
  if (choice?.kind === 'html') return 'html'
  if (choice) return 'text'
  if (extension === 'pdf' || mediaType === 'application/pdf') return 'pdf'
  if (extension === 'xlsx' || extension === 'xlsm' || mediaType.includes('spreadsheetml')) return 'workbook'
  if (extension === 'docx' || mediaType.includes('wordprocessingml')) return 'document'
  if (extension === 'pptx' || mediaType.includes('presentationml')) return 'slides'
  const [family = ''] = mediaType.split('/')
  const medium = MEDIA_FAMILIES.get(family) ?? MEDIA_EXTENSIONS.get(extension) ?? MEDIA_FAMILIES.get(artifact.kind)
  return medium ?? (family === 'text' || artifact.kind === 'text' ? 'text' : 'other')
}

export function isTextKind(kind: FileKind): boolean {
  return kind === 'text' || kind === 'markdown' || kind === 'table' || kind === 'html'
}

/** The engine loads them from the disk, whatever their size. */
export function isLoadedByEngine(kind: FileKind): boolean {
  return kind === 'picture' || kind === 'sound' || kind === 'film' || kind === 'pdf'
}

const MEDIA_FAMILIES = new Map<string, FileKind>([
  ['image', 'picture'],
  ['audio', 'sound'],
  ['video', 'film'],
])

const MEDIA_EXTENSIONS = new Map<string, FileKind>([
  ...['avif', 'bmp', 'gif', 'ico', 'jpeg', 'jpg', 'png', 'svg', 'webp'].map((name) => [name, 'picture'] as const),
  ...['aac', 'flac', 'm4a', 'mp3', 'ogg', 'opus', 'wav'].map((name) => [name, 'sound'] as const),
  ...['mov', 'mp4', 'webm'].map((name) => [name, 'film'] as const),
])
