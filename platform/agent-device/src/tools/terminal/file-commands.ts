import { lstat, readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { isFreeToWrite, isRunByGit } from '../../tool-contract/workplace.ts'
import { type HarmlessOptions, operandsOf } from './command-options.ts'
import type { CommandWord } from './command-parts.ts'
import { leadsInside, namesThatFit, neighboursLeadInside, type Standpoint, wordLeadsInside } from './command-places.ts'
import { unpacksInside } from './unpacked-names.ts'

/** Programs whose name says what they do with files. The same is true of them wherever they are called. */
export function isFileProgram(program: string): boolean {
  return PROGRAMS.has(program)
}

/** Whether one changes nothing but what the file tools may change, too, and brings nothing from outside. */
export async function changesFilesInside(
  program: string,
  words: readonly CommandWord[],
  at: Standpoint,
): Promise<boolean> {
  const { fits, ...options } = PROGRAMS.get(program)!
  const operands = operandsOf(words, options)
  if (!operands) return false
  // Also what stands behind options.
  const names = words.filter(({ text }) => !text.startsWith('-'))
  const areInside = await Promise.all(names.map((word) => wordLeadsInside(word, at, isFreeToWrite)))
  return areInside.every(Boolean) && fits(operands, at, words)
}

interface FileProgram extends HarmlessOptions {
  fits(operands: readonly CommandWord[], at: Standpoint, words: readonly CommandWord[]): Promise<boolean>
}

/** Without options that follow links, make some, or run something. Values are words of their own, to be seen above. */
const PROGRAMS: ReadonlyMap<string, FileProgram> = new Map<string, FileProgram>([
  [
    'mkdir',
    { flags: 'pv', values: 'm', valuesStandApart: true, more: /^--(parents|verbose)$/, fits: async () => true },
  ],
  ['mv', { flags: 'finuv', fits: movesNoLinks }],
  ['cp', { flags: 'afinprRuv', more: /^--(archive|recursive)$/, fits: movesNoLinks }],
  ['unzip', { flags: 'jlnoqt', values: 'd', valuesStandApart: true, fits: unpacks }],
  ...['pdftotext', 'pdftoppm', 'pdfimages', 'pdfinfo'].map((name): [string, FileProgram] => [
    name,
    {
      flags: '',
      more: /^-(layout|raw|table|nopgbrk|htmlmeta|bbox|png|jpeg|tiff|gray|mono|singlefile|list|all|j|q)$/,
      moreWithValue: /^-(f|l|r|enc|eol|scale-to|scale-to-x|scale-to-y)$/,
      fits: writesBeside,
    },
  ]),
])

async function writesBeside(operands: readonly CommandWord[], at: Standpoint): Promise<boolean> {
  if (operands.some((word) => word.isPattern)) return false
  return (await Promise.all(operands.map(({ text }) => neighboursLeadInside(text, at)))).every(Boolean)
}

async function unpacks(operands: readonly CommandWord[], at: Standpoint, words: readonly CommandWord[]) {
  const [archive] = operands
  const behindOption = words.findIndex(({ text }) => /^-\w*d$/.test(text)) + 1
  const folder = behindOption === 0 ? '.' : (words[behindOption]?.text ?? '.')
  // Nobody can read one that isn't there yet.
  if (!archive || /[*?[]/.test(archive.text) || at.made === 'files') return false
  const mayPut = (name: string) => leadsInside(path.join(folder, name), at, isFreeToWrite)
  const archives = ['', '.zip', '.ZIP'].map((ending) => path.resolve(at.folder, archive.text + ending))
  return (await Promise.all(archives.map((file) => unpacksInside(file, mayPut)))).every(Boolean)
}

/**
 * A link leads elsewhere from another place, and what is copied onto one changes what it leads to. So neither what is
 * moved nor what is there already may hold any.
 */
async function movesNoLinks(operands: readonly CommandWord[], at: Standpoint): Promise<boolean> {
  const target = operands.at(-1)
  if (!target || target.isPattern) return false
  const sources = (await Promise.all(operands.slice(0, -1).map((word) => namesThatFit(word, at)))).flat()
  const to = path.resolve(at.folder, target.text)
  const isFolder = await stat(to).then(
    (found) => found.isDirectory(),
    () => false,
  )
  const places = isFolder ? sources.map((name) => path.join(to, path.basename(name))) : [to]
  const files = [...sources.map((name) => path.resolve(at.folder, name)), ...places]
  return (await Promise.all(files.map(holdsNoLinks))).every(Boolean)
}

/** More than anybody moves by hand. */
const MOST_FILES = 2000

async function holdsNoLinks(file: string): Promise<boolean> {
  const found = await lstat(file).catch(() => null)
  if (!found?.isDirectory()) return !found?.isSymbolicLink()
  const folders = [file]
  let count = 0
  for (const folder of folders) {
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      count += 1
      if (entry.isSymbolicLink() || isRunByGit(entry.name) || count > MOST_FILES) return false
      if (entry.isDirectory()) folders.push(path.join(folder, entry.name))
    }
  }
  return true
}
