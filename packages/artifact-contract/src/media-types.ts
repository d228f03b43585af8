export const PPTX_MEDIA_TYPE = 'application/vnd.openxmlformats-officedocument.presentationml.presentation'
/** What the agent's own presentations begin with. */
export const NATIVE_MANIFEST_MEDIA_TYPE = 'application/vnd.quillstead.presentation-manifest+json'

/** Without its parameters, in lower case. Empty when nothing is left. */
export function normalizeMediaType(mediaType: string): string {
  return (mediaType.trim().toLowerCase().split(';', 1)[0] ?? '').trim()
}

export function isJsonMediaType(mediaType: string): boolean {
  const type = normalizeMediaType(mediaType)
  return type === 'application/json' || type.endsWith('+json')
}

/** Whether contents of that type are text. */
export function isTextualMediaType(mediaType: string): boolean {
  const type = normalizeMediaType(mediaType)
  return type.startsWith('text/') || isJsonMediaType(type) || type === 'application/xml' || type.endsWith('+xml')
}

/** The extension with its dot, by which files of that type are known. Empty for all others. */
export function extensionForMediaType(mediaType: string): string {
  return EXTENSIONS.get(normalizeMediaType(mediaType)) ?? ''
}

const EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ['application/json', '.json'],
  ['application/pdf', '.pdf'],
  [PPTX_MEDIA_TYPE, '.pptx'],
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', '.xlsx'],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', '.docx'],
  ['image/gif', '.gif'],
  ['image/jpeg', '.jpg'],
  ['image/png', '.png'],
  ['image/svg+xml', '.svg'],
  ['image/webp', '.webp'],
  ['text/csv', '.csv'],
  ['text/html', '.html'],
  ['text/markdown', '.md'],
  ['text/plain', '.txt'],
  ['video/mp4', '.mp4'],
])
