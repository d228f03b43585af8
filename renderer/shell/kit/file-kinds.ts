export type FileIconKind =
  | 'generic'
  | 'document'
  | 'pdf'
  | 'spreadsheet'
  | 'presentation'
  | 'markdown'
  | 'code'
  | 'image'
  | 'video'
  | 'audio'
  | 'archive'
  | 'folder'

export type FileIconAccent = 'amber' | 'blue' | 'cyan' | 'green' | 'neutral' | 'orange' | 'purple' | 'red'

export interface FileExtensionKind {
  kind: FileIconKind
  /** A badge text of a few characters. */
  detail: string
  accent: FileIconAccent
}

const code = (detail: string, accent: FileIconAccent): FileExtensionKind => ({ kind: 'code', detail, accent })

/** Text formats that people tell apart by their extension, by that extension in lower case. */
const FILE_EXTENSION_KINDS: Readonly<Record<string, FileExtensionKind>> = {
  ...each('md markdown', { kind: 'markdown', detail: 'MD', accent: 'purple' }),
  mdx: { kind: 'markdown', detail: 'MDX', accent: 'purple' },
  ...each('cjs js mjs', code('JS', 'amber')),
  ...each('json jsonl', code('{}', 'amber')),
  env: code('ENV', 'amber'),
  c: code('C', 'blue'),
  cpp: code('C++', 'blue'),
  h: code('H', 'blue'),
  hpp: code('H++', 'blue'),
  ...each('css less', code('CSS', 'blue')),
  lua: code('LUA', 'blue'),
  ts: code('TS', 'blue'),
  tsx: code('TSX', 'blue'),
  dart: code('DT', 'cyan'),
  go: code('GO', 'cyan'),
  jsx: code('JSX', 'cyan'),
  py: code('PY', 'cyan'),
  ...each('bash fish sh zsh', code('SH', 'green')),
  vue: code('VUE', 'green'),
  ...each('conf config ini properties toml', code('CFG', 'neutral')),
  ...each('htm html', code('<>', 'orange')),
  rs: code('RS', 'orange'),
  svelte: code('SV', 'orange'),
  swift: code('SW', 'orange'),
  xml: code('XML', 'orange'),
  astro: code('AST', 'purple'),
  cs: code('C#', 'purple'),
  ...each('sass scss', code('CSS', 'purple')),
  graphql: code('GQL', 'purple'),
  ...each('kt kts', code('KT', 'purple')),
  php: code('PHP', 'purple'),
  sql: code('SQL', 'purple'),
  ...each('yaml yml', code('YML', 'purple')),
  java: code('JV', 'red'),
  rb: code('RB', 'red'),
}

/** All other formats are told apart by their kind alone. */
const OTHER_EXTENSION_KINDS: Readonly<Record<string, FileIconKind>> = {
  ...each<FileIconKind>('pdf', 'pdf'),
  ...each<FileIconKind>('doc docx odt pages rtf txt', 'document'),
  ...each<FileIconKind>('csv numbers ods tsv xls xlsm xlsx', 'spreadsheet'),
  ...each<FileIconKind>('key odp ppt pptx', 'presentation'),
  ...each<FileIconKind>('avif bmp gif heic ico jpeg jpg png svg tif tiff webp', 'image'),
  ...each<FileIconKind>('avi m4v mkv mov mp4 webm', 'video'),
  ...each<FileIconKind>('aac flac m4a mp3 ogg opus wav', 'audio'),
  ...each<FileIconKind>('7z bz2 gz rar tar tgz xz zip', 'archive'),
}

/** What is known of a file. Each of them may be missing, and they may contradict one another. */
export interface FileEvidence {
  type?: FileIconKind
  fileName?: string
  mimeType?: string
  extension?: string
  /** What the caller calls the item, such as "folder", "image" or "file". */
  kind?: string
  /** With "name-first" the name outweighs the caller's kind. */
  evidenceOrder?: string
}

export function resolveFileIcon(evidence: FileEvidence): { kind: FileIconKind; accent?: FileIconAccent } {
  const extension = extensionOf(evidence)
  const row = lookUp(FILE_EXTENSION_KINDS, extension)
  const byName = row?.kind ?? lookUp(OTHER_EXTENSION_KINDS, extension)
  const byCaller = kindFromCaller(evidence.kind)
  const byMediaType = evidence.mimeType ? fileKindFromMediaType(evidence.mimeType.trim().toLowerCase()) : undefined

  const isFolder = byCaller === 'folder' || byMediaType === 'folder'
  const likeliest = evidence.evidenceOrder === 'name-first' ? (byName ?? byMediaType ?? byCaller) : (byCaller ?? byName)
  // Media types come late: many sources call every source file "text/plain".
  const kind = evidence.type ?? (isFolder ? 'folder' : (likeliest ?? byMediaType)) ?? 'generic'
  return row?.kind === kind ? { kind, accent: row.accent } : { kind }
}

/** Takes media types in lower case. */
export function fileKindFromMediaType(mediaType: string): FileIconKind | undefined {
  const type = mediaType.split(';', 1)[0]?.trim() ?? ''
  return MEDIA_TYPE_RULES.find(([pattern]) => pattern.test(type))?.[1]
}

/** The first that matches decides. */
const MEDIA_TYPE_RULES: [RegExp, FileIconKind][] = [
  [/^(inode\/directory|application\/x-directory)$/, 'folder'],
  [/^application\/pdf$/, 'pdf'],
  [/^text\/(x-)?markdown$/, 'markdown'],
  [/^text\/csv$|spreadsheet|excel/, 'spreadsheet'],
  [/presentation|powerpoint/, 'presentation'],
  [/^application\/(msword|rtf)$|^text\/rtf$|wordprocessing|opendocument\.text/, 'document'],
  [/^image\//, 'image'],
  [/^video\//, 'video'],
  [/^audio\//, 'audio'],
  [/archive|compressed|gzip|rar|tar|zip/, 'archive'],
  [/^application\/(json|ld\+json|sql|toml|wasm|x-httpd-php|xml|yaml)$|\+(json|xml)$/, 'code'],
  [/^text\/(css|html|javascript|typescript|xml)$|^text\/x-/, 'code'],
  [/^text\//, 'document'],
]

function kindFromCaller(kind: string | undefined): FileIconKind | undefined {
  const name = kind?.trim().toLowerCase()
  if (name === 'directory') return 'folder'
  return CALLER_KINDS.find((known) => known === name)
}

const CALLER_KINDS: FileIconKind[] = [
  'document',
  'pdf',
  'spreadsheet',
  'presentation',
  'markdown',
  'code',
  'image',
  'video',
  'audio',
  'archive',
  'folder',
]

function extensionOf({ extension, fileName }: FileEvidence) {
  const name = extension ? `.${extension.trim()}` : (fileName?.trim() ?? '')
  const dot = name.lastIndexOf('.')
  return dot < 0 ? '' : name.slice(dot + 1).toLowerCase()
}

/** Names come from outside: "constructor" is no extension. */
function lookUp<Value>(table: Readonly<Record<string, Value>>, key: string): Value | undefined {
  return Object.hasOwn(table, key) ? table[key] : undefined
}

function each<Value>(keys: string, value: Value): Record<string, Value> {
  return Object.fromEntries(keys.split(' ').map((key) => [key, value]))
}
