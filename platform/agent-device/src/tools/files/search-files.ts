import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { Type } from '@sinclair/typebox'
import { defineTool } from '../tool.ts'
import { leaveToRead, locate, placeToRead, type Workplace } from '../workplace.ts'
import { createLineSearch, SEARCH_PARAMETERS, type SearchedText, tellMatches } from './line-search.ts'
import { filesNamed } from './patterns.ts'
import { isText, linesOf } from './text-file.ts'
import { walk, type WalkedFile } from './walk.ts'

const MAX_FILE = 2 * 1024 * 1024
/** So many characters are searched at a time, before others have their turn. */
const PORTION = 1024 * 1024
const MAX_SEARCH_MS = 30_000

export const searchFilesTool = defineTool({
  key: 'device.workspace.file.search@2',
  name: 'search_files',
  description: 'Searches text files line by line. Leaves out what Git ignores.',
  parameters: Type.Object({
    ...SEARCH_PARAMETERS,
    path: Type.Optional(Type.String({ description: 'A folder or a file. Default: the workspace folder.' })),
    glob: Type.Optional(Type.String({ description: 'Only files with such names, like *.ts' })),
  }),

  leave: async ({ path: name = '.' }, workplace) => leaveToRead(await locate(name, workplace)),

  async run({ pattern, path: name = '.', glob, ignore_case, context_lines }, workplace, call) {
    const place = await placeToRead(name, workplace, call.isAllowed)
    const lineSearch = createLineSearch(pattern, ignore_case, context_lines)
    const giveUpAt = performance.now() + MAX_SEARCH_MS
    let isWhole = true
    let skippedFiles = 0
    let portion: SearchedText[] = []
    let size = 0

    function searchPortion(): void {
      lineSearch.search(portion)
      portion = []
      size = 0
    }

    for await (const file of await filesOf(place.real, workplace, glob)) {
      call.signal.throwIfAborted()
      isWhole = !lineSearch.isFull() && performance.now() < giveUpAt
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
    const { matches, scan_truncated } = lineSearch.found()
    return { matches, scan_truncated: scan_truncated || !isWhole, skipped_files: skippedFiles }
  },

  tell: tellMatches,
})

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
