import path from 'node:path'

/** Stored attachments and workspace listings carry these values, so they stay even where a registered type differs. */
export function guessMime(filePath: string): string {
  return MEDIA_TYPES.get(path.extname(filePath).toLowerCase()) ?? 'application/octet-stream'
}

export type MediaKind = 'image' | 'video' | 'audio' | 'text' | 'file'

export function mediaKindForMime(mimeType: string): MediaKind {
  const type = mimeType.toLowerCase()
  if (type.startsWith('image/')) return 'image'
  if (type.startsWith('video/')) return 'video'
  if (type.startsWith('audio/')) return 'audio'
  if (type.startsWith('text/') || type === 'application/json' || type === 'application/javascript') return 'text'
  return 'file'
}

const EXTENSIONS_BY_TYPE: Record<string, string[]> = {
  'image/svg+xml': ['.svg'],
  'image/png': ['.png'],
  'image/gif': ['.gif'],
  'image/webp': ['.webp'],
  'image/jpeg': ['.jpg', '.jpeg'],
  'video/mp4': ['.mp4'],
  'video/webm': ['.webm'],
  'video/mov': ['.mov'],
  'audio/mp3': ['.mp3'],
  'audio/wav': ['.wav'],
  'audio/m4a': ['.m4a'],
  'application/json': ['.json'],
  'text/html': ['.html', '.htm'],
  'text/markdown': ['.md'],
  'text/csv': ['.csv'],
  'text/tab-separated-values': ['.tsv'],
  'text/css': ['.css'],
  'application/pdf': ['.pdf'],
  'application/vnd.ms-powerpoint': ['.ppt'],
  'application/vnd.openxmlformats-officedocument.presentationml.presentation': ['.pptx'],
  'application/msword': ['.doc'],
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': ['.docx'],
  'application/vnd.ms-excel': ['.xls'],
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': ['.xlsx'],
  'application/javascript': ['.js', '.mjs', '.cjs'],
  'text/plain': ['.txt', '.log', '.ts', '.tsx', '.jsx', '.vue', '.scss'],
}

const MEDIA_TYPES = new Map(
  Object.entries(EXTENSIONS_BY_TYPE).flatMap(([type, extensions]) =>
    extensions.map((extension): [string, string] => [extension, type]),
  ),
)
