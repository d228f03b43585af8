/*
 * Answers whether a preview is worth trying, from a file's ending, media type and kind. Refused
 * endings are looked up first and outweigh everything else; after that a single sign in favour is
 * enough, including an editor from chooseEditor. An empty or generic type counts in favour too.
 */
import { extensionOfArtifact } from './artifact-paths.ts'
import { chooseEditor } from './editor-choice.ts'
import type { PreviewArtifact } from './preview-artifact.ts'

/** Whether the preview can show a file. When nothing tells what it is, it may try. */
export function isPreviewableArtifactFile(
  file: Pick<PreviewArtifact, 'path' | 'title' | 'mimeType'> & { kind: string },
): boolean {
  const extension = extensionOfArtifact(file)
  const mediaType = file.mimeType.trim().toLowerCase()
  if (NEVER_SHOWN.has(extension)) return false
  return (
    SHOWN.has(extension) ||
    chooseEditor({ extension, mimeType: mediaType }) !== undefined ||
    SHOWN_TYPES.test(mediaType) ||
    ['text', 'image', 'audio', 'video'].includes(file.kind.trim().toLowerCase()) ||
    mediaType === '' ||
    mediaType === 'application/octet-stream'
  )
}

/**
 * Only JSON and PDF have to match to the end; the three office words may stand anywhere in the
 * type.
 */
const SHOWN_TYPES =
  /^(image|audio|video|text)\/|^application\/(json|pdf)$|spreadsheetml|wordprocessingml|presentationml/

const SHOWN = extensions(
  'pdf docx xlsx xlsm pptx',
  'avif bmp gif ico jpeg jpg png svg webp',
  'aac flac m4a mov mp3 mp4 ogg opus wav webm',
)

/** Archives, programs, installers, and the office formats of old. */
const NEVER_SHOWN = extensions(
  '7z bz2 gz rar tar tgz xz zip zst',
  'app bin class com dll dylib exe jar o pyc so wasm',
  'apk appimage deb dmg img iso msi pkg rpm',
  'doc ppt xls',
)

function extensions(...lines: string[]): ReadonlySet<string> {
  return new Set(lines.flatMap((line) => line.split(' ')))
}
