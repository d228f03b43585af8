import { textOrEmpty } from '@quillstead/types/untested-values'
import type { MessageKey } from '../../shell/text/translate.ts'
import type { DiffFile, DiffLine } from './types/blocks.ts'

/** A change as one reviews it, file by file. */
export type ConversationDiffModel =
  | { readonly status: 'empty'; readonly files: readonly [] }
  | { readonly status: 'invalid'; readonly errorKey: MessageKey; readonly files: readonly [] }
  | { readonly status: 'ready'; readonly files: readonly ChangedFile[] }

export interface ChangedFile {
  /** Its path; when that comes again, with its position. */
  readonly id: string
  /** Of a removed file its old path. */
  readonly newPath: string
  readonly added: number
  readonly removed: number
  /** It can't be shown line by line. */
  readonly binary: boolean
  readonly lines: readonly ChangedLine[]
}

export interface ChangedLine {
  readonly id: string
  readonly kind: 'header' | 'added' | 'removed' | 'context'
  readonly oldLine?: number
  readonly newLine?: number
  /** With its marker. */
  readonly text: string
}

export function parseConversationDiff(diff: unknown): ConversationDiffModel {
  const text = textOrEmpty(diff)
  if (!text.trim()) return { status: 'empty', files: [] }
  if (text.includes('\0')) return { status: 'invalid', errorKey: 'desktop.vnext.surface.diffBinaryError', files: [] }
  const scanned = scanDiff(text).filter(({ hasHeader }) => hasHeader)
  if (scanned.length === 0) {
    return { status: 'invalid', errorKey: 'desktop.vnext.surface.diffFormatError', files: [] }
  }
  const ids = new Set<string>()
  const files = scanned.map((file, index): ChangedFile => {
    const newPath = pathOf(file) ?? ''
    const id = ids.has(newPath) ? `${newPath}:${index}` : newPath
    ids.add(id)
    const lines = file.lines.filter(({ type }) => type !== 'file')
    return {
      id,
      newPath,
      added: lines.filter(({ type }) => type === 'add').length,
      removed: lines.filter(({ type }) => type === 'remove').length,
      binary: file.isBinary,
      lines: file.isBinary ? [] : lines.map(toChangedLine),
    }
  })
  return { status: 'ready', files }
}

/** A change as it is shown below its call. Any text gives at least its lines. */
export function parseUnifiedDiff(text: string, path?: string): DiffFile[] {
  const files = scanDiff(text)
    .filter(({ lines }) => lines.length > 0)
    .map((file, index): DiffFile => {
      const shown = (index === 0 && path) || pathOf(file)
      return { key: `diff-${index}`, ...(shown && { path: shown }), lines: file.lines }
    })
  if (files.length > 0) return files
  return [{ key: 'diff-0', ...(path && { path }), lines: [{ key: 'raw', type: 'context', text }] }]
}

/** Whether a text is a change: it has the two lines that name a file, or the head of a hunk. */
export function looksLikeDiff(text: string): boolean {
  return /^(diff --git |@@\s+-\d)/m.test(text) || /^---\s[^\n]*\n\+\+\+\s/m.test(text)
}

interface ScannedFile {
  oldPath?: string
  newPath?: string
  isBinary: boolean
  hasHeader: boolean
  lines: DiffLine[]
}

const HUNK = /^@@\s+-(\d+)(?:,\d+)?\s+\+(\d+)(?:,\d+)?\s+@@/
const GIT_HEADER = /^diff --git ("?a\/.*) ("?b\/.*)$/

/** Line by line. What stands in front of a file's first lines, such as "Index: a.md", isn't among them. */
function scanDiff(text: string): ScannedFile[] {
  const lines = text.split(/\r?\n/)
  if (lines.at(-1) === '') lines.pop()
  const hasHeaders = looksLikeDiff(text) || lines.some((line) => BINARY.test(line))
  let file: ScannedFile = { isBinary: false, hasHeader: false, lines: [] }
  const files = [file]
  let position: { old: number; new: number } | undefined

  function begin(paths: Partial<ScannedFile>): void {
    file = { isBinary: false, hasHeader: true, lines: [], ...paths }
    files.push(file)
    position = undefined
  }

  lines.forEach((line, index) => {
    const add = (type: DiffLine['type'], numbers: Partial<DiffLine> = {}): void => {
      file.lines.push({ key: `line-${index}`, type, text: line, ...numbers })
    }

    const git = GIT_HEADER.exec(line)
    if (git) return begin({ oldPath: gitPath(git[1]!), newPath: gitPath(git[2]!) })

    const next = lines[index + 1] ?? ''
    // A removed "-- note" and an added "++ note" look the same, but no hunk follows on them.
    const isFileHead =
      line.startsWith('--- ') && next.startsWith('+++ ') && (!position || HUNK.test(lines[index + 2] ?? ''))
    if (isFileHead) {
      if (file.lines.length > 0 || !file.hasHeader) begin({})
      Object.assign(file, headPaths(line, next))
      return add('file')
    }
    if (!position && line.startsWith('+++ ') && file.lines.at(-1)?.type === 'file') return add('file')

    if (line.startsWith('Index: ') && /^=+$/.test(next)) position = undefined
    const hunk = HUNK.exec(line)
    if (hunk) {
      position = { old: Number(hunk[1]), new: Number(hunk[2]) }
      file.hasHeader = true
      return add('hunk')
    }
    if (!position) {
      if (BINARY.test(line)) {
        const [, oldName, newName] = BINARY_NAMES.exec(line) ?? []
        if (!file.hasHeader) begin(oldName && newName ? headPaths(`--- ${oldName}`, `+++ ${newName}`) : {})
        file.isBinary = true
        return add('context')
      }
      // Without any header the text is shown as it is, else only what belongs to a file.
      return hasHeaders ? undefined : add(typeOf(line))
    }

    const type = typeOf(line)
    if (line.startsWith('\\')) return add('context')
    const { old: oldNumber, new: newNumber } = position
    if (type !== 'add') position.old += 1
    if (type !== 'remove') position.new += 1
    add(type, { ...(type !== 'add' && { oldNumber }), ...(type !== 'remove' && { newNumber }) })
  })
  return files
}

const BINARY = /^(Binary files .* differ|GIT binary patch)$/
const BINARY_NAMES = /^Binary files (.*) and (.*) differ$/

function typeOf(line: string): 'add' | 'remove' | 'context' {
  if (line.startsWith('+')) return 'add'
  return line.startsWith('-') ? 'remove' : 'context'
}

function pathOf({ oldPath, newPath }: ScannedFile): string | undefined {
  return newPath === undefined || newPath === NOWHERE ? oldPath : newPath
}

/** Stands for a file that isn't there before or after the change. */
const NOWHERE = '/dev/null'

/** Some tools write "a/" and "b/" before the paths. In the diffs of others these are folders. */
function headPaths(oldLine: string, newLine: string): Pick<ScannedFile, 'oldPath' | 'newPath'> {
  const [oldPath, newPath] = [oldLine, newLine].map((line) => unquote(line.slice(4).replace(/\t.*$/, '').trimEnd()))
  const isMarked = (path: string, mark: string): boolean => path === NOWHERE || path.startsWith(mark)
  if (!isMarked(oldPath!, 'a/') || !isMarked(newPath!, 'b/')) return { oldPath, newPath }
  return { oldPath: withoutMark(oldPath!), newPath: withoutMark(newPath!) }
}

function withoutMark(path: string): string {
  return path === NOWHERE ? path : path.slice(2)
}

function gitPath(name: string): string {
  return withoutMark(unquote(name))
}

/** Git writes bytes of unusual names in octal: "\346\226\207". */
function unquote(name: string): string {
  if (!/^".*"$/.test(name)) return name
  const bytes: number[] = []
  for (const [piece, octal, escaped] of name.slice(1, -1).matchAll(/\\([0-7]{3})|\\(.)|[^\\]+/g)) {
    if (octal) bytes.push(Number.parseInt(octal, 8))
    else bytes.push(...new TextEncoder().encode(escaped ? (ESCAPES[escaped] ?? escaped) : piece))
  }
  return new TextDecoder().decode(new Uint8Array(bytes))
}

const ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t' }

function toChangedLine({ key, type, text, oldNumber, newNumber }: DiffLine): ChangedLine {
  return {
    id: key,
    kind: KINDS[type],
    ...(oldNumber !== undefined && { oldLine: oldNumber }),
    ...(newNumber !== undefined && { newLine: newNumber }),
    text,
  }
}

const KINDS = { file: 'header', hunk: 'header', add: 'added', remove: 'removed', context: 'context' } as const
