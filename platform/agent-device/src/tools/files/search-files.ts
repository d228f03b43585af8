import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { Type } from '@sinclair/typebox'
import { ToolFailure } from '../tool-failure.ts'
import { defineTool } from '../tool.ts'
import { leaveToRead, locate, placeToRead, type Workplace } from '../workplace.ts'
import { createMatcher, filesNamed } from './patterns.ts'
import { isText, linesOf } from './text-file.ts'
import { walk, type WalkedFile } from './walk.ts'

const MAX_MATCHES = 100
const MAX_FILE = 2 * 1024 * 1024
const MAX_LINE = 400
/** So many characters are searched at a time, before others have their turn. */
const PORTION = 1024 * 1024
const MAX_SEARCH_MS = 30_000

export const searchFilesTool = defineTool({
  key: 'device.workspace.file.search@2',
  name: 'search_files',
  description: 'Searches text files line by line. Leaves out what Git ignores.',
  parameters: Type.Object({
    pattern: Type.String({ minLength: 1, description: 'A JavaScript regular expression' }),
    path: Type.Optional(Type.String({ description: 'A folder or a file. Default: the workspace folder.' })),
    glob: Type.Optional(Type.String({ description: 'Only files with such names, like *.ts' })),
    ignore_case: Type.Optional(Type.Boolean()),
    context_lines: Type.Optional(Type.Integer({ minimum: 0, maximum: 5, description: 'Before and after each match' })),
  }),

  leave: async ({ path: name = '.' }, workplace) => leaveToRead(await locate(name, workplace)),

  async run({ pattern, path: name = '.', glob, ignore_case, context_lines = 0 }, workplace, call) {
    const place = await placeToRead(name, workplace, call.isAllowed)
    const search = createMatcher(compile(pattern, ignore_case ? 'i' : ''))
    const matches: Match[] = []
    const giveUpAt = performance.now() + MAX_SEARCH_MS
    let isWhole = true
    let skippedFiles = 0
    let portion: SearchedFile[] = []
    let size = 0

    function searchPortion(): void {
      search(portion.map(({ lines }) => lines)).forEach((found, index) => {
        const { shown, lines } = portion[index]!
        for (const line of found.slice(0, MAX_MATCHES)) matches.push(matchAt(shown, lines, line, context_lines))
      })
      portion = []
      size = 0
    }

    for await (const file of await filesOf(place.real, workplace, glob)) {
      call.signal.throwIfAborted()
      isWhole = matches.length < MAX_MATCHES && performance.now() < giveUpAt
      if (!isWhole) break
      const text = await readSmallText(file.real)
      if (text === null) {
        skippedFiles += 1
        continue
      }
      portion.push({ shown: path.posix.join(place.shown, file.relative), lines: linesOf(text) })
      size += text.length
      if (size >= PORTION) searchPortion()
    }
    searchPortion()
    return {
      matches: matches.slice(0, MAX_MATCHES),
      scan_truncated: !isWhole || matches.length > MAX_MATCHES,
      skipped_files: skippedFiles,
    }
  },

  tell: ({ matches, scan_truncated }) =>
    [
      ...matches.map(({ path: file, line_number, text, before, after }) =>
        [
          ...before.map((line) => `${file}-${line.line_number}- ${line.text}`),
          `${file}:${line_number}: ${text}`,
          ...after.map((line) => `${file}-${line.line_number}- ${line.text}`),
        ].join('\n'),
      ),
      ...(matches.length === 0 ? ['Nothing matches.'] : []),
      ...(scan_truncated ? ['[There may be more]'] : []),
    ].join('\n'),
})

interface SearchedFile {
  shown: string
  lines: string[]
}

interface Line {
  line_number: number
  text: string
}

interface Match extends Line {
  path: string
  text_truncated: boolean
  before: Line[]
  after: Line[]
}

function matchAt(file: string, lines: readonly string[], index: number, context: number): Match {
  const line = (at: number): Line => ({ line_number: at + 1, text: lines[at]!.slice(0, MAX_LINE) })
  const range = (from: number, to: number): Line[] =>
    Array.from({ length: Math.max(0, to - from) }, (_, offset) => line(from + offset))
  return {
    path: file,
    ...line(index),
    text_truncated: lines[index]!.length > MAX_LINE,
    before: range(Math.max(0, index - context), index),
    after: range(index + 1, Math.min(lines.length, index + context + 1)),
  }
}

function compile(pattern: string, flags: string): RegExp {
  try {
    return new RegExp(pattern, flags)
  } catch (error) {
    throw new ToolFailure((error as Error).message)
  }
}

/** A single file is searched whatever its name. */
async function filesOf(
  real: string,
  workplace: Workplace,
  glob: string | undefined,
): Promise<AsyncIterable<WalkedFile> | [WalkedFile]> {
  if ((await stat(real)).isFile()) return [{ real, relative: '' }]
  const files = walk(real, workplace)
  return glob === undefined ? files : filesNamed(glob, files)
}

async function readSmallText(file: string): Promise<string | null> {
  try {
    if ((await stat(file)).size > MAX_FILE) return null
    const bytes = await readFile(file)
    return isText(bytes) ? bytes.toString() : null
  } catch {
    return null
  }
}
