import { VALUE_MARK } from '../attachments/formula-text.ts'
import { ToolFailure } from '../tool-contract/tool-failure.ts'

export interface Passage {
  old: string
  new: string
  /** Else it must be there only once. */
  all: boolean
}

export const NOTHING_CHANGES = 'Nothing changes by this'

export function replacePassage(text: string, { old, new: replacement, all }: Passage): string {
  // The model never sees how lines end.
  const inEnds = (passage: string): string => (text.includes('\r\n') ? passage.replace(/\r?\n/g, '\r\n') : passage)
  // Some files have both.
  const found = text.includes(old) ? old : inEnds(old)
  const parts = text.split(found)
  requireOnce({ text, old: found, all }, parts.length - 1)
  return parts.join(inEnds(replacement))
}

/** In Markdown tables that show values behind their formulas: what comes in place of a formula takes that of its value, too. */
export function replaceInTables(text: string, passage: Passage): string {
  const replaced = replacePassage(text, passage)
  if (!passage.old.startsWith('=') || passage.new.startsWith('=')) return replaced
  const [start = '', ...parts] = text.split(passage.old)
  return [start, ...parts.map((part) => part.replace(VALUE, ''))].join(passage.new)
}

/** Up to the end of its cell, but for marks how it looks. */
const VALUE = new RegExp(`^${VALUE_MARK}(?:\\\\.|[^|\\\\\\n])*?(?=[*_\`]*\\s*\\|)`)

/** Whether a passage that was found so many times can be replaced. */
export function requireOnce({ text, old, all }: Omit<Passage, 'new'> & { text: string }, count: number): void {
  if (count === 0) {
    const meant = findAlike(text, old) ?? findAlike(text, old.replaceAll(/^\d+\t/gm, ''))
    throw new ToolFailure(
      meant === null
        ? 'This passage is not in the file. Read it again.'
        : `This passage is not in the file to the letter. It reads:\n${meant}`,
    )
  }
  if (count > 1 && !all) {
    let line = 1
    const places = text.split(old, MAX_PLACES).map((part) => (line += part.split('\n').length - 1))
    const lines = places.slice(0, count).join(', ')
    throw new ToolFailure(
      `This passage is in the file ${count} times: in lines ${lines}${count > MAX_PLACES ? ' …' : ''}`,
    )
  }
}

const MAX_PLACES = 10

/** Longer ones are as well read again. */
const MAX_SHOWN = 4000

/**
 * The one passage that says the same, so that nobody has to read the whole file again: models mistake blanks, and signs
 * that look alike, and take the numbers of lines along.
 */
function findAlike(text: string, passage: string): string | null {
  const wanted = passage.trim()
  if (wanted === '' || wanted.length > MAX_SHOWN) return null
  const alike = wanted.replaceAll(/\s+|[^\w\s]/g, (sign) => {
    const signs = ALIKE.find((one) => one.test(sign))
    return signs?.source ?? `\\${sign}`
  })
  const [found, other] = text.matchAll(new RegExp(alike, 'g'))
  return found && !other && found[0].length <= MAX_SHOWN ? found[0] : null
}

const ALIKE = [/\s+/, /['‘’‚′]/, /["“”„″]/, /[-‐‑–—−]/]
