import type { CommandWord } from './command-parts.ts'

/** Which options of a program do no harm. */
export interface HarmlessOptions {
  /** Letters that need nothing behind them. */
  flags: string
  /** Letters that have a value behind them, in the same word or the next. */
  values?: string
  /** Whether their values are always the next words. */
  valuesStandApart?: boolean
  /** Further options, as whole words. */
  more?: RegExp
  /** Those that have the next word for their value. */
  moreWithValue?: RegExp
}

/** The words that are neither options nor their values. Null where an option isn't known to be harmless. */
export function operandsOf(words: readonly CommandWord[], options: HarmlessOptions): CommandWord[] | null {
  const operands: CommandWord[] = []
  for (let index = 0; index < words.length; index += 1) {
    const word = words[index]!
    if (!word.text.startsWith('-') || word.text === '-') {
      operands.push(word)
      continue
    }
    const takesNext = takesNextWord(word.text, options)
    if (takesNext === null) return null
    if (!takesNext) continue
    index += 1
    // In its place may stand several names, the second of which is no value any more.
    if (words[index]?.isPattern) return null
  }
  return operands
}

/** Null for an option that isn't known. */
function takesNextWord(option: string, options: HarmlessOptions): boolean | null {
  const { flags, values = '', valuesStandApart = false, more, moreWithValue } = options
  if (more?.test(option)) return false
  if (moreWithValue?.test(option)) return true
  const [letter, ...value] = option.slice(1).replace(new RegExp(`^[${flags}]+`), '')
  if (letter === undefined) return false
  if (!values.includes(letter) || (valuesStandApart && value.length > 0)) return null
  return value.length === 0
}
