import { stat } from 'node:fs/promises'
import path from 'node:path'
import { isWithin } from '../../tool-contract/workplace.ts'
import { type HarmlessOptions, operandsOf } from './command-options.ts'
import type { CommandPart, CommandWord } from './command-parts.ts'
import { leadsInside, type Standpoint, wordLeadsInside } from './command-places.ts'

/**
 * Whether a command only shows what the file tools may read too, so that nobody needs to be asked. The standpoint is
 * null where nobody can tell what names lead to.
 */
export async function onlyReadsInside(part: CommandPart, at: Standpoint | null): Promise<boolean> {
  const [program, ...words] = part.words
  const reader = READERS.get(program?.text ?? '')
  const files = part.isOpen || !reader ? null : filesOf(words, reader)
  if (!reader || !files || words.some((word) => word.isFromHome)) return false
  const { goesDeeper: deeper } = reader
  const goesDeeper = deeper === 'always' || words.some(({ text }) => deeper?.test(text))
  const readsFolder = files.length === 0 && reader.words === undefined && (goesDeeper || program!.text === 'ls')
  if (files.length === 0 && !readsFolder) return true
  if (!at) return false
  // Below the folder may lie what the device keeps for itself.
  if (goesDeeper && isWithin(at.workplace.folder ?? at.folder, at.workplace.ownFolder)) return false
  if (readsFolder) return leadsInside('.', at)
  if (reader.followsLinks && (await Promise.all(files.map((file) => mayBeFolder(file, at)))).includes(true))
    return false
  return (await Promise.all(files.map((file) => wordLeadsInside(file, at)))).every(Boolean)
}

/** Whether a program is known to read, with some of its options. */
export function isReader(program: string): boolean {
  return READERS.has(program)
}

interface Reader extends HarmlessOptions {
  /** What its first word has to be like, where that is no file. */
  first?: RegExp
  /** What all its words have to be like, where none is a file. */
  words?: RegExp
  /** Words that are an old kind of option, such as one to go on for ever. */
  noFile?: RegExp
  /** Whether it writes to a second file. */
  takesOneFile?: boolean
  /** Whether it reads all that is in a folder, or what option makes it do so. */
  goesDeeper?: 'always' | RegExp
  /** Whether it also reads what the links in a folder lead to. */
  followsLinks?: boolean
}

const ANYTHING = /^/

/** Without options that follow links, name further files, write or run something, or go on for ever. */
const READERS: ReadonlyMap<string, Reader> = new Map<string, Reader>([
  [
    'ls',
    {
      flags: '1aAbBcCdfFgGhiklmnNopqQrRsStuUvxXZ',
      more: /^--(all|almost-all|color(=\w+)?|human-readable)$/,
      goesDeeper: /^-\w*R/,
    },
  ],
  ['cat', { flags: 'AbeEnstTuv' }],
  ['head', { flags: 'qv', values: 'nc', more: /^-\d+$/ }],
  ['tail', { flags: 'qv', values: 'nc', more: /^-\d+$/, noFile: /^\+/ }],
  [
    'grep',
    {
      flags: 'abcEFGhHiIlLnoPqrsvwxyz',
      values: 'ABCm',
      more: /^--(include|exclude|exclude-dir|color)=|^--(recursive|ignore-case|line-number|count|only-matching)$|^-\d+$/,
      first: ANYTHING,
      goesDeeper: /^-\w*r|^--recursive$/,
    },
  ],
  [
    'rg',
    {
      flags: '0acFhHiIlnNopPqsSuUvwx',
      values: 'ABCgjmMrtT',
      more: /^--(glob|type|type-not|color|sort|context|max-count)=|^--(hidden|no-ignore|no-heading|ignore-case|line-number|count|files-with-matches|fixed-strings)$/,
      first: ANYTHING,
      goesDeeper: 'always',
    },
  ],
  // Only lines to show, such as "1,60p". All else may write files and run programs.
  ['sed', { flags: 'nEr', more: /^--(quiet|silent)$/, first: /^((\d+|\$)(,\+?(\d+|\$))?[pq=](;|$))+$/ }],
  [
    'find',
    {
      flags: '',
      more: /^-(not|a|and|o|or|print0?|ls|prune|empty|depth|mount|xdev|daystart|true|false|readable|writable|executable)$/,
      moreWithValue:
        /^-(i?name|i?path|i?wholename|i?regex|regextype|type|maxdepth|mindepth|size|[acm](time|min)|perm|user|group|printf)$/,
      goesDeeper: 'always',
    },
  ],
  [
    'tree',
    {
      flags: 'aACdDfFghinNpqQrsStuUvx',
      values: 'LIP',
      valuesStandApart: true,
      more: /^--(dirsfirst|noreport|gitignore)$/,
      goesDeeper: 'always',
    },
  ],
  ['du', { flags: 'abchkmsSx', values: 'd', more: /^--(max-depth|exclude)=/, goesDeeper: 'always' }],
  ['wc', { flags: 'clmwL', more: /^--(lines|words|chars|bytes)$/ }],
  ['sort', { flags: 'bcCdfghiMnRrsuVz', values: 'kt', more: /^--(reverse|unique|numeric-sort|human-numeric-sort)$/ }],
  ['uniq', { flags: 'cdDiuz', values: 'fsw', more: /^--(count|repeated|unique|ignore-case)$/, takesOneFile: true }],
  ['cut', { flags: 'sz', values: 'bcdf', more: /^--(complement|(output-delimiter|delimiter|fields)=.*)$/ }],
  ['diff', { flags: 'abBcdeEinpqstTuwyZ', values: 'CUW', more: /^--(brief|color(=\w+)?)$/, followsLinks: true }],
  ['stat', { flags: 'ft', values: 'c', more: /^--(format|printf)=/ }],
  ['file', { flags: 'bhiklNr0', more: /^--(brief|mime|mime-type|mime-encoding)$/ }],
  ['pwd', { flags: 'LP', words: ANYTHING }],
  // Any other word sets the clock.
  ['date', { flags: 'uRI', values: 'd', more: /^-I\w+$|^--(utc|date=.*|iso-8601(=\w+)?)$/, words: /^\+/ }],
  ['which', { flags: 'a', words: /^[\w.+-]+$/ }],
  ['echo', { flags: '', more: ANYTHING, words: ANYTHING }],
])

/** Null where it may do more than to read them. */
function filesOf(words: readonly CommandWord[], reader: Reader): CommandWord[] | null {
  const operands = operandsOf(words, reader)
  if (!operands) return null
  if (operands.some(({ text }) => reader.noFile?.test(text))) return null
  const [first] = operands
  // What the shell puts in the place of a pattern are always names.
  if (reader.words) {
    return operands.every(({ text }) => reader.words!.test(text)) ? operands.filter((word) => word.isPattern) : null
  }
  if (reader.first && first && !reader.first.test(first.text)) return null
  const files = reader.first && !first?.isPattern ? operands.slice(1) : operands
  const isTooMuch = reader.takesOneFile && (files.length > 1 || first?.isPattern)
  return isTooMuch ? null : files
}

async function mayBeFolder({ text, isPattern }: CommandWord, { folder }: Standpoint): Promise<boolean> {
  return (
    isPattern ||
    stat(path.resolve(folder, text)).then(
      (found) => found.isDirectory(),
      () => false,
    )
  )
}
