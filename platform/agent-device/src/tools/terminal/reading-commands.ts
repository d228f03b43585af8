import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'
import { isFreeToRead, isWithin, locate, type Workplace } from '../workplace.ts'
import type { CommandPart, CommandWord } from './command-parts.ts'

/** Whether a command only shows files that the file tools may read too, so that nobody needs to be asked. */
export async function onlyReadsInside(part: CommandPart, folder: string, workplace: Workplace): Promise<boolean> {
  const [program, ...rest] = part.words
  const files = part.isOpen ? null : filesOf(program?.text ?? '', rest)
  if (!files) return false
  // Below the folder may lie what the device keeps for itself.
  const goesDeeper = rest.some(({ text }) => /^-\w*r|^--recursive$/i.test(text))
  if (goesDeeper && isWithin(workplace.folder ?? folder, workplace.ownFolder)) return false
  const readsFolder = files.length === 0 && (program!.text === 'ls' || goesDeeper)
  if (readsFolder && !(await leadsInside('.', folder, workplace))) return false
  const areInside = await Promise.all(files.map((file) => isInside(file, folder, workplace)))
  return areInside.every(Boolean)
}

/** Whether a name leads into the workspace, seen from a folder, also by way of links. */
export async function leadsInside(name: string, folder: string, workplace: Workplace): Promise<boolean> {
  // Behind a link, the way up leads elsewhere than the name says.
  const wayDown = name.replace(/^\/*(?:\.\.?(?:\/+|$))*/, '')
  if (wayDown.split('/').includes('..')) return false
  try {
    return isFreeToRead(await locate(path.resolve(folder, name), workplace))
  } catch (error) {
    // A long text is no name.
    return (error as NodeJS.ErrnoException).code === 'ENAMETOOLONG'
  }
}

interface Reader {
  /** Letters of options that need nothing behind them. */
  flags: string
  /** Letters of options that have a number behind them. */
  counts?: string
  longOptions?: RegExp
  /** Whether the first word is what is looked for, and no file. */
  hasPattern?: boolean
}

/** Without options that follow links, name further files, or go on for ever. */
const READERS: ReadonlyMap<string, Reader> = new Map([
  [
    'ls',
    { flags: '1aAbBcCdfFgGhiklmnNopqQrRsStuUvxXZ', longOptions: /^--(all|almost-all|color(=\w+)?|human-readable)$/ },
  ],
  ['cat', { flags: 'AbeEnstTuv' }],
  ['head', { flags: 'qv', counts: 'nc' }],
  ['tail', { flags: 'qv', counts: 'nc' }],
  [
    'grep',
    {
      flags: 'abcEFGhHiIlLnoPqrsvwxyz',
      counts: 'ABCm',
      longOptions:
        /^--(include|exclude|exclude-dir|color)=|^--(recursive|ignore-case|line-number|count|only-matching)$/,
      hasPattern: true,
    },
  ],
])

/** Null for a program or an option that isn't known. */
function filesOf(program: string, words: readonly CommandWord[]): CommandWord[] | null {
  const reader = READERS.get(program)
  if (!reader) return null
  const { flags, counts = '', longOptions, hasPattern = false } = reader
  const short = new RegExp(`^-[${flags}]*(?:[0-9]+|[${counts || '0'}]([+-]?[0-9]+)?)?$`)
  const files: CommandWord[] = []
  for (let index = 0; index < words.length; index += 1) {
    const word = words[index]!
    if (!word.text.startsWith('-') || word.text === '-') {
      files.push(word)
      continue
    }
    if (longOptions?.test(word.text)) continue
    if (!short.test(word.text)) return null
    const wantsCount = counts.includes(word.text.at(-1)!)
    if (wantsCount && !/^[+-]?[0-9]+$/.test(words[(index += 1)]?.text ?? '')) return null
  }
  // Names of files may take its place.
  return hasPattern && files[0]?.isPattern !== true ? files.slice(1) : files
}

async function isInside({ text, isPattern, isFromHome }: CommandWord, folder: string, workplace: Workplace) {
  if (isFromHome) return false
  if (!isPattern) return leadsInside(text, folder, workplace)
  const [above, name] = [path.dirname(text), path.basename(text)]
  // The folder above may fit, too.
  if (name.startsWith('.') || /[*?[]/.test(above) || !(await leadsInside(above, folder, workplace))) return false
  const parent = path.resolve(folder, above)
  // Whatever fits may be among them, and any may be a link, or be taken for an option.
  const names = await readdir(parent).catch(() => [])
  const links = await Promise.all(
    names.map(async (name) => {
      if (name.startsWith('-')) return false
      const found = await lstat(path.join(parent, name)).catch(() => null)
      return !found?.isSymbolicLink() || leadsInside(path.join(parent, name), folder, workplace)
    }),
  )
  return links.every(Boolean)
}
