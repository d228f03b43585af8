import { resolveFileIcon } from '../kit/file-kinds.ts'

/** A part of a text that a press can open. */
export interface InteractiveTarget {
  kind: 'externalUrl' | 'localPath'
  /** The characters as they stand in the text. */
  text: string
  /** The link or path to open. */
  value: string
  start: number
  end: number
}

export interface ExternalUrlRecord {
  /** The link in its normal form. */
  readonly url: string
  /** With the port, if it has one. */
  readonly host: string
  readonly secure: boolean
}

/** Which paths count besides absolute ones. Both need a workspace that they begin in. */
export interface TargetOptions {
  /** "./notes.md" and "../notes.md" */
  allowRelativeLocalPaths?: boolean
  /** "docs/notes.md" and "notes.md" */
  allowProjectRelativeLocalPaths?: boolean
}

/** The web link that the text is, or nothing when it is anything else or hides where it leads. */
export function parseExternalUrl(text: string): ExternalUrlRecord | undefined {
  if (text.length > MAX_LINK || DECEPTIVE.test(text)) return undefined
  const link = text.trim()
  const [, authority] = /^https?:\/\/([^/?#]+)/i.exec(link) ?? []
  if (!authority || authority.includes('@')) return undefined
  const url = URL.parse(link)
  if (!url?.hostname || url.username || url.password || url.href.length > MAX_LINK) return undefined
  if (url.protocol !== 'http:' && url.protocol !== 'https:') return undefined
  return Object.freeze({ url: url.href, host: url.host, secure: url.protocol === 'https:' })
}

export function isExternalWebLink(text: string): boolean {
  return parseExternalUrl(text) !== undefined
}

/** What a text offers to open, in its order and without overlaps. */
export function findInteractiveTargets(text: string, options: TargetOptions = {}): InteractiveTarget[] {
  const found = [...text.matchAll(WEB_LINKS)]
    .map(({ index, 0: match }) => target('externalUrl', withoutClosingMarks(match), index))
    .filter(({ text: link }) => isExternalWebLink(link))
  const mayBeginInProject = options.allowRelativeLocalPaths && options.allowProjectRelativeLocalPaths
  for (const pattern of mayBeginInProject ? [ROOTED_PATHS, PROJECT_PATHS] : [ROOTED_PATHS]) {
    for (const { index, 0: match } of text.matchAll(pattern)) {
      const path = withoutClosingMarks(withoutFollowingWords(match))
      const value = localPathOf(path, options)
      if (value) found.push({ ...target('localPath', path, index), value })
    }
  }
  found.sort((a, b) => a.start - b.start || a.end - b.end)
  let end = 0
  return found.filter((candidate) => {
    if (candidate.start < end) return false
    end = candidate.end
    return true
  })
}

/** The path that a whole text names, without the place in the file that may follow it, or nothing. */
export function localPathOf(text: string, options: TargetOptions = {}): string | undefined {
  if (text.length > MAX_PATH || UNFIT_FOR_PATHS.test(text)) return undefined
  const path = text.trim().replace(PLACE_IN_FILE, '')
  const counts =
    isAbsolutePath(path) ||
    (options.allowRelativeLocalPaths && /^\.\.?[/\\]/.test(path)) ||
    (options.allowRelativeLocalPaths && options.allowProjectRelativeLocalPaths && isProjectPath(path))
  return counts ? path : undefined
}

/** Paths of other computers don't count: merely opening one hands them the user's credentials. */
function isAbsolutePath(path: string): boolean {
  // Where a path begins at the root of the system, so do web addresses without a host and commands of a chat.
  return WINDOWS_ROOT.test(path) || SYSTEM_FOLDER.test(path) || (/^\/[^/]+\//.test(path) && HAS_EXTENSION.test(path))
}

const MAX_LINK = 8192
const MAX_PATH = 4096

/** Control characters, inner white space, backslashes, and what turns or hides the characters around it. */
const DECEPTIVE = /[\p{Cc}\\\u061c\u200b\u200e\u200f\u2028-\u202e\u2060-\u2069\ufeff]|\S\s+\S/u
const UNFIT_FOR_PATHS = /[\p{Cc}<>|"*?\u061c\u200b\u200e\u200f\u2028-\u202e\u2060-\u2069\ufeff]|:\/\//u

/** Without letters beyond ASCII: texts without spaces between words go on right behind a link. */
const WEB_LINKS = /(?<![\w/])https?:\/\/[!#-;=?-[\]_a-z~]+/gi
/** What may be a path by its beginning, up to a space or the punctuation of a text. */
const ROOTED_PATHS =
  /(?<![\w/\\.:@%~#=&?+-])(?:\.{0,2}\/|\.{1,2}\\|[a-z]:[\\/])[^\s<>|"'`*?，。；：！？、（）【】《》「」“”‘’]+/gi
const PROJECT_PATHS = /(?<![\w/\\.:@%~#=&?+-])\.?\w[^\s<>|"'`*?，。；：！？、（）【】《》「」“”‘’]+/g

const PLACE_IN_FILE = /(?::\d+(?:[:-]\d+)?|#L\d+(?:-L?\d+)?)$/
const HAS_EXTENSION = /[^/\\]\.[a-z\d]{1,10}$/i
const WINDOWS_ROOT = /^[a-z]:[\\/][^\\/]/i
const SYSTEM_FOLDER =
  /^\/(?:Applications|Library|System|Users|Volumes|etc|home|media|mnt|opt|private|root|srv|tmp|usr|var)\/[^/]/

/** What code often calls a part of something by: "console.log", "event.key". */
const NAMES_IN_CODE = new Set(['env', 'key', 'log', 'numbers', 'pages'])

/** "and/or", "text/html" and "console.log" are no files. */
function isProjectPath(path: string): boolean {
  const [first = '', ...rest] = path.split(/[/\\]/)
  if (rest.length > 0) return /^\.?[^\s.:#]+$/.test(first) && (HAS_EXTENSION.test(path) || /^[^/\\]+[/\\]$/.test(path))
  const [, extension = ''] = /^[^\s.:@]+(?:\.[^\s.:@]+)*\.([a-z\d]+)$/i.exec(path) ?? []
  return !NAMES_IN_CODE.has(extension) && resolveFileIcon({ extension }).kind !== 'generic'
}

const CLOSING_BRACKETS: Partial<Record<string, string>> = { '(': ')', '[': ']', '{': '}' }

/** Leaves out punctuation that belongs to the sentence, and brackets that were opened before the match. */
function withoutClosingMarks(match: string): string {
  const unopened = new Map([')', ']', '}'].map((bracket) => [bracket, 0]))
  const count = (bracket: string, change: number) => unopened.set(bracket, (unopened.get(bracket) ?? 0) + change)
  for (const mark of match) {
    const closing = CLOSING_BRACKETS[mark]
    if (closing) count(closing, -1)
    else if (unopened.has(mark)) count(mark, 1)
  }
  let end = match.length
  for (; end > 0; end--) {
    const last = match[end - 1]!
    if (unopened.get(last)! > 0) count(last, -1)
    else if (!/[.,;:!?'"]/.test(last)) break
  }
  return match.slice(0, end)
}

/** "在/tmp/a.txt里": behind an extension, letters of another script belong to the text. */
function withoutFollowingWords(match: string): string {
  return match.replace(/(\.[a-z\d]{1,10})[^\p{ASCII}]+$/iu, '$1')
}

function target(kind: InteractiveTarget['kind'], text: string, start: number): InteractiveTarget {
  return { kind, text, value: text, start, end: start + text.length }
}
